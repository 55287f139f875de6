// New firmware for a group of devices at once. The cloud says who belongs to the group
// (message 73) and when its firmware is ready (15); an application carries it to the
// devices, and tells through the calls below how that goes.
//
// No program is such an application, so both refuse the cloud's messages.
// Call from any thread. A result is that of publishing or queueing the report.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "gw_cntl/dev_if.h"
#include "svc_rori_cloud/fw_upgrade.h"

struct SUBDEV_GROUP_UG_S {
    uint32_t action = 0;  // 0 deletes the group, 1 adds devices to it
    uint8_t type = 0;     // of the firmware
    uint32_t gid = 0;
    std::vector<std::string> ids = {};
};

struct SUBDEV_GROUP_UG_INFO_S {
    uint8_t type = 0;
    uint32_t gid = 0;
    FW_UG_S firmware;
};

struct SUBDEV_GROUP_UG_CBS_S {
    std::function<void(const SUBDEV_GROUP_UG_S&)> group_cmd;          // on "mqc"
    std::function<void(const SUBDEV_GROUP_UG_INFO_S&)> upgrade_info;  // on "reli_http"
};
// -2 unless both are there. The first ones stay.
int gw_subdev_group_upgrade_init(SUBDEV_GROUP_UG_CBS_S cbs);
int subdev_group_upgrade_active();  // listens to the cloud

// --- the application's answers, in their order

struct SUBDEV_GROUP_UG_RET_S {
    struct DEVICE_S {
        std::string cid;
        int ret = 0;
    };
    uint8_t type = 0;
    uint32_t gid = 0;
    int group_ret = 0;
    std::vector<DEVICE_S> devices = {};
};
int gw_subdev_grp_upgd_add_ret_rept(const SUBDEV_GROUP_UG_RET_S& result);

int gw_subdev_grp_upgd_download_start(const FW_UG_S& firmware, GET_FILE_CB get_file,
                                      UPGRADE_NOTIFY_CB notify);
int gw_subdev_grp_upgd_doing_rept(uint32_t gid, uint8_t type);
int gw_subdev_grp_upgd_progress_rept(uint32_t percent, uint32_t gid, uint8_t type);
// Stores the device's versions too. Another group than the last one ends that unreported.
int gw_subdev_grp_upgd_new_ver_rept(uint32_t gid, uint8_t type, std::string_view dev_id,
                                    std::string_view ver, std::span<const SUBDEV_ATTR_S> attrs);
// The cloud hears of it after the last of those versions.
int gw_subdev_grp_upgd_over(uint32_t gid, uint8_t type);
