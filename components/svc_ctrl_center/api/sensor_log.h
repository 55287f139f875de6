// When each alarm sensor last fired: the last two values of its alarm DPs.
//
// The cloud says which categories are sensors, and has the history, which is fetched after
// each sync of the home. From then on the devices' reports keep it current. Only the
// categories are stored. Call from any thread, with any lock held.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/std_dp.h"

// No data: the history has been fetched, or that has failed.
constexpr char TY_EVENT_SENSOR_HISTORY_LOG[] = "sensor_sync_tp_history_log";

struct RORI_CTRL_DP_LOG_S {
    std::string std_code;
    TY_CTRL_PROP_TP prop_tp = PROP_BOOL;
    TY_CTRL_DP_VALUE value;
    uint32_t timestamp = 0;  // POSIX seconds
    bool operator==(const RORI_CTRL_DP_LOG_S&) const = default;
};

int rori_cc_sensor_init();
int rori_cc_sensor_category_check(std::string_view category);  // 1: one of sensors, else 0

// One or two values, newest first. `dpcode` is the standard code. -6: there is none.
int rori_ctrl_get_dp_log(std::string_view id, std::string_view dpcode,
                         std::vector<RORI_CTRL_DP_LOG_S>& log);
