#include "kembr/src/cloud/ty_src/user_iot_intf.h"

#include "cloud_storage/upload_notification.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "home_control/home_init.h"
#include "infrared/blaster/gw_svc_ir.h"
#include "kembr/src/cloud/kembr/kembr_callbacks.h"
#include "kembr/src/cloud/ty_src/demo_gw_zigbee/user_zigbee_custom.h"
#include "kembr/src/cloud/ty_src/demo_gw_zigbee/user_zigbee_svc.h"
#include "kembr/src/cloud/ty_src/user_debug_svc.h"
#include "kembr/src/cloud/ty_src/user_soc_cbs.h"
#include "kembr/src/cloud/ty_src/user_system.h"
#include "lan_cluster/lan_dev_base.h"
#include "lan_device/rori_lan_dev.h"
#include "rori_iot_sdk/gw_mgr.h"
#include "rori_iot_sdk/rori_iot_sdk.h"
#include "rori_iot_sdk/sdk_handlers.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/tal_file.h"
#include "runtime/tkl_wired.h"
#include "svc_ctrl_center/cloud/ability.h"
#include "svc_devos/rori_devos_settings.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

std::string kembr_local_log_path_cb() {
    PR_DEBUG("gw local log cb");
    return user_debug_log_path_get();
}

void __gw_internet_stat_cb(int status) {
    PR_DEBUG("internet stat: %d", status);
}

void __gw_wired_stat_cb(int status) {
    PR_DEBUG("wired stat: %d", status);
}

int register_callbacks() {
    const GW_APP_CBS_S gw_app_cbs = {.gw_reset_cb = kembr_gw_reset_cb,
                                     .gw_reboot_cb = kembr_gw_reboot_cb,
                                     .gw_upgrade_cb = app::qzo_upgrade_cb,
                                     .gw_active_stat_cb = app::qzo_active_stat_cb,
                                     .gw_active_shorturl_cb = app::qzo_shourturl_cb,
                                     .gw_fetch_log_path_cb = kembr_local_log_path_cb};
    const GW_DP_CBS_S gw_dp_cbs = {.obj_cmd_cb = app::local_dev_obj_cmd,
                                   .raw_cmd_cb = kembr_dp_raw_cmd_cb,
                                   .dp_query_cb = kembr_dp_query_cb};
    const STEP_S steps[] = {
        {"call rori_iot_reg_gw_app_cb(&gw_app_cbs) return ",
         [&] { return rori_iot_reg_gw_app_cb(gw_app_cbs); }},
        {"call rori_gw_user_dp_reg(&gw_dp_cbs) return ",
         [&] { return rori_gw_user_dp_reg(gw_dp_cbs); }},
        {"call rori_iot_sdk_reg_netstat_cb( __gw_internet_stat_cb, __gw_wired_stat_cb, NULL) "
         "return ",
         [] { return rori_iot_sdk_reg_netstat_cb(__gw_internet_stat_cb, __gw_wired_stat_cb, {}); }},
    };
    return run_steps(steps);
}

int invalid(const char* what) {
    PR_ERR("%s is invalid", what);
    return OPRT_COM_ERROR;
}

}  // namespace

int user_iot_init(const std::string& storage_path, const GW_BI& prod_info) {
    LOG_CALL(tkl_wired_set_iface_name("wlan0"));
    user_system_init(storage_path);
    lan_cluster_set_profile(KEMBR_CLUSTER_PROFILE);
    gw_mgr_set_hooks({.upload_notification_init = upload_notification_init,
                      .notification_check_start = notification_check_start,
                      .run = rori_lan_dev_init});
    const STEP_S steps[] = {
        {"call rori_iot_init(storage_path) return ", [&] { return rori_iot_init(storage_path); }},
        {"call user_debug_svc_init(storage_path) return ",
         [&] { return user_debug_svc_init(storage_path); }},
        {"ret:", [] { return rori_devos_set_upgrade_cmd_allow(1); }},
        {"ret:", [&] { return rori_iot_set_gw_prod_info(prod_info); }},
    };
    const int ret = run_steps(steps);
    return ret != OPRT_OK ? ret : register_callbacks();
}

int user_home_ctrl_svc_init() {
    const cJSON* rori = cJSON_GetObjectItem(rori_get_config().root.get(), "rori");
    const cJSON* center = cJSON_GetObjectItem(rori, "center_ctrl");
    const cJSON* size = cJSON_GetObjectItem(center, "img_size");
    const cJSON* width = cJSON_GetObjectItem(size, "width");
    const cJSON* height = cJSON_GetObjectItem(size, "height");
    RORI_HOME_CTRL_CFG_S cfg = {.db_path = json_string(center, "img_path")};
    if (!cJSON_IsObject(rori)) return invalid("js_rori_cfg");
    if (!cJSON_IsObject(center)) return invalid("js_cc_cfg");
    if (cfg.db_path.empty()) return invalid("center_ctrl img_path");

    if (cJSON_IsNumber(width) && cJSON_IsNumber(height)) {
        cfg.img_width = width->valueint;
        cfg.img_height = height->valueint;
    }
    if (const int ret = uni_fs_mkdir_all(cfg.db_path)) {
        PR_ERR("ret:%d", ret);
        return ret;
    }
    return rori_home_control_init(
        cfg, {.all_info_sync_cb = app::tamlo_rori_home_control_all_info_sync_event});
}

int user_svc_init(bool is_oem, bool /*is_pre*/) {
    LOG_CALL(rori_iot_sdk_gw_enable(1));
    rori_iot_oem_flag_set(is_oem);
    LOG_CALL(user_home_ctrl_svc_init());
    LOG_CALL(ability_rule_category_add("cjkg,clkg"));  // switches for scenes and for curtains
    LOG_CALL(user_zigbee_custom_init());
    if (const int ret = user_zigbee_svc_init())  // most panels have no radio
        PR_AT_LEVEL(user_zigbee_config() ? LOG_LEVEL_ERR : LOG_LEVEL_NOTICE,
                    "call user_zigbee_svc_init() return %d", ret);
    return OPRT_OK;
}

int user_svc_start(const std::string& product_key, const std::string& sw_ver) {
    const STEP_S steps[] = {
        {"call rori_iot_sdk_init(product_key, sw_ver, NULL, 0) return ",
         [&] { return rori_iot_sdk_init(product_key, sw_ver); }},
        {"call rori_iot_sdk_start() return ", rori_iot_sdk_start},
    };
    if (const int ret = run_steps(steps)) return ret;
    if (const int ret = user_zigbee_svc_start())
        PR_ERR("call %s return %d", "user_zigbee_svc_start()", ret);
    else
        LOG_CALL(gw_svc_ir_init());
    return OPRT_OK;
}
