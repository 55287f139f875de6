#include "rori_iot_sdk/sdk_handlers.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "network_link/events.h"
#include "network_link/wired_link.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "svc_rori_cloud/mqc_app.h"
#include "wifi_provisioning/link/wifi_state.h"
#include "wifi_provisioning/link/wifi_status.h"

namespace {

constexpr char SUBSCRIBER[] = "sdk_adpt_com";

struct APP_S {
    GW_APP_CBS_S gw;
    APP_NETSTAT_CB internet;
    APP_NETSTAT_CB wired;
    APP_NETSTAT_CB wifi;
};

struct STATE_S {
    std::mutex mtx;  // guards the pointer
    std::shared_ptr<const APP_S> app = std::make_shared<const APP_S>();
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::shared_ptr<const APP_S> app() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.app;
}

void change_app(const std::function<void(APP_S&)>& change) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    APP_S changed = *st.app;
    change(changed);
    st.app = std::make_shared<const APP_S>(std::move(changed));
}

// --- the core's callbacks

void on_active_stat(uint8_t status) {
    PR_INFO("device active stat update, status: %d", status);
    LOG_CALL(gw_event_publish(GW_EVT_CTL_DEVADD, 0));  // nothing joins while the home changes
    LOG_CALL(gw_event_publish(GW_EVT_ACTIVE_STAT, status));
    if (const auto tell = app()->gw.gw_active_stat_cb) tell(status);
}

// Types 1 to 8 are the radios, whose services take them from the event.
int on_upgrade(const FW_UG_S& info) {
    constexpr uint8_t RADIO_LAST = 8;
    PR_INFO("device upgrade, tp: %d", info.tp);
    LOG_CALL(gw_event_publish(GW_EVT_CTL_UPGRADE, info));
    if (info.tp != 0 && info.tp <= RADIO_LAST) return OPRT_OK;
    const auto callbacks = app();
    return callbacks->gw.gw_upgrade_cb ? callbacks->gw.gw_upgrade_cb(info) : OPRT_NOT_SUPPORTED;
}

void on_reset(int reset_type) {
    PR_INFO("device reset, type: %d", reset_type);
    LOG_CALL(gw_event_publish(GW_EVT_CTL_DEVADD, 0));
    LOG_CALL(gw_event_publish(GW_EVT_RESET_STAT, uint32_t(reset_type)));
    const RESET_KIND_S& kind = reset_kind(reset_type);
    if (kind.to_factory && !kind.goes_on) devos_forget_keys();
    if (const auto tell = app()->gw.gw_reset_cb) tell(reset_type);
}

void on_short_url(std::string_view json) {
    if (json.empty()) return;  // withdrawn: the application is told only of new ones
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    if (!root) {
        PR_ERR("invalid json");
        return;
    }
    const cJSON* url = cJSON_GetObjectItem(root.get(), "shortUrl");
    const auto callbacks = app();
    if (cJSON_IsString(url) && callbacks->gw.gw_active_shorturl_cb)
        callbacks->gw.gw_active_shorturl_cb(url->valuestring);
}

// --- events

int reboot() {
    if (const auto restart = app()->gw.gw_reboot_cb) restart();
    return OPRT_OK;
}

int on_reboot() {
    PR_DEBUG("reboot now");
    return reboot();
}

int on_schema_update(void*) {
    PR_DEBUG("schema update complete, should reboot now");
    return reboot();
}

int on_dev_add(const uint32_t& seconds) {
    const auto permit = protocol_mgr_subdev_cbs().dev_add_permit;
    (void)permit(0, seconds != 0, seconds);  // the alarm may refuse it
    return OPRT_OK;
}

int on_ctl_reset(const uint32_t& type) {
    PR_INFO("gw reset ctl type:%u", unsigned(type));
    if (type == GW_RESET_CTL_UNACTIVE) return rori_iot_gw_unactive();
    if (type == GW_RESET_CTL_UNREGISTER) return rori_iot_gw_unregister();
    PR_WARN("not support type");
    return OPRT_OK;
}

// --- network status

int on_cloud(uint32_t connected) {
    LOG_CALL(gw_event_publish(GW_EVT_NET_STAT, connected));
    if (const auto tell = app()->internet) tell(static_cast<int>(connected));
    return OPRT_OK;
}

int on_wired(uint8_t status) {
    PR_DEBUG("base nw stat: %d", status);
    const auto callbacks = app();
    if (status <= 1 && callbacks->wired) callbacks->wired(status);
    return gw_event_publish(GW_EVT_WIRED_STAT, status);
}

int wifi_status_for_app(uint8_t status) {
    constexpr struct {
        uint8_t link;
        int app;
    } OTHERS[] = {{13, 7}, {14, 5}, {15, 15}};
    if (status <= 5) return status;
    const auto* known = std::ranges::find(OTHERS, status, &std::decay_t<decltype(*OTHERS)>::link);
    return known == std::end(OTHERS) ? 6 : known->app;
}

int on_wifi(uint8_t status) {
    PR_DEBUG("wifi nw stat: %d", status);
    if (const auto tell = app()->wifi) tell(wifi_status_for_app(status));
    return gw_event_publish(GW_EVT_WIFI_STAT, status);
}

// --- what the cloud asks

enum CONN_TYPE_E { CONN_WIRED = 0, CONN_WIFI = 1, CONN_CELLULAR = 2 };
constexpr uint32_t LINK_CELLULAR = 4;
constexpr int RSSI_NONE = 99;
constexpr int OPRT_NO_SSID = -924;

int rssi_or(int fallback) {
    int8_t rssi = RSSI_NONE;
    return rori_devos_get_rssi(rssi) == OPRT_OK && rssi != RSSI_NONE ? rssi : fallback;
}

int on_net_stat_query(const cJSON*) {
    const NETMGR_LINKAGE_S* link = rori_svc_netmgr_linkage_get(NETMGR_LINK_ACTIVE);
    if (!link) {
        PR_ERR("get_wired_wifi_current_net err");
        return OPRT_COM_ERROR;
    }
    const JSON_PTR answer(cJSON_CreateObject());
    cJSON_AddStringToObject(answer.get(), "reqType", "gwNetStat");
    if (link->type == LINK_CELLULAR) {
        cJSON_AddNumberToObject(answer.get(), "connType", CONN_CELLULAR);
        cJSON_AddNumberToObject(answer.get(), "rssi", rssi_or(-120));
    } else if (link->type == NETMGR_LINK_WIFI) {
        const std::string ssid = get_gw_ssid();
        if (ssid.empty()) return OPRT_NO_SSID;
        cJSON_AddNumberToObject(answer.get(), "connType", CONN_WIFI);
        cJSON_AddStringToObject(answer.get(), "wifiSsid", ssid.c_str());
        cJSON_AddNumberToObject(answer.get(), "rssi", rssi_or(-90));
    } else {
        cJSON_AddNumberToObject(answer.get(), "connType", CONN_WIRED);
    }
    const std::string text = json_text(answer);
    PR_DEBUG("rpt gw net stat:%s", text.c_str());
    return mqc_app_ext_proto_report(text, 1);
}

// The service of that radio answers.
int on_lqi_query(const cJSON* request) {
    if (!request) {
        PR_ERR("err json");
        return OPRT_BAD_JSON;
    }
    constexpr const char* KINDS[] = {"z3_lqi", "bt_lqi", "thread_lqi", "plc_lqi", "subg_lqi"};
    const auto* kind = std::ranges::find_if(
        KINDS, [&](const char* name) { return cJSON_HasObjectItem(request, name); });
    if (kind == std::end(KINDS)) {
        PR_ERR("lqi err json");
        return OPRT_BAD_JSON;
    }
    const GW_LQI_QUERY_S query = {.kind = static_cast<uint32_t>(kind - KINDS), .request = request};
    return gw_event_publish(GW_EVT_LQI_QUERY, query);
}

// --- leaving the home

int leave(int (*how)(const GW_RESET_REQ_S&), const char* name) {
    if (!get_gw_cntl()->is_init) return OPRT_COM_ERROR;
    const uint8_t method = rori_wifi_get_nc_cfg().mthd;
    const bool keep_network = method == 2 || method == 5;
    const int ret = how({.remote = 0, .lazy = keep_network});
    PR_NOTICE("gw %s ret:%d", name, ret);
    return ret;
}

}  // namespace

int rori_iot_reg_gw_app_cb(const GW_APP_CBS_S& cbs) {
    change_app([&](APP_S& changed) { changed.gw = cbs; });
    return cbs.gw_fetch_log_path_cb ? cloud_operation_reg_app_log_path_cb(cbs.gw_fetch_log_path_cb)
                                    : OPRT_OK;
}

int rori_iot_sdk_reg_netstat_cb(APP_NETSTAT_CB internet, APP_NETSTAT_CB wired,
                                APP_NETSTAT_CB wifi) {
    if (const int ret = rori_iot_reg_wired_netstat_cb(on_wired, 1); ret != OPRT_OK) return ret;
    if (const int ret = rori_iot_wifi_nw_monitor_reg(on_wifi, 1); ret != OPRT_OK) return ret;
    LOG_CALL(EVENT_MQTT_CON.listen(SUBSCRIBER, [] { return on_cloud(1); }));
    LOG_CALL(EVENT_MQTT_DISC.listen(SUBSCRIBER, [] { return on_cloud(0); }));
    change_app([&](APP_S& changed) {
        changed.internet = std::move(internet);
        changed.wired = std::move(wired);
        changed.wifi = std::move(wifi);
    });
    return OPRT_OK;
}

int rori_iot_gw_unactive() {
    return leave(gw_unactive, "unactive");
}

int rori_iot_gw_unregister() {
    return leave(gw_unregister, "unregister");
}

int rori_iot_wifi_nw_monitor_reg(NET_STAT_CB tell, uint32_t interval_s) {
    if (!tell) return OPRT_INVALID_PARM;
    PR_DEBUG("register wifi network monitor. interval:%u", unsigned(interval_s));
    (void)rori_wifi_status_reg_cb(std::move(tell), {});  // a gateway without Wi-Fi refuses
    return OPRT_OK;
}

void sdk_handlers_fill_iot_cbs(GW_IOT_CBS_S& cbs) {
    cbs.active_stat_cb = on_active_stat;
    cbs.upgrade_cb = on_upgrade;
    cbs.reset_cb = on_reset;
    cbs.short_url_cb = on_short_url;
}

void sdk_handlers_subscribe() {
    LOG_CALL(ty_subscribe_event("schema.update", SUBSCRIBER, on_schema_update));
    LOG_CALL(EVENT_REBOOT.listen(SUBSCRIBER, on_reboot));
    LOG_CALL(gw_event_subscribe(GW_EVT_CTL_REBOOT, SUBSCRIBER, on_reboot));
    LOG_CALL(gw_event_subscribe(GW_EVT_CTL_DEVADD, SUBSCRIBER, on_dev_add));
    LOG_CALL(gw_event_subscribe(GW_EVT_CTL_RESET, SUBSCRIBER, on_ctl_reset));
}

void sdk_handlers_reg_requests() {
    LOG_CALL(mqc_app_reg_ext_proto("gwNetStat", on_net_stat_query));
}

void sdk_handlers_reg_lqi_query() {
    LOG_CALL(mqc_app_reg_ext_proto("qryLQI", on_lqi_query));
}
