#include "wifi_provisioning/svc_netcfg_qrcode.h"

#include <atomic>
#include <mutex>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/mqtt_direct.h"

namespace {

constexpr uint64_t SOON_MS = 10;
constexpr uint64_t CONNECT_RETRY_MS = 5000;
constexpr uint64_t URL_RETRY_MS = 10000;

struct STATE_S {
    std::atomic<bool> wanted = false;  // false while an activation runs, and after it
    // Both are made before the first subscription.
    DELAYED_WORK_HANDLE connect;
    DELAYED_WORK_HANDLE get_url;

    std::mutex mtx;  // guards the id
    std::string app_id;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int run_after(const DELAYED_WORK_HANDLE& work, uint64_t ms) {
    return tal_workq_start_delayed(work, ms, TIMER_ONCE);
}

void svc_netcfg_qrcode_bind_token_cb(std::string_view activation) {
    const int ret = rori_devos_user_bind_token(activation);
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
}

void svc_netcfg_qrcode_config_start() {
    STATE_S& st = state();
    if (!st.wanted || rori_svc_netmgr_get_net_stat() == NET_OFFLINE) return;
    PR_DEBUG("start config");
    int ret = rori_svc_mqtt_direct_reg_cb(svc_netcfg_qrcode_bind_token_cb);
    if (ret == OPRT_OK) ret = rori_svc_mqtt_direct_start();
    if (!st.wanted) return rori_svc_mqtt_direct_stop();  // an activation began meanwhile
    if (ret == OPRT_OK) return;
    PR_ERR("ret:%d", ret);
    PR_ERR("start config failed");
    (void)run_after(st.connect, CONNECT_RETRY_MS);  // can't fail
}

// Work that is under way finds itself unwanted.
void svc_netcfg_qrcode_config_stop() {
    PR_DEBUG("stop config");
    state().wanted = false;
    rori_svc_mqtt_direct_stop();
}

// An empty text withdraws the code.
void show(std::string_view json) {
    const auto gw = get_gw_cntl();
    if (state().wanted && gw->cbs.short_url_cb) gw->cbs.short_url_cb(json);
}

void svc_netcfg_qrcode_short_url_get() {
    STATE_S& st = state();
    const auto gw = get_gw_cntl();
    if (!st.wanted || !gw->cbs.short_url_cb) return;
    PR_DEBUG("get short url");
    std::unique_lock lock(st.mtx);
    const std::string app_id = st.app_id;
    lock.unlock();

    JSON_PTR result;
    if (const int ret = http_qrcode_info_get(gw->gw_bi.uuid, app_id, result); ret != OPRT_OK) {
        PR_ERR("ret:%d", ret);
    } else if (!cJSON_HasObjectItem(result.get(), "shorturl")) {
        PR_ERR("no shorturl field");
    } else {
        const std::string text = json_text(result);
        PR_DEBUG("shorturl: %s", text.c_str());
        if (rori_svc_mqtt_direct_is_connected()) show(text);  // else the next connect asks again
        return;
    }
    PR_ERR("get short url failed");
    (void)run_after(st.get_url, URL_RETRY_MS);  // can't fail
}

int on_link_up() {
    PR_DEBUG("linkup evt");
    return run_after(state().connect, SOON_MS);
}

int on_connected(void*) {
    PR_NOTICE("direct mqtt connected");
    return run_after(state().get_url, SOON_MS);
}

// Through the queue, so that it cannot overtake a code that is about to be shown.
int on_disconnected(void*) {
    PR_NOTICE("direct mqtt disconnected");
    return tal_workq_schedule(WORKQ_SYSTEM, [] { show({}); });
}

int on_activate(const LINK_ACTIVATE_S& info) {
    PR_DEBUG("activate evt");
    switch (info.stage) {
        case LINK_ACTIVATE_START:
        case LINK_ACTIVATE_DONE:
            svc_netcfg_qrcode_config_stop();
            return OPRT_OK;
        case LINK_ACTIVATE_URL_TIMEOUT:
        case LINK_ACTIVATE_REQUEST_TIMEOUT:
        case LINK_ACTIVATE_FAILED:
            state().wanted = true;
            return run_after(state().connect, SOON_MS);
        default:
            return OPRT_OK;
    }
}

}  // namespace

int svc_netcfg_qrcode_start() {
    if (cloud_setting("url").empty()) {
        PR_NOTICE("qrcode active not enabled");
        return OPRT_OK;
    }
    STATE_S& st = state();
    int ret = tal_workq_init_delayed(WORKQ_SYSTEM, svc_netcfg_qrcode_config_start, st.connect);
    if (ret == OPRT_OK)
        ret = tal_workq_init_delayed(WORKQ_SYSTEM, svc_netcfg_qrcode_short_url_get, st.get_url);
    if (ret != OPRT_OK) return ret;
    st.wanted = true;
    // Before anything is looked at or started, so that no event is missed. None can fail.
    (void)EVENT_LINK_ACTIVATE.listen("qrcode", on_activate);
    (void)EVENT_LINK_UP.listen("qrcode", on_link_up);
    (void)ty_subscribe_event("mqtt.dir.con", "qrcode", on_connected);
    (void)ty_subscribe_event("mqtt.dir.disc", "qrcode", on_disconnected);
    return run_after(st.connect, SOON_MS);
}

int svc_netcfg_qrcode_set_app_id(std::string_view app_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.app_id = app_id;
    return OPRT_OK;
}
