// The panel's Wi-Fi, "wlan0", by the tools ifconfig, iwconfig and iwlist.
//
// The core doesn't use it: the system joins the network, and the core reaches it
// as its wired one. So access point, MAC and country are only printed, like all
// that happens here. Results are 0 or -1. The calls wait for the tools.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "runtime/tkl_wired.h"

constexpr char TKL_WIFI_INTERFACE[] = "wlan0";
std::string tkl_wifi_get_iface_name();  // the one that the wired port was given, else that

int tkl_wifi_exec_cmd(const std::string& line);  // the shell's wait status

// --- the station

constexpr int TKL_WIFI_STATION_GOT_IP = 6;
int tkl_wifi_station_get_status(int& status);  // always that
// Starts "status_cs", which tells the state at once and after each change: 0
// connected, 1 failed, 2 neither. It runs until the process ends.
int tkl_wifi_init(std::function<void(int state, int argument)> tell);
int tkl_wifi_station_disconnect();
int tkl_wifi_station_get_conn_ap_rssi(int8_t& rssi);  // the link's quality, 0 to 99

// --- the interface

enum TKL_WIFI_MODE_E { TKL_WIFI_MONITOR = 1, TKL_WIFI_STATION = 2, TKL_WIFI_SOFTAP = 3 };
int tkl_wifi_set_work_mode(int mode);  // another number only brings it up
int tkl_wifi_get_work_mode(int& mode);
int tkl_wifi_set_cur_channel(uint8_t channel);
int tkl_wifi_get_cur_channel(uint8_t& channel);  // the last one set, when the tool names none

enum TKL_WIFI_IF_E { TKL_WIFI_IF_STATION = 0, TKL_WIFI_IF_AP = 1 };
int tkl_wifi_get_ip(int kind, TKL_WIRED_IP_S& ip);
int tkl_wifi_get_mac(TKL_WIRED_MAC& mac);
int tkl_wifi_set_mac(const TKL_WIRED_MAC& mac);
int tkl_wifi_set_country_code(int code);
int tkl_wifi_start_ap(const std::string& ssid);
int tkl_wifi_stop_ap();

// --- the sniffer

// Gets each frame without its radiotap header, on the sniffer's own thread; `kind` is 2.
using TKL_WIFI_SNIFFER_CB = std::function<void(std::span<const uint8_t> frame, int kind)>;
// Switching off waits for the callback that runs, so never from there.
int tkl_wifi_set_sniffer(bool on, TKL_WIFI_SNIFFER_CB tell = {});
