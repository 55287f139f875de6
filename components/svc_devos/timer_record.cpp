#include "svc_devos/timer_record.h"

#include <algorithm>
#include <limits>

#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"

namespace {

template <class T>
bool read(const cJSON* json, const char* name, T& out) {
    uint32_t number = 0;
    if (!json_uint(json, name, std::numeric_limits<T>::max(), number)) return false;
    out = static_cast<T>(number);
    return true;
}

bool read(const cJSON* json, const char* name, std::string& out) {
    const cJSON* item = cJSON_GetObjectItem(json, name);
    if (!cJSON_IsString(item)) return false;
    out = item->valuestring;
    return true;
}

bool from_store(const cJSON* json, TIMER_S& out) {
    uint8_t loop = 0;
    (void)read(json, "last_time", out.last_time);  // without it: never
    const bool whole = read(json, "hour", out.hour) && read(json, "min", out.min) &&
                       read(json, "loop", loop) && read(json, "y", out.year) &&
                       read(json, "m", out.month) && read(json, "d", out.day) &&
                       read(json, "dps", out.dps) && read(json, "id", out.id);
    out.loop = loop != 0;
    return whole;
}

cJSON* to_store(const TIMER_S& timer) {
    cJSON* json = cJSON_CreateObject();
    cJSON_AddNumberToObject(json, "last_time", timer.last_time);
    cJSON_AddNumberToObject(json, "hour", timer.hour);
    cJSON_AddNumberToObject(json, "min", timer.min);
    cJSON_AddNumberToObject(json, "loop", timer.loop);
    cJSON_AddNumberToObject(json, "y", timer.year);
    cJSON_AddNumberToObject(json, "m", timer.month);
    cJSON_AddNumberToObject(json, "d", timer.day);
    cJSON_AddStringToObject(json, "dps", timer.dps.c_str());
    cJSON_AddStringToObject(json, "id", timer.id.c_str());
    return json;
}

// `form` has a 0 for each digit; anything else stands for itself.
bool has_form(std::string_view text, std::string_view form) {
    return std::ranges::equal(text, form, [](char c, char wanted) {
        return wanted == '0' ? c >= '0' && c <= '9' : c == wanted;
    });
}

int digits(std::string_view text, size_t at, size_t count) {
    int number = 0;
    for (const char c : text.substr(at, count)) number = number * 10 + (c - '0');
    return number;
}

}  // namespace

bool json_uint(const cJSON* json, const char* name, uint32_t max, uint32_t& out) {
    const cJSON* item = cJSON_GetObjectItem(json, name);
    // Not `valueint`: it ends at 2147483647.
    if (!cJSON_IsNumber(item) || !(item->valuedouble >= 0 && item->valuedouble <= max))
        return false;
    out = static_cast<uint32_t>(item->valuedouble);
    return true;
}

std::string timer_set_print(const TIMER_SET_S& set) {
    const JSON_PTR root(cJSON_CreateObject());
    cJSON_AddNumberToObject(root.get(), "lastFetchTime", set.last_fetch_time);
    cJSON_AddNumberToObject(root.get(), "cnt", static_cast<double>(set.timers.size()));
    if (!set.timers.empty()) {
        cJSON* list = cJSON_AddArrayToObject(root.get(), "arr");
        for (const TIMER_S& timer : set.timers) cJSON_AddItemToArray(list, to_store(timer));
    }
    return json_text(root);
}

int timer_set_parse(const std::string& text, TIMER_SET_S& out) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("parse fail.%s", json_shown(text).c_str());
        return OPRT_COM_ERROR;
    }
    TIMER_SET_S set;
    (void)read(root.get(), "lastFetchTime", set.last_fetch_time);  // without it: fetched never
    uint32_t count = 0;
    if (!read(root.get(), "cnt", count)) {
        PR_ERR("get cnt info error");
        return OPRT_COM_ERROR;
    }
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(root.get(), "arr")) {
        if (count-- == 0) break;
        if (TIMER_S timer; from_store(item, timer)) set.timers.push_back(std::move(timer));
    }
    out = std::move(set);
    return OPRT_OK;
}

bool timer_from_cloud(const cJSON* json, TIMER_S& out) {
    TIMER_S timer;
    std::string time, date;
    uint16_t weekdays = 0;
    const cJSON* dps = cJSON_GetObjectItem(json, "dps");
    if (!read(json, "time", time) || !has_form(time, "00:00") || !read(json, "loops", weekdays) ||
        !read(json, "id", timer.id) || !cJSON_IsObject(dps))
        return false;

    timer.hour = static_cast<uint8_t>(digits(time, 0, 2));
    timer.min = static_cast<uint8_t>(digits(time, 3, 2));
    timer.dps = json_text(dps);
    timer.loop = weekdays != 0;
    timer.year = weekdays;
    if (!timer.loop) {
        if (!read(json, "date", date) || !has_form(date, "00000000")) return false;
        timer.year = static_cast<uint16_t>(digits(date, 0, 4));
        timer.month = static_cast<uint8_t>(digits(date, 4, 2));
        timer.day = static_cast<uint8_t>(digits(date, 6, 2));
    }
    out = std::move(timer);
    return true;
}

bool timer_matches(const TIMER_S& timer, const UNI_TM_S& local) {
    if (timer.hour != local.tm_hour || timer.min != local.tm_min) return false;
    if (timer.loop) return (timer.year >> (6 - local.tm_wday)) & 1;
    return timer.year == local.tm_year + 1900 && timer.month == local.tm_mon + 1 &&
           timer.day == local.tm_mday;
}

std::string timer_line(const TIMER_S& timer, const char* what) {
    const std::string day = timer.loop ? uni_format("weekday 0x%x|", unsigned{timer.year})
                                       : uni_format("%d-%d-%d", timer.year, timer.month, timer.day);
    return uni_format("%s timer %s |%s %d:%d| %s | last_time:%u", timer.loop ? "loop" : "single",
                      what, day.c_str(), timer.hour, timer.min, timer.id.c_str(),
                      unsigned(timer.last_time));
}
