#include "wifi_provisioning/wifi_link.h"

#include <iterator>
#include <utility>

#include "lan/lan_frame_types.h"
#include "lan/lan_handlers.h"
#include "lan/rori_svc_lan.h"
#include "network_link/events.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "svc_devos/rori_devos_reset.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/control/wifi_reset.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_connect.h"
#include "wifi_provisioning/link/wifi_status.h"
#include "wifi_provisioning/link/wifi_switch.h"
#include "wifi_provisioning/modes/netcfg_module.h"
#include "wifi_provisioning/protect/wf_protect.h"

namespace {

constexpr char SUBSCRIBER[] = "wifi";

// --- the stored state

bool is_valid(const GW_WSM& wsm) {
    const uint8_t mthd = rori_wifi_get_nc_cfg().mthd;
    PR_DEBUG("start wifi link params validate, nc_tp:%d md:%d", wsm.nc_tp, wsm.md);
    const bool provisioned = wsm.nc_tp >= NC_BY_EZ && wsm.nc_tp <= NC_BY_EITHER;
    const bool needs_proof = mthd == 0 || mthd == 1 || mthd == 3;
    if (needs_proof && provisioned && wsm.ssid.empty() && wsm.token.empty()) {
        PR_NOTICE("token invalid");
        return false;
    }
    if (wsm.nc_tp == NC_IDLE && !wifi_method_starts_idle(mthd)) {
        PR_NOTICE("wifi config method not fit");
        return false;
    }
    PR_DEBUG("gw_wsm.nc_tp:%d", wsm.nc_tp);
    PR_DEBUG("gw_wsm.md:%d", wsm.md);
    return true;
}

void to_factory_state(GW_WSM& wsm) {
    wsm.md = 0;
    LOG_CALL(wifi_wsm_set_network(wsm, {}));
    wsm.nc_tp = wifi_factory_nc_tp(wsm.nc_tp);
    PR_NOTICE("reset wifi link params to factory state, nc_tp:%d md:%d mthd:%d start mode:%d",
              wsm.nc_tp, wsm.md, rori_wifi_get_nc_cfg().mthd,
              rori_wifi_get_nc_cfg().wifi_start_mode);
}

// In the store: the device OS has not loaded the record yet.
int validate() {
    GW_WSM wsm;
    int ret = wd_gw_wsm_read(wsm);
    if (ret != OPRT_OK) PR_ERR("wd_gw_wsm_read error:%d", ret);
    // A record that can't be read now may be that of a member of a home.
    if (ret != OPRT_OK && ret != OPRT_NOT_FOUND) return ret;
    if (ret == OPRT_OK && is_valid(wsm)) return OPRT_OK;
    to_factory_state(wsm);
    ret = wd_gw_wsm_write(wsm);
    return ret == OPRT_OK ? OPRT_WIFI_STATE_RESET : ret;
}

// The device OS has found the records of another product.
void on_dev_reset(GW_RESET_TYPE_E type) {
    if (type != GW_RESET_DATA_FACTORY) return;
    PR_NOTICE("wifi param reset factory");
    LOG_CALL(wifi_wsm_store(to_factory_state));
    (void)wifi_post(netcfg_module_deinit);
    LOG_CALL(
        rori_iot_wifi_netcfg_init(rori_wifi_get_nc_cfg().wifi_start_mode, get_gw_cntl()->gw_wsm));
}

// --- what the registry calls

int reset_link(int type) {
    const bool factory = type == GW_RESET_REMOTE_UNACTIVE || type == GW_RESET_REMOTE_FACTORY;
    // The device OS stores it, in one write with the end of the activation.
    wifi_wsm_change([&](GW_WSM& wsm) {
        (void)rori_wifi_reset_apply(rori_wifi_get_nc_cfg().wifi_start_mode, factory, wsm);
    });
    (void)rori_wifi_start_mode_write(rori_wifi_get_nc_cfg().wifi_start_mode);  // logs its failure
    return OPRT_OK;
}

int connect_link(uint32_t operation, void* argument) {
    return operation == 1 ? tal_wifi_connect_op(argument) : OPRT_OK;
}

int get_ip(std::string& out) {
    uint8_t status = WIFI_STATUS_IDLE;
    if (get_wf_nw_status(status) != OPRT_OK || !wifi_status_has_address(status))
        return OPRT_COM_ERROR;
    TKL_WIRED_IP_S ip;
    if (const int ret = tal_wifi_get_ip(WIFI_IF_STATION, ip); ret != OPRT_OK) {
        PR_ERR("get ip fail:%d wf:%d", ret, WIFI_IF_STATION);
        return ret;
    }
    PR_TRACE("GetIP:%s %s %s", ip.ip.c_str(), ip.mask.c_str(), ip.gw.c_str());
    out = ip.ip;
    return OPRT_OK;
}

int get_mac(WIFI_MAC& mac) {
    const int ret = tal_wifi_get_mac(WIFI_IF_STATION, mac);
    if (ret != OPRT_OK) PR_ERR("get mac fail:%d", ret);
    return ret;
}

int get_rssi(int8_t& rssi) {
    rssi = 0;
    const int ret = tal_wifi_get_rssi(rssi);
    if (ret != OPRT_OK) PR_ERR("get rssi err:%d", ret);
    if (ret == OPRT_OK) PR_DEBUG("Get Rssi:%d", rssi);
    return ret;
}

int get_attr(uint32_t attr, NETMGR_ATTR_S& out) {
    if (attr == NETMGR_ATTR_IP) return get_ip(out.ip);
    if (attr == NETMGR_ATTR_MAC) return get_mac(out.mac);
    if (attr == NETMGR_ATTR_RSSI) return get_rssi(out.rssi);
    return attr == NETMGR_ATTR_STATUS ? get_wf_nw_status(out.status) : OPRT_OK;
}

constexpr NETMGR_LINKAGE_S LINK = {
    .type = NETMGR_LINK_WIFI,
    .flags = NETMGR_FLAG_NETWORK | NETMGR_FLAG_ACTIVATE,
    .open_cb = rori_wifi_link_open,
    .reset_cb = reset_link,
    .connect_cb = connect_link,
    .get_attr_cb = get_attr,
};

// --- the port

// What the phone is told: 3 wrong password, 4 no router, 5 no address.
uint8_t error_of(WIFI_STATION_STATUS_E status) {
    constexpr uint8_t BY_STATUS[] = {4, 5, 3, 4, 4, 5};
    return size_t(status) < std::size(BY_STATUS) ? BY_STATUS[status] : 0;
}

void on_station_event(WIFI_EVENT_E event) {
    PR_NOTICE("wifi status changed to %d", event);
    WIFI_STATION_STATUS_E status = WIFI_STATION_IDLE;
    LOG_CALL(tal_wifi_get_station_status(status));
    const uint8_t error = event == WIFI_EVENT_CONNECTED ? 0 : error_of(status);
    if (error != 0) rori_wifi_netcfg_set_err(error);
    if (event == WIFI_EVENT_FAILED) {
        PR_NOTICE("upload wifi connect err:%d", error);
        wifi_netcfg_publish_error(error);
        if (netcfg_module_started()) wifi_netcfg_log_failure(error);
    }
    // It fails only with what its subscribers answer.
    (void)rori_svc_netmgr_linkage_set_status(&LINK, status == WIFI_STATION_GOT_IP);
    (void)rori_wifi_status_update();
}

int update_status() {
    return wifi_post(rori_wifi_status_update);
}

// --- networks from a phone

int on_lan_frame(const std::string& text, std::string& error) {
    PR_DEBUG("Rev Data:%s", WIFI_HIDDEN);
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) PR_ERR("Json err");
    const WIFI_NETWORK_S network = wifi_network_of(root.get(), "passwd");
    if (network.is_usable()) return rori_wifi_netcfg_set_ap(network.ssid, network.passwd);
    error = "data format error";
    return root ? OPRT_WIFI_BAD_MEMBER : OPRT_BAD_JSON;
}

void finish_over_ble(const WIFI_CREDENTIALS_S& credentials) {
    uint8_t status = WIFI_STATUS_IDLE;
    (void)get_wf_nw_status(status);  // unknown: not joined
    if (status == WIFI_STATUS_JOINED && get_gw_cntl()->gw_wsm.nc_tp == NC_META)
        LOG_CALL(tal_wifi_station_disconnect());
    LOG_CALL(rori_wifi_netcfg_ble_finish(credentials, NETCFG_BLE));
}

int on_ble_data(void* data) {
    PR_DEBUG("netcfg data evt");
    const auto* root = static_cast<const cJSON*>(data);
    if (json_number(root, "linkage") != int{NETMGR_LINK_BLE}) return OPRT_OK;
    WIFI_CREDENTIALS_S given = {wifi_network_of(root, "pwd"), json_string(root, "token")};
    if (!given.fits()) return OPRT_WIFI_BAD_MEMBER;

    const std::string env = json_string(root, "env");
    const std::string region = json_string(root, "region");
    if (!env.empty() && !region.empty())
        LOG_CALL(rori_devos_set_token_region(std::exchange(given.token, {}), region, env));
    if (!given.token.empty() && !wifi_netcfg_token_is_usable(given.token)) return OPRT_INVALID_PARM;
    if (!given.network.ssid.empty()) return wifi_post([given] { finish_over_ble(given); });
    return given.token.empty() ? OPRT_OK : rori_devos_user_bind_token(given.token);
}

int on_ble_switch(void* data) {
    const WIFI_NETWORK_S network = wifi_network_of(static_cast<const cJSON*>(data), "pwd");
    if (network.ssid.empty()) return OPRT_OK;
    if (!network.fits()) return OPRT_WIFI_BAD_MEMBER;
    return wifi_post([network] { LOG_CALL(rori_wifi_switch_start(network)); });
}

}  // namespace

int rori_wifi_link_init(uint32_t method_and_start_mode) {
    wifi_set_nc_cfg({uint8_t(method_and_start_mode), uint8_t(method_and_start_mode >> 8)});
    PR_NOTICE("rori wifi link init mthd:%d,wifi start mode:%d", rori_wifi_get_nc_cfg().mthd,
              rori_wifi_get_nc_cfg().wifi_start_mode);
    int ret = rori_svc_netmgr_linkage_register(&LINK);
    if (ret == OPRT_OK) ret = validate();
    if (ret == OPRT_OK) ret = reset_listen(SUBSCRIBER, on_dev_reset);
    if (ret != OPRT_OK) PR_NOTICE("ret:%d", ret);
    return ret;
}

// "devos.recover" and "dev.run" follow at once, so all subscribe in this thread.
int rori_wifi_link_open(uint32_t open_flags) {
    wifi_wsm_change(gw_upd_nc_type);
    const auto gw = get_gw_cntl();
    if (gw->gw_wsm.stat == GW_STAT_META) (void)update_status();
    LOG_CALL(tal_wifi_set_country(gw->gw_bi.country_code));
    // A board without a radio refuses.
    (void)tal_wifi_reg_station_status_cb(
        [](WIFI_EVENT_E event) { (void)wifi_post([event] { on_station_event(event); }); });
    LOG_CALL(wf_protect_init());
    LOG_CALL(EVENT_MQTT_CON.listen(SUBSCRIBER, update_status));
    LOG_CALL(EVENT_MQTT_DISC.listen(SUBSCRIBER, update_status));
    LOG_CALL(
        ty_subscribe_event("wifiStatUpdate", SUBSCRIBER, [](void*) { return update_status(); }));
    LOG_CALL(ty_subscribe_event("netcfg.data", SUBSCRIBER, on_ble_data));
    LOG_CALL(ty_subscribe_event("bt_link", SUBSCRIBER, on_ble_switch));
    LOG_CALL(EVENT_RUN.listen(SUBSCRIBER, lan_pro_cntl_init));
    LOG_CALL(rori_wifi_reset_init(rori_wifi_get_nc_cfg().mthd, gw->gw_wsm.md));
    LOG_CALL(rori_wifi_netcfg_start(open_flags & WIFI_OPEN_FOR_PROVISIONING));
    LOG_CALL(rori_wifi_connect_start());
    LOG_CALL(lan_pro_cntl_register_cb(LAN_TYPE_WIFI, on_lan_frame));
    return OPRT_OK;
}
