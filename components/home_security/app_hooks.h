// What an application with a siren or a keypad of its own would hear of home
// security. Neither of our programs has one, so the table is empty.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "gw_cntl/dp_types.h"

enum SECURITY_STAGE_E : int {
    STAGE_DISARMED = 0,
    STAGE_ARMED = 1,
    STAGE_IGNORED = 2,      // there are devices to ignore
    STAGE_ALARM_DELAY = 3,  // with its seconds
};

// Called with no lock held.
struct HOME_SECURITY_APP_HOOKS {
    int (*offline_dp_save)(std::string_view dev_id, std::span<const OBJ_DP_S> dps);
    void (*gw_home_security_if_cb)(std::string_view mode, uint32_t delay_s, bool changed);
    void (*gw_home_security_alarm_delay_status_cb)(int status);
    void (*gw_home_security_stage_cb)(SECURITY_STAGE_E stage, uint32_t seconds);
    void (*gw_home_security_cancel_alarm_cb)();
    void (*gw_home_security_alarm_dev_new_cb)(std::string_view dev_id, const cJSON* dp, int flag);
    void (*gw_home_security_enter_alarm_cb)(int status, std::string_view info);
};

// A call that waits until the locks are released.
using SECURITY_HOOK_CALL = std::function<void()>;
SECURITY_HOOK_CALL hook_mode(std::string mode, uint32_t delay_s, bool changed);
SECURITY_HOOK_CALL hook_alarm_delay(int status);
SECURITY_HOOK_CALL hook_stage(SECURITY_STAGE_E stage, uint32_t seconds = 0);
SECURITY_HOOK_CALL hook_cancel();
SECURITY_HOOK_CALL hook_alarm(int status, std::string info);

void hook_alarm_dev_now(std::string_view dev_id, const cJSON* dp, int flag);

// A report hook: offers the values that could not be reported.
int __home_security_dp_rept_post_cb(int result, const SF_DP_REPT_S& report);
