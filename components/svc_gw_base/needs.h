// What the gateway's base calls in the services above it. All three are questions, which
// may come before the service has started. Results are 0 or a negative code.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "gw_cntl/dev_if.h"

// --- sub-devices

// Also of a device that is not bound yet: test `bind`. Null: not registered. An
// empty id, or its own, is the gateway itself.
DEV_IF_PTR rori_iot_get_dev_if(std::string_view dev_id);

// --- home security

struct HOME_SECURITY_ALARM_INFO_S {
    std::string alarm_mode;  // "0" or empty: disarmed
    int alarm_status = 0;    // 1: the alarm sounds
    int alarm_flag = 0;      // 1: the arm delay runs
};
int rori_iot_home_secruity_get_alarm_info(HOME_SECURITY_ALARM_INFO_S& info);

// --- Wi-Fi

int get_cur_channel(uint8_t& channel);  // -4: there is none
