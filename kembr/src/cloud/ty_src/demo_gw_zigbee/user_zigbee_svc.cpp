/*
 * Hooks log callbacks into the Zigbee service and starts it with the settings found in the core's
 * configuration. The callbacks are registered before the service's init, so that what it reports
 * while starting is not lost. The start is a separate call for later.
 */
#include "kembr/src/cloud/ty_src/demo_gw_zigbee/user_zigbee_svc.h"

#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network/start.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "zigbee_svc/rori_zigbee_api.h"
#include "zigbee_svc/zigbee_mgr.h"

namespace {

const cJSON* own_settings() {
    return cJSON_GetObjectItem(rori_get_config().root.get(), "rori");
}

void on_version(std::string_view version) {
    PR_NOTICE("zigbee version: %s", uni_printable(version).c_str());
}

void on_permit(bool permit, uint32_t timeout_s) {
    PR_DEBUG("permit: %d, timeout: %d", permit, int(timeout_s));
}

int on_error(int error) {
    PR_ERR("zigbee err: %d", error);
    return OPRT_OK;
}

void on_hard_reset() {
    PR_WARN("ncp is abnormal, hard reset by GIOP");
}

}  // namespace

const cJSON* user_zigbee_config() {
    // cJSON gives null for a member of null, so a missing "rori" needs no check of its own. The
    // result points into the core's configuration and must not be deleted.
    return cJSON_GetObjectItem(own_settings(), "zigbee");
}

int user_zigbee_svc_init() {
    LOG_CALL(rori_z3_reg_nwk_info_cb(on_version));
    LOG_CALL(rori_zigbee_reg_permit_join_cb(on_permit));
    LOG_CALL(rori_z3_reg_ncp_ops({.ncp_hard_reset = on_hard_reset}));
    rori_zigbee_reg_err_cb(on_error);
    // Only logged: the init below still runs, with null, and its code decides the outcome.
    if (!own_settings()) PR_ERR("%s null", "root");
    const int ret = rori_zigbee_svc_init(user_zigbee_config());
    return ret == OPRT_ZIGBEE_DEFERRED ? OPRT_OK : ret;  // it goes on once the panel is bound
}

int user_zigbee_svc_start() {
    return rori_zigbee_svc_start();
}
