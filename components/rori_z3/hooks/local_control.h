// Local control: what an application may hear of the Zigbee devices that the gateway drives.
//
// Each slot may be empty. It runs in the thread of its event, with no lock held, and
// must not wait: other devices' frames stand behind it.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include "gw_cntl/dp_types.h"

struct TY_ZIGBEE_LC_CBS_S {
    std::function<void(std::string_view dev_id, std::string_view pid, std::string_view version)>
        dev_join_cb = {};  // its bind begins
    std::function<void(std::string_view dev_id)> dev_leave_cb = {};
    std::function<void(std::string_view dev_id)> dev_offline_cb = {};
    // `version` is empty unless the device has just told it.
    std::function<void(std::string_view dev_id, std::string_view version)> dev_online_cb = {};
    std::function<void(std::string_view dev_id, int status)> dev_upgrade_status_cb = {};
    std::function<void(std::string_view dev_id, uint32_t size, uint32_t offset)>
        dev_upgrade_progress_cb = {};
    std::function<void(std::string_view dev_id, std::span<const OBJ_DP_S> dps)>
        dev_dp_obj_report_cb = {};
    std::function<void(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data)>
        dev_dp_raw_report_cb = {};
};

int rori_zigbee_lc_cbs_register(const TY_ZIGBEE_LC_CBS_S& cbs);  // at any time; it replaces

// --- the device layer tells; some of it on "ty_z3_msg"

int rori_zigbee_lc_dev_join_notify(std::string_view dev_id, std::string_view pid,
                                   std::string_view version);
int rori_zigbee_lc_dev_leave_notify(std::string_view dev_id);
int rori_zigbee_lc_dev_offline_notify(std::string_view dev_id);
int rori_zigbee_lc_dev_online_notify(std::string_view dev_id, std::string_view version = {});
int rori_zigbee_lc_dev_upgrade_status_notify(std::string_view dev_id, int status);
int rori_zigbee_lc_dev_upgrade_progress_notify(std::string_view dev_id, uint32_t size,
                                               uint32_t offset);
int rori_zigbee_lc_dp_obj_report(std::string_view dev_id, std::span<const OBJ_DP_S> dps);
int rori_zigbee_lc_dp_raw_report(std::string_view dev_id, uint8_t dpid,
                                 std::span<const uint8_t> data);
