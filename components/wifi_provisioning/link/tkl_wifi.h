// The Wi-Fi radio. A program links the implementation of its own board, and the
// core reaches it only through tal_wifi.h.
//
// Reads come from any thread, also while another one scans, and must not wait.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "runtime/tkl_wired.h"

using WIFI_MAC = std::array<uint8_t, 6>;

enum WIFI_WORK_MODE_E {
    WIFI_MODE_IDLE = 0,
    WIFI_MODE_SNIFFER = 1,
    WIFI_MODE_STATION = 2,
    WIFI_MODE_SOFTAP = 3,
    WIFI_MODE_STATION_AP = 4,
    WIFI_MODE_UNKNOWN = 5,
};

enum WIFI_INTERFACE_E { WIFI_IF_STATION = 0, WIFI_IF_AP = 1 };

enum WIFI_STATION_STATUS_E {
    WIFI_STATION_IDLE = 0,
    WIFI_STATION_CONNECTING = 1,
    WIFI_STATION_WRONG_PASSWORD = 2,
    WIFI_STATION_NO_ROUTER = 3,
    WIFI_STATION_FAILED = 4,
    WIFI_STATION_JOINED = 5,  // and has no address yet
    WIFI_STATION_GOT_IP = 6,
};

enum WIFI_EVENT_E { WIFI_EVENT_CONNECTED = 0, WIFI_EVENT_FAILED = 1, WIFI_EVENT_DISCONNECTED = 2 };

constexpr int OPRT_WIFI_NO_ROUTER = -26885;

constexpr uint8_t WIFI_CHANNEL_MAX = 14;
constexpr bool wifi_is_channel(int channel) {
    return channel >= 1 && channel <= WIFI_CHANNEL_MAX;
}

// An access point that a scan has found.
struct WIFI_AP_S {
    uint8_t channel = 0;
    int8_t rssi = 0;
    WIFI_MAC bssid{};
    std::string ssid;
};

enum WIFI_SECURITY_E : uint32_t { WIFI_OPEN = 0, WIFI_WPA2_PSK = 3 };

// The gateway's own access point.
struct WIFI_AP_CFG_S {
    std::string ssid;
    std::string passwd;
    uint8_t channel = 0;
    WIFI_SECURITY_E security = WIFI_OPEN;
    uint8_t ssid_hidden = 0;
    uint8_t max_stations = 0;
    uint16_t beacon_interval_ms = 0;
    TKL_WIRED_IP_S ip;
};

// Both run on a thread of the port. The frame is an 802.11 one.
using WIFI_SNIFFER_CB = std::function<void(std::span<const uint8_t> frame, int8_t rssi)>;
using WIFI_EVENT_CB = std::function<void(WIFI_EVENT_E event)>;

int tkl_wifi_scan_all(std::vector<WIFI_AP_S>& found);
int tkl_wifi_ap_start(const WIFI_AP_CFG_S& cfg);
int tkl_wifi_ap_stop();
int tkl_wifi_set_channel(uint8_t channel);
int tkl_wifi_get_channel(uint8_t& channel);
int tkl_wifi_sniff(bool on, WIFI_SNIFFER_CB tell);
int tkl_wifi_send_mgnt(std::span<const uint8_t> frame);
int tkl_wifi_connect_op(void* argument);
int tkl_wifi_get_ip(WIFI_INTERFACE_E interface, TKL_WIRED_IP_S& ip);
int tkl_wifi_get_mac(WIFI_INTERFACE_E interface, WIFI_MAC& mac);
int tkl_wifi_set_work_mode(WIFI_WORK_MODE_E mode);
int tkl_wifi_get_work_mode(WIFI_WORK_MODE_E& mode);
int tkl_wifi_set_country(int index);  // in the list CN, US, JP, EU

// A connect returns when the attempt has begun, or with OPRT_WIFI_NO_ROUTER; an
// event tells its end.
int tkl_wifi_watch_station(WIFI_EVENT_CB tell);
int tkl_wifi_connect(const std::string& ssid, const std::string& passwd);
int tkl_wifi_disconnect();
int tkl_wifi_get_station_status(WIFI_STATION_STATUS_E& status);
int tkl_wifi_get_rssi(int8_t& rssi);
// What the port needs to join the present network again without a search. A secret.
int tkl_wifi_get_connected_ap_info(std::string& record);
int tkl_wifi_fast_connect(const std::string& record);
