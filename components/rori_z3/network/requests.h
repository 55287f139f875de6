// Small things that the cloud, the installer, the application and the host ask of
// the device layer.
//
// Call from any thread that may sleep, see host_link.h. Those that take a
// request of the cloud don't wait, so the MQTT thread calls them.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "rori_z3/groups/confirmed.h"
#include "tal_zigbee_host_slabs/host_message.h"

// --- to the host

int rori_z3_whitelist_add_cb(std::string_view dev_id, uint32_t timeout_s);
int rori_z3_whitelist_done_cb();
int rori_z3_set_subdev_safemode(uint8_t mode);
int rori_z3_fault_replace_notify();

// --- to devices

// 1 to 8 ids, else -2, as for one that is no id. 16 times 'F' means all devices.
int rori_z3_subdev_reboot(std::span<const std::string> dev_ids);

int rori_engineer_composite_sce_set(std::string_view dev_id,
                                    std::span<const Z3_PANEL_SCENE_S> scenes, uint8_t dpid);

// A frame from a diagnostic program: {"mac":ID,"privatetype":1,"desep":"1",
// "cluster":"6","cmd":"1","payload":""}, the last four in hexadecimal.
void gw_user_cmd_send(std::string_view json);

// --- the cloud's debug log

int rori_z3_z3netinfo_provider(const cJSON* request);
int rori_z3_wifi_rssi_provider(const cJSON* request);
void rori_z3_net_params_upload(const TAL_ZG_NWK_INFO_S& net);  // waits for the cloud

// --- from the host

// The board's lines to the radio. Each may be empty; they run on "z3_work".
struct NCP_OPS {
    std::function<void()> ncp_hard_reset;
    std::function<void(uint8_t mode)> ncp_enter_bootloader;
};
int rori_z3_reg_ncp_ops(NCP_OPS ops);
void rori_host_system_operate_handle(const Z3_OPERATE_S& request);

// -1: time or zone are not known yet, which is logged if `may_log`.
int rori_z3_time_sync_handle(bool may_log);
