// This board has no Wi-Fi radio. Orders succeed without effect, and reads give zero.
#include "wifi_provisioning/link/tkl_wifi.h"

#include "runtime/types.h"

int tkl_wifi_scan_all(std::vector<WIFI_AP_S>& found) {
    found.clear();
    return OPRT_OK;
}

int tkl_wifi_ap_start(const WIFI_AP_CFG_S&) {
    return OPRT_OK;
}

int tkl_wifi_ap_stop() {
    return OPRT_OK;
}

int tkl_wifi_set_channel(uint8_t) {
    return OPRT_OK;
}

int tkl_wifi_get_channel(uint8_t&) {
    return OPRT_NOT_SUPPORTED;
}

int tkl_wifi_sniff(bool, WIFI_SNIFFER_CB) {
    return OPRT_OK;
}

int tkl_wifi_send_mgnt(std::span<const uint8_t>) {
    return OPRT_OK;
}

int tkl_wifi_connect_op(void*) {
    return OPRT_COM_ERROR;
}

int tkl_wifi_get_ip(WIFI_INTERFACE_E, TKL_WIRED_IP_S&) {
    return OPRT_COM_ERROR;
}

int tkl_wifi_get_mac(WIFI_INTERFACE_E, WIFI_MAC& mac) {
    mac = {};
    return OPRT_OK;
}

int tkl_wifi_set_work_mode(WIFI_WORK_MODE_E) {
    return OPRT_OK;
}

int tkl_wifi_get_work_mode(WIFI_WORK_MODE_E& mode) {
    mode = WIFI_MODE_IDLE;
    return OPRT_OK;
}

int tkl_wifi_set_country(int) {
    return OPRT_OK;
}

int tkl_wifi_watch_station(WIFI_EVENT_CB) {
    return OPRT_NOT_SUPPORTED;
}

int tkl_wifi_connect(const std::string&, const std::string&) {
    return OPRT_OK;
}

int tkl_wifi_disconnect() {
    return OPRT_OK;
}

int tkl_wifi_get_station_status(WIFI_STATION_STATUS_E& status) {
    status = WIFI_STATION_IDLE;
    return OPRT_OK;
}

int tkl_wifi_get_rssi(int8_t& rssi) {
    rssi = 0;
    return OPRT_OK;
}

int tkl_wifi_get_connected_ap_info(std::string&) {
    return OPRT_COM_ERROR;
}

int tkl_wifi_fast_connect(const std::string&) {
    return OPRT_COM_ERROR;
}
