// One way to bind the gateway: its direct connection with the cloud, which waits
// for the text that a phone sends there.
#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "svc_gw_base/needs.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/mqtt_direct.h"

namespace {

constexpr uint64_t RETRY_MS = 5000;

std::atomic<bool> wanted = false;

// Asks the cloud first, so it runs on "wq_system".
void connect();

const DELAYED_WORK_HANDLE& work() {
    static auto* handle = [] {
        auto* made = new DELAYED_WORK_HANDLE;
        const int ret = tal_workq_init_delayed(WORKQ_SYSTEM, connect, *made);
        if (ret != OPRT_OK) PR_ERR("tal_workq_init_delayed err:%d", ret);
        return made;
    }();
    return *handle;
}

void connect() {
    if (!wanted) return;
    const int ret = rori_svc_mqtt_direct_start();
    if (!wanted) {  // an activation began meanwhile
        rori_svc_mqtt_direct_stop();
        return;
    }
    if (ret == OPRT_OK) return;
    PR_WARN("rori_svc_mqtt_direct_start err:%d", ret);
    (void)tal_workq_start_delayed(work(), RETRY_MS, TIMER_ONCE);
}

int start() {
    wanted = true;
    return tal_workq_start_delayed(work(), 1, TIMER_ONCE);
}

int on_activate(void* data) {
    const auto* info = static_cast<const LINK_ACTIVATE_S*>(data);
    if (!info) return OPRT_INVALID_PARM;
    switch (info->stage) {
        case LINK_ACTIVATE_START:
            wanted = false;
            rori_svc_mqtt_direct_stop();
            return OPRT_OK;
        case LINK_ACTIVATE_URL_TIMEOUT:
        case LINK_ACTIVATE_REQUEST_TIMEOUT:
        case LINK_ACTIVATE_FAILED:
            return start();
        default:
            return OPRT_OK;
    }
}

}  // namespace

int svc_netcfg_qrcode_start() {
    if (cloud_setting("url").empty()) return OPRT_OK;  // no cloud to be bound to
    int ret = rori_svc_mqtt_direct_reg_cb(
        [](std::string_view activation) { (void)rori_devos_user_bind_token(activation); });
    if (ret != OPRT_OK) return ret;
    ret = ty_subscribe_event("link.activate", "netcfg", on_activate);
    if (ret != OPRT_OK) return ret;
    return start();
}

int gw_upd_nc_type(const GW_WSM&) {
    return OPRT_OK;
}

int netcfg_module_init() {
    return OPRT_OK;
}

int user_netcfg_register() {
    return OPRT_OK;
}

int wf_nw_cfg_register(uint8_t) {
    return OPRT_OK;
}

int ap_netcfg_register(uint8_t) {
    return OPRT_OK;
}
