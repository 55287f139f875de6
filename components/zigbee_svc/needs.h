// What the Zigbee service calls in the folders above it.
#pragma once

#include <functional>
#include <string>
#include <string_view>

// How the replacement of a gateway reads and changes the radio's EUI-64. Both may sleep.
void fault_replace_reg_zigbee_cb(std::function<std::string()> get_mac,
                                 std::function<void(std::string_view mac)> set_mac);
