#include "zigbee_svc/rori_zigbee_api.h"

#include <atomic>

#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "zigbee_svc/zigbee_mgr.h"

namespace {

constexpr size_t DEV_NAME_MAX = 31;

std::atomic<bool> initialised = false;
std::atomic<bool> started = false;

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
    if (initialised.exchange(true)) PR_DEBUG("zigbee service had been initd");
    return OPRT_OK;
}

int rori_zigbee_svc_start() {
    if (started.exchange(true))
        PR_WARN("zigbee service had beed started");
    else
        PR_NOTICE("rori_zigbee_svc_start");
    return OPRT_OK;
}
