#include "wifi_provisioning/link/wifi_switch.h"

#include <optional>
#include <utility>

#include "runtime/plat_clock.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/mqc_app.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_connect.h"

namespace {

struct PACE_S {
    int64_t step_ms;
    int64_t wait_ms;
};
constexpr PACE_S REQUESTED = {1000, 45'000};
constexpr PACE_S SEARCH = {2000, 35'000};

void step();

struct STATE_S {
    std::optional<WIFI_SWITCH_S> plan;
    size_t index = 0;
    std::optional<int64_t> deadline_ms;  // none: the next step connects
    QueueTimer timer{wifi_queue().handle(), step};
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void end(STATE_S& st) {
    st.timer.stop();
    st.plan.reset();
    netlink_monitor_enable();
    rori_wifi_fast_connect_update_start();
}

void try_next(STATE_S& st) {
    st.deadline_ms.reset();
    if (++st.index < st.plan->tries.size()) return;
    const auto on_failed = std::move(st.plan->on_failed);
    end(st);
    if (on_failed) on_failed();
}

void connect(STATE_S& st) {
    const WIFI_NETWORK_S& network = st.plan->tries[st.index].network;
    const bool is_requested = st.plan->is_requested;
    // Else the old session would be taken for the proof that the new network works.
    if (is_requested && st.index == 0) (void)mqc_app_close();  // fails when there is none
    if (const int ret = tal_wifi_station_disconnect(); ret != OPRT_OK)
        PR_ERR("wifi disconnect fail:%d", ret);
    const std::string ssid = uni_printable(network.ssid);
    if (is_requested) PR_DEBUG("switch ssid %s, passwd %s", ssid.c_str(), WIFI_HIDDEN);
    if (!is_requested) PR_DEBUG("wifi connect %s, pwd %s", ssid.c_str(), WIFI_HIDDEN);
    if (const int ret = wifi_switch_connect(network); ret != OPRT_OK) {
        PR_ERR("wifi connect fail:%d, ssid:%s", ret, ssid.c_str());
        return try_next(st);
    }
    st.deadline_ms = plat_now_ms() + plat_peer_ms((is_requested ? REQUESTED : SEARCH).wait_ms);
}

bool has_joined(bool needs_cloud) {
    WIFI_STATION_STATUS_E status = WIFI_STATION_IDLE;
    return tal_wifi_get_station_status(status) == OPRT_OK && status == WIFI_STATION_GOT_IP &&
           (!needs_cloud || get_mqc_conn_stat());
}

void step() {
    STATE_S& st = state();
    if (!st.deadline_ms) return connect(st);
    if (plat_now_ms() >= *st.deadline_ms) return try_next(st);
    const auto& on_joined = st.plan->tries[st.index].on_joined;
    if (!on_joined || !has_joined(st.plan->is_requested)) return;
    return on_joined() == OPRT_OK ? end(st) : try_next(st);
}

// It waits for the cloud, which this queue must not.
int tell_cloud() {
    return tal_workq_schedule(WORKQ_SYSTEM, [] {
        if (const int ret = http_gw_dm_wifi_enable(); ret != OPRT_OK)
            PR_ERR("ble actived enable wifi failed,ret:%d", ret);
    });
}

}  // namespace

int wifi_switch_begin(WIFI_SWITCH_S plan) {
    if (wifi_switch_is_requested()) {
        PR_NOTICE("wifi switch is ongoing");
        return OPRT_COM_ERROR;
    }
    STATE_S& st = state();
    st.timer.repeat((plan.is_requested ? REQUESTED : SEARCH).step_ms);
    st.plan = std::move(plan);
    st.index = 0;
    st.deadline_ms.reset();
    netlink_monitor_disable();
    return OPRT_OK;
}

bool wifi_switch_is_requested() {
    const STATE_S& st = state();
    return st.plan && st.plan->is_requested;
}

void wifi_switch_cancel() {
    if (STATE_S& st = state(); st.plan) end(st);
}

int wifi_switch_connect(const WIFI_NETWORK_S& network) {
    const int ret = tal_wifi_station_connect(network.ssid, network.passwd);
    if (ret == OPRT_WIFI_NO_ROUTER)
        PR_ERR("wf_station_connect has not found router(%s)", uni_printable(network.ssid).c_str());
    else if (ret != OPRT_OK)
        PR_ERR("wf_station_connect error:%d", ret);
    return ret;
}

int rori_wifi_switch_start(const WIFI_NETWORK_S& network) {
    const WIFI_NETWORK_S configured = wifi_configured_network();
    if (network == configured) {
        PR_NOTICE("ssid info no change");
        return tell_cloud();
    }
    const auto on_joined = [network] {
        PR_NOTICE("wifi switch success");
        const int ret = wifi_store_network(network);
        if (ret == OPRT_OK) (void)tell_cloud();  // the gateway stays there in any case
        return ret;
    };
    return wifi_switch_begin({true, {{network, on_joined}, {configured, {}}}, {}});
}
