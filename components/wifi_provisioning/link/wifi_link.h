// The Wi-Fi station as a link of the registry: its start, its open, and what the
// port and the phones tell it.
//
// A phone can also bring a network outside the provisioning modes: on the LAN
// (frame type 15), or over Bluetooth by the events "netcfg.data" and "bt_link",
// whose data is a JSON object (a cJSON*).
//
// rori_wifi_link_init and rori_wifi_get_nc_cfg (svc_gw_base/needs.h) are defined here.
#pragma once

#include <cstdint>
#include <string_view>

#include "svc_gw_base/needs.h"

int rori_wifi_link_open(uint32_t open_flags);  // once, from the device OS's thread

// From any thread. Starts the activation; without a token, the return to the home
// that the gateway had before its last reset. Always 0.
int rori_wifi_link_activate(std::string_view token);
