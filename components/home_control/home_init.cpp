/*
 * Brings up the panel's home control in one call: a table of named steps runs in order, and the
 * first that fails ends the start with its code. Images are the exception, as their errors are
 * logged and passed over. Once the steps are through, the caller's sync callback and the home-wide
 * events are hooked up, and what these two return doesn't change the result.
 */
#include "home_control/home_init.h"

#include "home_control/dev_handles.h"
#include "home_control/event_registry.h"
#include "panel_scenes/scene_switch.h"
#include "panel_scenes/scenes.h"
#include "panel_services/base_info.h"
#include "panel_services/img_service.h"
#include "panel_services/language.h"
#include "panel_services/weather.h"
#include "panel_svc/cc_c_utils_init.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "svc_ctrl_center/api/sensor_log.h"
#include "svc_ctrl_center/ctrl_center.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/mirror/dp_strategy.h"
#include "wifi_provisioning/svc_netcfg_qrcode.h"

namespace {

// The panel works without images too.
int start_images(const RORI_HOME_CTRL_CFG_S& cfg) {
    if (cfg.db_path.empty()) return OPRT_OK;
    if (const int ret = rori_img_service_init(cfg.db_path))
        PR_ERR("rori_img_service_init err:%d, cfg->db_path:%s", ret, cfg.db_path.c_str());
    // A size needs both sides: 480 by 0 sets nothing.
    if (cfg.img_width == 0 || cfg.img_height == 0) return OPRT_OK;
    if (const int ret = rori_img_service_conf_img_size(cfg.img_width, cfg.img_height))
        PR_ERR("rori_img_service_conf_img_size err:%d, width:%d, height:%d", ret, cfg.img_width,
               cfg.img_height);
    return OPRT_OK;
}

int tell_of_syncs(const std::function<void(uint8_t kind)>& tell) {
    if (!tell) return OPRT_OK;
    // The lambda holds its own copy of tell, since it is called after this function has returned
    // and the caller's struct may be gone.
    return rori_base_event_subscribe(TY_EVENT_ALL_INFO_SYNC, "sync_finish", [tell](void* kind) {
        if (kind) tell(*static_cast<const uint8_t*>(kind));
        return OPRT_OK;
    });
}

}  // namespace

int rori_home_control_init(const RORI_HOME_CTRL_CFG_S& cfg, const RORI_HOME_CTRL_INIT_CBS_S& cbs) {
    LOG_CALL(svc_netcfg_qrcode_set_app_id({}));
    // The lambdas hold cfg and cbs by reference, so the table must be used up before this function
    // returns. A new step goes after those it builds on: the device ability is set only once the
    // control centre is up.
    const STEP_S steps[] = {
        {"rori_base_event_init err:", rori_base_event_init},
        {"rori_weather_init err:", rori_weather_init},
        {"rori_strategy_code_convert_init err:", rori_strategy_code_convert_init},
        {"", [&] { return start_images(cfg); }},
        {"rori_ctrl_utils_init err:", rori_ctrl_utils_init},
        {"rori_dev_base_info_init err:", rori_dev_base_info_init},
        {"rori_ctrl_center_init err:", [&] { return rori_ctrl_center_init(cfg.db_path); }},
        {"rori_scene_switch_mgr_init err:", rori_scene_switch_mgr_init},
        {"rori_cc_sensor_init err:", rori_cc_sensor_init},
        {"rori_ctrl_center_set_dev_ability err:",
         [&] { return rori_ctrl_center_set_dev_ability(cfg.ability); }},
        {"rori_scene_init err:", rori_scene_init},
        {"rori_home_ctrl_dev_init err:", rori_home_ctrl_dev_init},
        {"rori_iot_clock_init err:",
         [&] { return cbs.clock_cb ? rori_iot_clock_init(cbs.clock_cb) : OPRT_OK; }},
        {"gw_cc_lang_init err:", gw_cc_lang_init},
    };
    if (const int ret = run_steps(steps)) return ret;
    LOG_CALL(tell_of_syncs(cbs.all_info_sync_cb));
    LOG_CALL(rori_home_ctrl_event_init());
    return OPRT_OK;
}
