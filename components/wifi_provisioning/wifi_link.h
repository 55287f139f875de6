// The Wi-Fi station as a link of the registry: its start, its open, and what the
// port and the phones tell it.
//
// A phone can also bring a network outside the provisioning modes: on the LAN
// (frame type 15), or over Bluetooth by the events "netcfg.data" and "bt_link",
// whose data is a JSON object (a cJSON*).
#pragma once

#include <cstdint>

// Registers the link.
constexpr int OPRT_WIFI_STATE_RESET = -2819;
int rori_wifi_link_init(uint32_t method_and_start_mode);  // bits 0 to 7 and 8 to 15

int rori_wifi_link_open(uint32_t open_flags);  // once, from the device OS's thread
