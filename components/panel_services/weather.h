// The weather at the home, as the cloud tells it.
//
// It is fetched after each connect, and again when the cloud says that it expires. A failure
// keeps the old values, and is repeated five times after a minute, then every two hours.
// Call from any thread; nothing waits for the network.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

struct RORI_WEATHER_DATA_S {
    std::string code;  // "w.temp", "c.city", ...
    std::variant<int32_t, std::string> value;
    bool operator==(const RORI_WEATHER_DATA_S&) const = default;
};

int rori_weather_init();  // 0 when done before

// Both: -1 when the last answer had no such value.
int rori_weather_all_data_get(std::vector<RORI_WEATHER_DATA_S>& values);
int rori_weather_single_data_get(std::string_view code, RORI_WEATHER_DATA_S& data);

int rori_weather_all_data_sync(uint64_t delay_ms);  // in place of the fetch that was planned
