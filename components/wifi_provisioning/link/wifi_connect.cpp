#include "wifi_provisioning/link/wifi_connect.h"

#include <algorithm>
#include <vector>

#include "lan/rori_svc_lan.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"
#include "wifi_provisioning/link/wifi_status.h"

namespace {

constexpr int64_t TICK_MS = 1000;
constexpr int64_t FIRST_UPDATE_MS = 2000;
constexpr uint32_t RECONNECT_S = 60;
constexpr uint32_t FAST_RECONNECT_S = 10;
constexpr uint32_t NO_CLOUD_S = 300;
constexpr size_t HOOKS_MAX = 2;

// Where a connect has failed, for the log sequence.
enum STEP_E { STEP_MODE = 1, STEP_NO_NETWORK = 2, STEP_FAST_CONNECT = 4, STEP_CONNECT = 5 };

void on_tick();
void update_fast_connect();

struct STATE_S {
    bool is_fast = false;  // the station came by the fast-connect record
    uint32_t local_s = 0;
    uint32_t cloud_s = 0;
    std::vector<WIFI_OFFLINE_HOOK> hooks;
    QueueTimer monitor{wifi_queue().handle(), on_tick};
    QueueTimer update{wifi_queue().handle(), update_fast_connect};
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void set_fast(bool is_fast) {
    state().is_fast = is_fast;
    PR_DEBUG("fast connect mode:%d", is_fast);
}

// --- the connection

void fast_connect() {
    std::string record;
    if (ws_db_connect_ap_info_read(record) != OPRT_OK) return;
    if (const int ret = tal_wifi_fast_connect(record); ret != OPRT_OK) {
        PR_ERR("wf fast connect err:%d", ret);
        return wifi_log_number(WIFI_LOG_CONNECT_STEP, STEP_FAST_CONNECT);
    }
    set_fast(true);
    PR_DEBUG("wf fast connect succ.");
}

void connect(const WIFI_NETWORK_S& network) {
    if (const int ret = tal_wifi_station_connect(network.ssid, network.passwd); ret != OPRT_OK) {
        PR_ERR("wf connect err:%d, ssid:%s", ret, uni_printable(network.ssid).c_str());
        return wifi_log_number(WIFI_LOG_CONNECT_STEP, STEP_CONNECT);
    }
    PR_DEBUG("wf connect success!");
}

void wifi_net_conn() {
    PR_DEBUG("__wifi_net_conn.");
    const bool is_up = rori_wifi_station_ready();
    if (!is_up) {
        PR_DEBUG("set station.");
        if (const int ret = wf_wk_mode_set(WIFI_MODE_STATION); ret != OPRT_OK) {
            PR_ERR("wf_wk_mode_set error:%d", ret);
            return wifi_log_number(WIFI_LOG_CONNECT_STEP, STEP_MODE);
        }
    }
    const WIFI_NETWORK_S network = wifi_configured_network();
    if (network.ssid.empty()) {
        PR_DEBUG("do't config wifi network");
        return wifi_log_number(WIFI_LOG_CONNECT_STEP, STEP_NO_NETWORK);
    }
    STATE_S& st = state();
    st.update.start(FIRST_UPDATE_MS);
    if (!is_up) {
        st.is_fast = false;
        if (get_gw_active_stat() == GW_STAT_ACTIVE) fast_connect();
        if (!st.is_fast) connect(network);
    }
    netlink_monitor_enable();
}

void update_fast_connect() {
    if (get_gw_nw_stat() < NET_CLOUD) return rori_wifi_fast_connect_update_start();
    const WIFI_NETWORK_S network = wifi_configured_network();
    std::string record;
    if (const int ret = wf_get_connected_ap_info(record); ret != OPRT_OK) {
        PR_ERR("wf_get_connected_ap_info fails %d", ret);
        return;
    }
    std::string stored;
    const int ret = ws_db_connect_ap_info_read(stored);
    if (ret != OPRT_OK) PR_DEBUG("ws_db_connect_ap_info_read fail:%d", ret);
    if (ret == OPRT_OK && stored == record) return;
    // Inside a change of the record, so that no reset comes between check and write.
    wifi_wsm_change([&](const GW_WSM& wsm) {
        if (network.ssid.empty() || network != WIFI_NETWORK_S{wsm.ssid, wsm.passwd}) return;
        if (const int written = ws_db_connect_ap_info_v2_write(record); written != OPRT_OK)
            PR_ERR("ws_db_connect_ap_info_v2_write fail:%d", written);
    });
}

// --- the monitor

int reconnect_if_due(const STATE_S& st, uint8_t status) {
    if (!wifi_offline_is_due(st.local_s, st.cloud_s, st.is_fast ? FAST_RECONNECT_S : RECONNECT_S))
        return OPRT_INVALID_PARM;
    PR_NOTICE("device is long time(local:%d cloud:%d) offline,stat:%d start local reconnect",
              int(st.local_s), int(st.cloud_s), status);
    (void)rori_wifi_connect_prepare();  // logs its failure
    if (!wifi_configured_network().ssid.empty()) return rori_wifi_reconnect();
    PR_DEBUG("do't config wifi network");
    return OPRT_INVALID_PARM;
}

// False: this second was not one offline.
bool count_second(STATE_S& st, uint8_t status) {
    if (status == WIFI_STATUS_AP_OFFLINE || status == WIFI_STATUS_OFFLINE) {
        ++st.local_s;
        return true;
    }
    const bool no_cloud = status == WIFI_STATUS_AP_JOINED || status == WIFI_STATUS_JOINED;
    if (!no_cloud || !lan_pro_cntl_check_idle()) return false;
    ++st.cloud_s;
    return true;
}

void on_tick() {
    STATE_S& st = state();
    uint8_t status = WIFI_STATUS_IDLE;
    if (get_wf_nw_status(status) != OPRT_OK) {
        PR_ERR("get wf stat err");
        return;
    }
    const auto acts = [&](const WIFI_OFFLINE_HOOK& hook) {
        return hook(st.local_s, st.cloud_s) == OPRT_OK;
    };
    if (!count_second(st, status) || std::ranges::any_of(st.hooks, acts) ||
        reconnect_if_due(st, status) == OPRT_OK)
        st.local_s = st.cloud_s = 0;
}

}  // namespace

int rori_wifi_connect_start() {
    constexpr uint8_t PROVISIONED[] = {NC_BY_EZ, NC_BY_AP, NC_BY_USER, NC_BY_EITHER,
                                       NC_META_BY_BLE};
    const auto gw = get_gw_cntl();
    if (std::ranges::find(PROVISIONED, gw->gw_wsm.nc_tp) == std::end(PROVISIONED)) return OPRT_OK;
    const int ret = rori_wifi_connect_queue();
    if (wifi_is_special_method(rori_wifi_get_nc_cfg().mthd) && gw->gw_wsm.stat != GW_STAT_ACTIVE)
        (void)rori_wifi_link_activate({});
    return ret;
}

int rori_wifi_connect_queue() {
    return wifi_post([] {
        wifi_net_conn();
        (void)rori_wifi_status_update();  // what it can't tell now, the next one tells
    });
}

int rori_wifi_link_activate(std::string_view token) {
    LINK_ACTIVATE_S info;
    info.linkage = NETMGR_LINK_WIFI;
    if (token.empty())
        wifi_wsm_change([](GW_WSM& wsm) { wsm.is_auto_connect = true; });
    else
        info.data = std::make_shared<const std::string>(token);
    LOG_CALL(rori_svc_netmgr_linkage_activate(rori_svc_netmgr_linkage_get(NETMGR_LINK_WIFI), info));
    return OPRT_OK;
}

void netlink_monitor_enable() {
    state().monitor.repeat(TICK_MS);
}

void netlink_monitor_disable() {
    state().monitor.stop();
}

int rori_wifi_connect_reg_offline_hook(WIFI_OFFLINE_HOOK hook) {
    STATE_S& st = state();
    if (st.hooks.size() == HOOKS_MAX) return OPRT_WIFI_HOOKS_FULL;
    st.hooks.push_back(std::move(hook));
    return OPRT_OK;
}

bool wifi_offline_is_due(uint32_t local_s, uint32_t cloud_s, uint32_t period_s) {
    return (local_s != 0 && local_s % period_s == 0) ||
           (cloud_s != 0 && (local_s + cloud_s) % NO_CLOUD_S == 0);
}

int rori_wifi_connect_prepare() {
    set_fast(false);
    WIFI_WORK_MODE_E mode = WIFI_MODE_UNKNOWN;
    int ret = OPRT_OK;
    if (tal_wifi_get_work_mode(mode) == OPRT_OK && mode == WIFI_MODE_STATION_AP) {
        LOG_CALL(tal_wifi_ap_stop());
        ret = wf_wk_mode_set(WIFI_MODE_STATION);
    }
    if (ret == OPRT_OK) ret = tal_wifi_station_disconnect();
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return ret;
}

int rori_wifi_reconnect() {
    PR_DEBUG("reconect func got ssid&passwd , start reconnect");
    const WIFI_NETWORK_S network = wifi_configured_network();
    const int ret = tal_wifi_station_connect(network.ssid, network.passwd);
    if (ret == OPRT_OK)
        rori_wifi_fast_connect_update_start();
    else if (ret == OPRT_WIFI_NO_ROUTER)
        PR_ERR("no found router(%s)", uni_printable(network.ssid).c_str());
    else
        PR_ERR("wf connect err:%d", ret);
    return ret;
}

bool rori_wifi_station_ready() {
    uint8_t status = WIFI_STATUS_IDLE;
    WIFI_WORK_MODE_E mode = WIFI_MODE_UNKNOWN;
    if (get_wf_nw_status(status) != OPRT_OK || tal_wifi_get_work_mode(mode) != OPRT_OK)
        return false;
    PR_DEBUG("status:%d,mode:%d", status, mode);
    if (mode == WIFI_MODE_STATION_AP) return status > WIFI_STATUS_AP_OFFLINE;
    return status >= WIFI_STATUS_JOINED && status != WIFI_STATUS_META;
}

void rori_wifi_fast_connect_update_start() {
    state().update.start(TICK_MS);
}

int ws_db_connect_ap_info_v2_write(const std::string& record) {
    const auto value = ByteWriter().le32(uint32_t(record.size())).text(record).take();
    const int ret = wd_common_write(WIFI_FAST_CONNECT_KEY, text_of(value));
    if (ret != OPRT_OK) PR_ERR("ap_info_v2 write fail:%d", ret);
    if (ret == OPRT_OK) PR_DEBUG("ap_info_v2 write success");
    return ret;
}

int ws_db_connect_ap_info_read(std::string& record) {
    std::string value;
    int ret = wd_common_read(WIFI_FAST_CONNECT_KEY, value);
    ByteReader in(value);
    const std::string_view data = in.text(in.le32());
    if (ret == OPRT_OK && !in.ok()) ret = KVS_DAMAGED;
    if (ret != OPRT_OK) {
        PR_DEBUG("ap_info_v2 read fail:%d", ret);
        return ret;
    }
    PR_DEBUG("ap_info_v2 read success");
    record = data;
    return OPRT_OK;
}
