#include "wifi_provisioning/link/softap.h"

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "wifi_provisioning/link/tal_wifi.h"

int rori_wifi_softap_name(WIFI_NETWORK_S& name) {
    const auto gw = get_gw_cntl();
    const GW_BI& product = gw->gw_bi;
    const bool has_own = !product.ap_ssid.empty();
    WIFI_NETWORK_S made = {"DurerIdav", {}};
    if (has_own) made = {product.ap_ssid, product.ap_passwd};
    if (!has_own || product.fac_pin.empty()) {
        WIFI_MAC mac{};
        if (const int ret = tal_wifi_get_mac(WIFI_IF_STATION, mac); ret != OPRT_OK) {
            PR_ERR("get mac failed:%d", ret);
            return ret;
        }
        // A long name gives way: the digits tell two gateways apart.
        made.ssid = uni_format("%.27s-%02X%02X", made.ssid.c_str(), mac[4], mac[5]);
    }
    name = std::move(made);
    return OPRT_OK;
}

void rori_wifi_softap_fill_ip(WIFI_AP_CFG_S& cfg) {
    cfg.max_stations = 1;
    cfg.beacon_interval_ms = 100;
    cfg.ip = {.ip = "192.168.176.1", .mask = "255.255.255.0", .gw = "192.168.176.1"};
}

int ap_netcfg_softap_start() {
    WIFI_NETWORK_S name;
    if (rori_wifi_softap_name(name) != OPRT_OK) return GW_NOT_READY;
    WIFI_AP_CFG_S cfg;
    cfg.ssid = name.ssid;
    cfg.passwd = name.passwd;
    cfg.channel = WIFI_SOFTAP_CHANNEL;
    cfg.security = name.passwd.empty() ? WIFI_OPEN : WIFI_WPA2_PSK;
    rori_wifi_softap_fill_ip(cfg);
    const int ret = tal_wifi_ap_start(cfg);
    if (ret != OPRT_OK) PR_ERR("start ap failed:%d", ret);
    if (ret == OPRT_OK) PR_DEBUG("start ap success:%s", name.ssid.c_str());
    return ret;
}

int ap_netcfg_policy_start() {
    if (const int ret = wf_wk_mode_set(WIFI_MODE_SOFTAP); ret != OPRT_OK) {
        PR_ERR("wf_wk_mode_set error:%d", ret);
        return ret;
    }
    (void)ap_netcfg_softap_start();  // logs its failure, which the server's start finds too
    return OPRT_OK;
}
