/*
 * Brings the gateway core up in a fixed order: base utilities and log, configuration file, core,
 * services, and last the subscriptions to home control. The steps share one KEMBR_CONFIG_S, which
 * the loading step fills and the later ones read. A step that fails ends the start before anything
 * is subscribed.
 */
#include "kembr/src/cloud/ty_src/cloud_main.h"

#include <cstdio>
#include <utility>

#include "gw_cntl/rori_iot_config.h"
#include "home_control/event_registry.h"
#include "kembr/src/cloud/kembr/kembr_callbacks.h"
#include "kembr/src/cloud/ty_src/user_iot_intf.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/tal_file.h"
#include "runtime/uni_time.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr char CONFIG_FILE[] = "/appconfigs/config_kembr.json";
constexpr char VERSION[] = "1.1.1";

struct REQUIRED_S {
    const char* member;
    const char* complaint;
};

// Asked of the file itself: the core's record has defaults for the paths.
constexpr REQUIRED_S REQUIRED[] = {
    {"storage_path", "cfg->storage_dir null"}, {"cache_path", "cfg->tmp_dir null"},
    {"pid", "cfg->product_id null"},           {"uuid", "uuid is invalid"},
    {"authkey", "authkey is invalid"},
};

// Gives OPRT_OK whatever it finds, so that it can stand as a step of the start: a level that is
// absent or not a number leaves the log as it was.
int apply_log_level() {
    const cJSON* level = cJSON_GetObjectItem(rori_get_config().root.get(), "log_level");
    if (!cJSON_IsNumber(level)) return OPRT_OK;
    PR_DEBUG("log level: %d", level->valueint);
    (void)tal_log_set_level(level->valueint);  // a bad one changes nothing
    return OPRT_OK;
}

int logged(int ret) {
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return ret;
}

}  // namespace

int cloud_base_init(int log_level) {
    if (const int ret = rori_base_utilities_init()) {
        std::printf("rori_base_utilities_init err: %d\n", ret);
        return ret;
    }
    // For LOG_LEVEL_DEBUG the level stays as the base utilities left it.
    if (log_level != LOG_LEVEL_DEBUG) (void)tal_log_set_level(log_level);  // as above
    const int ret = rori_iot_set_log_bool_time(true);
    if (ret != OPRT_OK) PR_ERR("call %s return %d", "rori_iot_set_log_bool_time(TRUE)", ret);
    return ret;
}

// `out` is written only after every check has passed and the folder exists, so a failure leaves
// the caller's record untouched. The core's own configuration and the log's level may have changed
// by then.
int load_kembr_config(const std::string& file, KEMBR_CONFIG_S& out) {
    if (const int ret = logged(rori_load_config(file))) return ret;
    apply_log_level();
    const cJSON* root = rori_get_config().root.get();
    // Stops at the first empty member, in the table's order, so a file that lacks both "pid" and
    // "uuid" is only reported for "pid".
    for (const REQUIRED_S& required : REQUIRED) {
        if (!json_string(root, required.member).empty()) continue;
        PR_ERR("%s", required.complaint);
        return OPRT_COM_ERROR;
    }

    KEMBR_CONFIG_S config;
    config.storage_path = rori_get_config().storage_path;
    // Both "/data" and "/data/" end up as "/data/", so a file name can be appended directly.
    if (!config.storage_path.ends_with('/')) config.storage_path += '/';
    config.prod_info.uuid = json_string(root, "uuid");
    config.prod_info.auth_key = json_string(root, "authkey");
    config.prod_key = rori_get_config().pid;
    // Only a JSON true counts: an absent member, 1 or "true" all give false.
    config.is_oem = cJSON_IsTrue(cJSON_GetObjectItem(root, "oem"));
    config.is_pre = cJSON_IsTrue(cJSON_GetObjectItem(root, "pre"));
    if (const int ret = logged(uni_fs_mkdir_all(config.storage_path))) return ret;
    out = std::move(config);
    return OPRT_OK;
}

int kembr_main() {
    KEMBR_CONFIG_S config;
    // The lambdas hold `config` by reference. It is still empty when this table is built, and each
    // step reads it only when it runs, after the loading step has filled it.
    const STEP_S steps[] = {
        {"ret:", [] { return cloud_base_init(LOG_LEVEL_DEBUG); }},
        {"ret:", [&] { return load_kembr_config(CONFIG_FILE, config); }},
        {"call user_iot_init(p_storage_path, &prod_info) return ",
         [&] { return user_iot_init(config.storage_path, config.prod_info); }},
        {"ret:", apply_log_level},  // the core's start may have set another
        {"call user_svc_init(is_oem, is_pre) return ",
         [&] { return user_svc_init(config.is_oem, config.is_pre); }},
        {"call user_svc_start(p_prod_key, sw_ver) return ",
         [&] { return user_svc_start(config.prod_key, VERSION); }},
    };
    if (const int ret = run_steps(steps)) return ret;
    LOG_CALL(rori_home_ctrl_subscribe_dev_change(app::dev_change_cb));
    LOG_CALL(rori_home_ctrl_subscribe_dev_name_update(app::dev_name_update_cb));
    return OPRT_OK;
}
