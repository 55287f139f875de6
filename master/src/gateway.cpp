#include "master/src/gateway.h"

#include <unistd.h>

#include "dp_engine/gw_matter_engine.h"
#include "gateway_replacement/device/zigbee_steps.h"
#include "gateway_replacement/gateway/handlers.h"
#include "gateway_replacement/zigbee_handler.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "master/src/installer_mode.h"
#include "rori_iot_sdk/rori_iot_sdk.h"
#include "rori_iot_sdk/sdk_handlers.h"
#include "runtime/tal_log.h"
#include "scene_linkage/rule/scene_name.h"
#include "storage/gw_records.h"
#include "storage/rcd_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_devos/rori_devos_settings.h"
#include "zigbee_svc/rori_zigbee_api.h"

namespace {

constexpr char VERSION[] = "1.0.0";
constexpr uint8_t SDK_MODE = 2;
constexpr char RADIO_MIN_VERSION[] = "1.0.0";  // that takes over another gateway's network
constexpr char TRANS_FILES[] = "/customer/nbx/trans_files";

std::string setting(const char* name) {
    return json_string(rori_get_config().root.get(), name);
}

// Whatever becomes of it, the gateway does all else: -5 is normal, -2 means no radio.
void init_zigbee() {
    const cJSON* rori = cJSON_GetObjectItem(rori_get_config().root.get(), "rori");
    const int ret = rori_zigbee_svc_init(cJSON_GetObjectItem(rori, "zigbee"));
    PR_NOTICE("rori_zigbee_svc_init: %d", ret);
}

int init_sdk(const WF_CFG_MTHD_S& wifi) {
    if (gw_mgr_get_engr_mode()) return installer_mode_sdk_init(SDK_MODE, VERSION);
    return rori_iot_sdk_init(SDK_MODE, wifi.mthd, wifi.wifi_start_mode, rori_get_config().pid,
                             VERSION, {});
}

// Without it the gateway drives only the devices that its own code knows.
void init_translation() {
    constexpr int FILES_MAX = 101;
    const int ret = gw_dp_engine_start(TRANS_FILES, FILES_MAX, 1, 0);
    PR_NOTICE("gw_dp_engine_start: %d", ret);
}

// The system starts the program again. Not exit(): other threads still run.
[[noreturn]] void end_process(const char* why) {
    PR_NOTICE("%s: the program ends", why);
    const int ret = rcd_db_save_all();
    if (ret != 0) PR_ERR("rcd_db_save_all err:%d", ret);
    _exit(0);
}

}  // namespace

int Gateway::start() {
    for (const auto step :
         {&Gateway::open_core, &Gateway::identify, &Gateway::register_self, &Gateway::run})
        if (const int ret = (this->*step)(); ret != 0) return ret;
    return 0;
}

int Gateway::open_core() {
    if (const int ret = rori_load_config(config_file_); ret != 0) return ret;
    const std::string storage_path = installer_mode_choose();
    if (const int ret = storage_path.empty() ? -1 : rori_iot_init(storage_path)) return ret;
    // A slow download of firmware must not keep anybody from a lock or a siren.
    if (const int ret = rori_devos_set_upgrade_cmd_allow(1); ret != 0) return ret;
    const cJSON* level = cJSON_GetObjectItem(rori_get_config().root.get(), "log_level");
    if (cJSON_IsNumber(level))
        (void)tal_log_set_level(level->valueint);  // a bad one changes nothing
    return 0;
}

int Gateway::identify() {
    GW_BI identity;
    identity.uuid = setting("uuid");
    identity.auth_key = setting("authkey");
    if (identity.uuid.empty() || identity.auth_key.empty() || rori_get_config().pid.empty()) {
        PR_ERR("uuid, authkey or pid is missing in %s", config_file_.c_str());
        return -1;
    }
    return rori_iot_set_gw_prod_info(identity);
}

int Gateway::register_self() {
    GW_APP_CBS_S app;
    app.gw_reset_cb = [](int type) {
        if (type != GW_RESET_DATA_FACTORY) end_process("reset");  // part of an activation
    };
    app.gw_reboot_cb = [] { end_process("reboot"); };
    if (const int ret = rori_iot_reg_gw_app_cb(app); ret != 0) return ret;
    if (const int ret = rori_gw_user_dp_reg(data_points_.callbacks()); ret != 0) return ret;
    return rori_iot_sdk_reg_netstat_cb({}, {}, {});
}

int Gateway::run() {
    // The installer's mode has a store of its own, and no cloud to keep a backup.
    const bool can_be_replaced = !gw_mgr_get_engr_mode();
    if (can_be_replaced) {
        rori_gw_fault_replace_info_reset();
        if (const int ret = rori_zigbee_replace_init(""); ret != 0) return ret;
    }
    if (const int ret = rori_iot_sdk_gw_enable(1); ret != 0) return ret;
    if (const int ret = installer_mode_register([] { end_process("hand-over"); })) return ret;
    init_zigbee();
    if (const int ret = init_sdk(wifi_); ret != 0) return ret;
    if (const int ret = can_be_replaced ? rori_gw_fault_replace_zigbee_init(RADIO_MIN_VERSION) : 0)
        return ret;
    if (const int ret = rori_iot_sdk_start(); ret != 0) return ret;
    (void)rori_zigbee_svc_start();          // always 0
    (void)scene_linkage_set_app_inited(1);  // gives back what it gets
    init_translation();
    return 0;
}
