// The access point's beacon, sent by hand: while the radio hops for the sniffer, the
// port's own ones go out on the wrong channels.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "wifi_provisioning/link/tkl_wifi.h"

// `extra` becomes one more vendor element. -1: something is too long, or the port has failed.
int tal_wifi_mgnt_send_beacon(std::string_view ssid, uint8_t channel, const WIFI_MAC& bssid,
                              std::span<const uint8_t> extra = {});
