// Firmware upgrades: the cloud's request, the permission, the download.
//
// A download runs in a thread of its own, "dev_upgrade_func", and with it both
// callbacks. While the gateway's own firmware is on its way the extended state
// is 3, for a sub-device 4; it is put back to 2 afterwards.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "svc_rori_cloud/cloud_api.h"

struct FW_UG_S {
    uint8_t tp = 0;  // 0 gateway, 3 Zigbee image of a sub-device, 9 its MCU
    std::string fw_url;
    std::string sw_ver;  // 10 characters
    uint32_t file_size = 0;
    std::string fw_hmac;  // 64 hexadecimal digits
};
using FW_UG_INFO_S = FW_UG_S;

// From the cloud's words. False: they are no whole offer.
bool rori_svc_upgrade_read_info(const cJSON* data, FW_UG_S& info);

// Who decides about and takes an upgrade that the cloud asks for; called on
// "wq_system". May it start now? 1: yes.
struct SVC_UPGRADE_CBS_S {
    std::function<int(const FW_UG_S& info)> upgrade;
    std::function<int(std::string_view dev_id, const FW_UG_S& info)> dev_upgrade;
    std::function<int(const FW_UG_S& info)> pre_upgrade;
    std::function<int(std::string_view dev_id, const FW_UG_S& info)> pre_dev_upgrade;
};
int rori_svc_upgrade_init(SVC_UPGRADE_CBS_S cbs);
int rori_svc_upgrade_active();  // listens to the cloud from now on

// Sees each request first, the whole message; 0: handled. None: an empty one.
void rori_svc_upgrade_reg_pre_cb(std::function<int(cJSON* message)> pre);

// An empty device id means the gateway. `get_file` takes the blocks in order:
// bytes it leaves in `remain` come again, and not 0 ends the download.
// `notify` is called once, with 0 only when size and digest are right.
// `max_block` 0: the default size.
int rori_svc_upgrade_start(std::string_view dev_id, const FW_UG_S& info, GET_FILE_CB get_file,
                           UPGRADE_NOTIFY_CB notify, bool report_progress, uint32_t max_block);

// Asks once whether an upgrade waits that nobody has to confirm.
struct UPGRADE_POST_RESULT_S {
    std::function<int(std::string& dev_id)> get_id;
    // Either failed, or done, or due again in `seconds`.
    std::function<void(bool error, bool done, uint32_t seconds)> next_check;
};
int rori_svc_upgrade_post_result(UPGRADE_POST_RESULT_S cbs);  // 0: queued on "wq_system"
