#include "tools/cloud/cloud_time.h"

#include <array>
#include <chrono>
#include <ctime>

#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"

namespace {

constexpr int DAY_S = 86400;
constexpr int HOUR_S = 3600;

template <class Clock>
int64_t ms_of() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(Clock::now().time_since_epoch()).count();
}

int64_t gain_ms() {
    return plat_now_ms() - ms_of<std::chrono::steady_clock>();
}

tm local_time(time_t posix_s) {
    tm local = {};
    localtime_r(&posix_s, &local);
    return local;
}

// The offset without summer time, as "+01:00".
std::string standard_zone(time_t now) {
    const tm local = local_time(now);
    const long minutes = (local.tm_gmtoff - (local.tm_isdst > 0 ? HOUR_S : 0)) / 60;
    std::array<char, 32> text;
    snprintf(text.data(), text.size(), "%c%02ld:%02ld", minutes < 0 ? '-' : '+',
             std::abs(minutes) / 60, std::abs(minutes) % 60);
    return text.data();
}

bool is_summer(time_t posix_s) {
    return local_time(posix_s).tm_isdst > 0;
}

// The first hour after `from` at which summer time is (not) in force.
time_t next_change(time_t from, bool summer, time_t until) {
    while (from < until && is_summer(from) != summer) from += DAY_S;
    from -= DAY_S;
    while (from < until && is_summer(from) != summer) from += HOUR_S;
    return from;
}

// The summers from half a year ago to three years ahead, [[start,end],...].
JSON_PTR summer_times(time_t now) {
    JSON_PTR list(cJSON_CreateArray());
    const time_t until = now + 3 * 365 * DAY_S;
    time_t at = (now - 182 * DAY_S) / HOUR_S * HOUR_S;
    while (at < until) {
        const time_t start = next_change(at, true, until);
        if (start >= until) break;
        const time_t end = next_change(start + DAY_S, false, until);
        const std::array<double, 2> pair = {static_cast<double>(start), static_cast<double>(end)};
        cJSON_AddItemToArray(list.get(), cJSON_CreateDoubleArray(pair.data(), 2));
        at = end + DAY_S;
    }
    return list;
}

}  // namespace

int64_t cloud_posix_s() {
    static const int64_t first_gain_ms = gain_ms();
    return (ms_of<std::chrono::system_clock>() + gain_ms() - first_gain_ms) / 1000;
}

void cloud_add_time_zone(cJSON* object, int64_t now_s) {
    cJSON_AddStringToObject(object, "stdTimeZone", standard_zone(now_s).c_str());
    cJSON_AddItemToObject(object, "dstIntervals", summer_times(now_s).release());
}
