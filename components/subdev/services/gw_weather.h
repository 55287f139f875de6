// Weather for devices that show it. This gateway fetches none: every request
// gives -1, and no handler is ever called.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

constexpr uint8_t WEATHER_TYPE_ZIGBEE = 0;  // who asks
constexpr uint8_t WEATHER_TYPE_MAX = 2;

struct ZIGBEE_WEATHER_REQ_S {
    std::string dev_id;
    uint8_t type = WEATHER_TYPE_ZIGBEE;
    std::vector<std::string> keys;  // such as "w.temp"
    bool current = false;           // of today
    uint8_t forecast_days = 0;
    bool city_only = false;
    uint8_t api_id = 0;
};

struct WEATHER_VALUE_S {
    bool is_text = false;
    int32_t number = 0;
    std::string text = {};
};

struct WEATHER_RESULT_ITEM_S {
    std::string key = {};
    bool current = false;  // `value` counts
    uint8_t forecast_days = 0;
    WEATHER_VALUE_S value = {};
    std::array<WEATHER_VALUE_S, 7> forecast = {};
};

struct ZIGBEE_WEATHER_RESULT_S {
    std::string dev_id;
    uint8_t type = WEATHER_TYPE_ZIGBEE;
    std::vector<WEATHER_RESULT_ITEM_S> items;
    bool city_only = false;
    uint8_t api_id = 0;
};

using WEATHER_RESULT_CB = std::function<void(int result, const ZIGBEE_WEATHER_RESULT_S& weather)>;
int gw_weather_init(uint8_t type, const WEATHER_RESULT_CB& take);
int rori_svc_realtime_weather_request(const ZIGBEE_WEATHER_REQ_S& request);
