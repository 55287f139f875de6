// A home for `wifi_gateway`: no cable, but routers and a phone in range.
#pragma once

#include <string>
#include <string_view>

#include "tools/home/home.h"
#include "tools/phone/phone_air.h"

inline const AIR_ROUTER_S HOME_ROUTER = {"home", "secret12", 11, {2, 0, 0, 0, 0, 1}, -50};
inline const AIR_ROUTER_S SPARE_ROUTER = {"spare", "other-secret", 3, {2, 0, 0, 0, 0, 2}, -70};
constexpr char GATEWAY_AP_SSID[] = "DurerIdav-ABCD";

// In a HOME_BRIDGED. `eth0` goes down, `wlan0` is on the bridge, and the other end of
// `ap0` is with the phones; neither has an address. Both routers are on, Zigbee is off.
bool lay_air(Home& home);

// A request of the app about the gateway's networks, and the "data" of the next reply of
// that kind. `members` is JSON text without braces, here and below.
JSON_PTR wifi_request(StandInCloud& cloud, const std::string& type,
                      const std::string& members = "");
// The same with a text that is sealed under a new secret.
JSON_PTR wifi_sealed_request(StandInCloud& cloud, const std::string& type, std::string_view text);
