// The Wi-Fi network status: one number for radio, provisioning, station and cloud,
// and who is told of it.
#pragma once

#include <cstdint>
#include <functional>

#include "network_link/network_link.h"

enum WIFI_STATUS_E : uint8_t {
    WIFI_STATUS_IDLE = 0,
    WIFI_STATUS_OFFERS_EZ = 1,
    WIFI_STATUS_OFFERS_AP = 2,
    WIFI_STATUS_AP_OFFLINE = 3,  // "AP": a station beside the gateway's own access point
    WIFI_STATUS_AP_JOINED = 4,
    WIFI_STATUS_OFFLINE = 5,
    WIFI_STATUS_JOINED = 6,
    WIFI_STATUS_CLOUD = 7,
    WIFI_STATUS_AP_CLOUD = 8,
    WIFI_STATUS_OFFERS_BOTH = 13,
    WIFI_STATUS_META = 14,
    WIFI_STATUS_NO_ADDRESS = 15,
};
constexpr bool wifi_status_has_address(uint8_t status) {
    return status == WIFI_STATUS_AP_JOINED || status == WIFI_STATUS_JOINED ||
           status == WIFI_STATUS_CLOUD || status == WIFI_STATUS_AP_CLOUD;
}

// From any thread. -2 until the device OS has loaded its record, GW_NOT_READY until
// the radio has a mode.
int get_wf_nw_status(uint8_t& status);
inline int get_wf_nw_stat(uint8_t& status) {
    return get_wf_nw_status(status);
}

// From any thread; the callbacks run on "wifi", and hear each change.
int rori_wifi_status_reg_cb(NET_STAT_CB tell, std::function<void(int error)> provisioning_error);

int rori_wifi_status_update();  // tells what has changed

// Why the last attempt to connect failed; the next update tells it.
void rori_wifi_netcfg_set_err(uint8_t code);
