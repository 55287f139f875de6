// Weather for devices that show it: their requests (0x60), and the replies (0x61).
//
//   request   0x11, api, items: a key's id | 0x12 days | 0x13 today? | "c.area" | "c.city"
//   reply     0x11, api, 0x12 days, 0x13 today?, then of each key: id, today, each day
//             or for a place: 0x11, api, "c.area" name, "c.city" name
//
// It keeps nothing: a request goes to subdev/services/gw_weather.h, which refuses it.
// Call from any thread; the result's callback sends.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

struct ZIGBEE_WEATHER_REQ_S;
struct ZIGBEE_WEATHER_RESULT_S;

void zigbee_weather_result_notify_cb(int result, const ZIGBEE_WEATHER_RESULT_S& weather);

// -1: malformed, or cut; -3: no such api.
int get_zigbee_weather_pub_param(std::string_view dev_id, std::span<const uint8_t> payload,
                                 ZIGBEE_WEATHER_REQ_S& out);
