/*
 * Passes home security's events to an application's table of function pointers, whose slots are
 * all null here. The functions that return a SECURITY_HOOK_CALL don't call the application yet:
 * they pack the arguments into a function object for the caller to run later, and the slot is
 * checked only then. The device alarm and the report hook use their slots directly.
 */
#include "home_security/app_hooks.h"

#include <utility>

#include "runtime/tal_log.h"
#include "smart_frame/dp_report.h"
#include "svc_rori_cloud/mqtt_client.h"

namespace {

constexpr HOME_SECURITY_APP_HOOKS HOOKS = {};

// False: the slot is empty.
bool call(auto* hook, const auto&... args) {
    if (hook) hook(args...);
    return hook != nullptr;
}

}  // namespace

SECURITY_HOOK_CALL hook_mode(std::string mode, uint32_t delay_s, bool changed) {
    // The closure owns the text, as the hook gets only a view of it and the caller's string may be
    // gone by then.
    return [=, mode = std::move(mode)] {
        if (!call(HOOKS.gw_home_security_if_cb, mode, delay_s, changed))
            PR_WARN("gw_home_security_if_cb is null.");
    };
}

SECURITY_HOOK_CALL hook_alarm_delay(int status) {
    return [=] {
        if (!call(HOOKS.gw_home_security_alarm_delay_status_cb, status))
            PR_WARN("gw_home_security_alarm_delay_status_cb is null.");
    };
}

SECURITY_HOOK_CALL hook_stage(SECURITY_STAGE_E stage, uint32_t seconds) {
    return [=] { call(HOOKS.gw_home_security_stage_cb, stage, seconds); };
}

SECURITY_HOOK_CALL hook_cancel() {
    return [] { call(HOOKS.gw_home_security_cancel_alarm_cb); };
}

SECURITY_HOOK_CALL hook_alarm(int status, std::string info) {
    return [=, info = std::move(info)] {
        if (!call(HOOKS.gw_home_security_enter_alarm_cb, status, info))
            PR_DEBUG("gw_home_security_enter_alarm_cb is NULL");
    };
}

void hook_alarm_dev_now(std::string_view dev_id, const cJSON* dp, int flag) {
    // Runs at once: dp is a borrowed pointer, which a call put off could outlive.
    if (!call(HOOKS.gw_home_security_alarm_dev_new_cb, dev_id, dp, flag))
        PR_WARN("gw_home_security_alarm_dev_new_cb is null.");
}

int __home_security_dp_rept_post_cb(int result, const SF_DP_REPT_S& report) {
    const bool is_offline = result == DP_NO_CHANNEL || result == OPRT_MQTT_OFFLINE;
    auto* save = HOOKS.offline_dp_save;
    // Only non-empty T_OBJ_REPT reports with one of the two offline results are offered. A failed
    // save is logged and still gives 0.
    if (!save || !is_offline || report.type != T_OBJ_REPT || report.data.empty()) return 0;
    if (const int ret = save(report.dev_id, {report.dps, report.cnt}); ret != 0)
        PR_ERR("offline dp save fail.ret:%d", ret);
    return 0;
}
