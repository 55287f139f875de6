#include "zigbee_svc/rori_zigbee_api.h"

#include <atomic>

#include "rori_z3/network/firmware.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "svc_gw_base/gw_info_report.h"
#include "svc_gw_base/ncp_version.h"
#include "zigbee_svc/zigbee_mgr.h"

namespace {

constexpr size_t DEV_NAME_MAX = 31;
constexpr uint8_t NCP_KIND = 3;  // its upgrade channel
constexpr uint32_t NCP_DETECT_S = 15;
constexpr char NCP_MIN_VERSION[] = "1.0.9";
constexpr uint32_t COMPILE_TIME = 1750125597;  // of this version of the module

std::atomic<bool> initialised = false;
std::atomic<bool> started = false;
std::atomic<bool> ncp_ver_checked = false;

bool is_on(const cJSON* config, const char* name) {
    return json_number(config, name, 1) != 0;
}

}  // namespace

int rori_zigbee_svc_init(const cJSON* config) {
    if (initialised) {
        PR_DEBUG("zigbee service had been initd");
        return OPRT_OK;
    }
    if (!cJSON_IsString(cJSON_GetObjectItem(config, "dev_name"))) {
        PR_ERR("serial port is not specified");
        return OPRT_INVALID_PARM;
    }
    const std::string dev_name = json_string(config, "dev_name").substr(0, DEV_NAME_MAX);
    const bool is_cts = is_on(config, "cts");
    PR_NOTICE("zigbee uart name: %s, cts: %d", dev_name.c_str(), is_cts);

    ZB_HOST_CFG_S zigbee_host_cfg =
        rori_zigbee_srv_create_host_cfg(dev_name, is_cts, is_on(config, "thread_mode"));
    zigbee_host_cfg.dev_txt_sta = json_number(config, "dev_txt_sta", 1) == 1;
    zigbee_host_cfg.safe_mode_key = json_string(config, "safe_mode_key");
    const int ret = rori_zigbee_srv_init(zigbee_host_cfg);
    PR_AT_LEVEL(ret == OPRT_ZIGBEE_DEFERRED ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR, "call %s return %d",
                "rori_zigbee_srv_init(&zigbee_host_cfg, &tid)", ret);
    return ret;
}

int rori_zigbee_svc_init_complete() {
    if (initialised.exchange(true)) {
        PR_DEBUG("zigbee service had been initd");
        return OPRT_OK;
    }
    // Both only inform the cloud, and log their own failures.
    (void)rori_iot_reg_ncp_ver_cb({NCP_KIND, NCP_DETECT_S, rori_zigbee_ncp_ver_get});
    const GW_APP_MODULE_S modules[] = {{"zigbee", "2.0.0-beta.209"}};
    (void)gw_info_report_set_app_info("g++ " __VERSION__, COMPILE_TIME, modules);
    return OPRT_OK;
}

int rori_zigbee_ncp_ver_get(std::string& version) {
    const int ret = rori_z3_get_coo_ver(version);
    // An older radio works too, but for a new address; that is logged.
    if (ret == 0 && !ncp_ver_checked.exchange(true))
        (void)rori_zigbee_srv_ncp_ver_set(version, NCP_MIN_VERSION);
    return ret;
}

int rori_zigbee_svc_start() {
    if (started.exchange(true))
        PR_WARN("zigbee service had beed started");
    else
        PR_NOTICE("rori_zigbee_svc_start");
    return OPRT_OK;
}
