// The weather for devices that show it.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

void rori_zigbee_weather_request(std::string_view dev_id, uint8_t type,
                                 std::span<const uint8_t> payload);
