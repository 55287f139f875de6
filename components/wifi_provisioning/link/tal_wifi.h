// The core's only way to the Wi-Fi radio: the board's port (tkl_wifi.h), with events.
//
// "wifi.con.start" comes before each attempt to connect, in the caller's thread;
// "wifi.con.ok" or "wifi.con.fail" in the port's. Call from any thread: scans,
// sniffer settings and changes of the mode take turns, all else waits for nobody.
// Results are the port's.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "svc_gw_base/needs.h"  // get_cur_channel
#include "wifi_provisioning/link/tkl_wifi.h"

int tal_wifi_scan_all(std::vector<WIFI_AP_S>& found);  // takes seconds
int tal_wifi_set_sniffer(bool on, WIFI_SNIFFER_CB tell = {});
int wf_wk_mode_set(WIFI_WORK_MODE_E mode);
int tal_wifi_get_work_mode(WIFI_WORK_MODE_E& mode);  // unknown until one was set
int tal_wifi_set_country(std::string_view code);     // "CN" for one that the port doesn't know

int tal_wifi_reg_station_status_cb(WIFI_EVENT_CB tell);                            // -2 for none
int tal_wifi_station_connect(const std::string& ssid, const std::string& passwd);  // -2: no SSID
int tal_wifi_fast_connect(const std::string& record);
int tal_wifi_connect_op(void* argument);  // -2 for none

inline int tal_wifi_station_disconnect() {
    return tkl_wifi_disconnect();
}
inline int tal_wifi_get_station_status(WIFI_STATION_STATUS_E& status) {
    return tkl_wifi_get_station_status(status);
}
inline int tal_wifi_get_rssi(int8_t& rssi) {
    return tkl_wifi_get_rssi(rssi);
}
inline int wf_get_connected_ap_info(std::string& record) {
    return tkl_wifi_get_connected_ap_info(record);
}
inline int tal_wifi_get_ip(WIFI_INTERFACE_E interface, TKL_WIRED_IP_S& ip) {
    return tkl_wifi_get_ip(interface, ip);
}
inline int tal_wifi_get_mac(WIFI_INTERFACE_E interface, WIFI_MAC& mac) {
    return tkl_wifi_get_mac(interface, mac);
}
inline int tal_wifi_ap_start(const WIFI_AP_CFG_S& cfg) {
    return tkl_wifi_ap_start(cfg);
}
inline int tal_wifi_ap_stop() {
    return tkl_wifi_ap_stop();
}
inline int tal_wifi_set_channel(uint8_t channel) {
    return tkl_wifi_set_channel(channel);
}
inline int tal_wifi_send_mgnt(std::span<const uint8_t> frame) {
    return tkl_wifi_send_mgnt(frame);
}
