// Alarm clocks of wall panels, and a weather that never changes. Nobody sets reminders here.
#include <algorithm>

#include "tools/cloud/cloud_answers.h"

namespace {

// Answers a panel's questions about its alarm clocks, a page at a time, and lets it delete them;
// the weather is one fixed text. The clocks live in the home under their ids, and each holds the
// device id of its panel, so that an asker reaches only its own. Lists are built in full and then
// cut to the page asked for. A deletion raises a counter that is saved and loaded with the clocks.
// Alerts share the paging, with an empty list.
constexpr char WEATHER[] =
    R"({"data":{"w.temp":21,"w.humidity":55,"w.windLevel":2,"w.windSpeed":"2.5","w.windDir":"W",)"
    R"("w.aqi":30,"w.pm25":8,"w.so2":2,"c.city":"Hometown","w.conditionNum":"120","w.thigh":24,)"
    R"("w.tlow":14,"w.temp.unit":"C","c.countryCode":"1"},"expiration":30})";

// Serves the answers and the saved state alike, so load() reads the field names written here. A
// name changed in one place only would lose that field of the saved clocks.
JSON_PTR describe(int id, const CLOUD_CLOCK_S& clock) {
    JSON_PTR json(cJSON_CreateObject());
    cJSON_AddNumberToObject(json.get(), "timerId", id);
    cJSON_AddStringToObject(json.get(), "time", clock.time.c_str());
    cJSON_AddStringToObject(json.get(), "loops", clock.loops.c_str());
    cJSON_AddStringToObject(json.get(), "date", clock.date.c_str());
    return json;
}

// Pages count from 1. Five clocks with a size of 2 make (5 - 1) / 2 + 1 = 3 pages, and the last
// clock, i = 4, is on page 4 / 2 + 1 = 3. An index of 0 or past the end gives an empty list with
// the true totals.
CLOUD_ANSWER_S page_of(std::vector<JSON_PTR> all, const CLOUD_CALL_S& call) {
    const int count = int(all.size());
    // At least 1, since it divides below.
    const int size = std::max(json_int(call.body, "pageSize"), 1);
    const int index = json_int(call.body, "pageIndex");
    const JSON_PTR page(cJSON_CreateObject());
    cJSON_AddNumberToObject(page.get(), "pageIndex", index);
    cJSON_AddNumberToObject(page.get(), "pageSize", size);
    // No clocks is a case of its own: with a size of 10, (0 - 1) / 10 + 1 would make one page.
    cJSON_AddNumberToObject(page.get(), "totalPage", count == 0 ? 0 : (count - 1) / size + 1);
    cJSON_AddNumberToObject(page.get(), "totalCount", count);
    cJSON* list = cJSON_AddArrayToObject(page.get(), "list");
    // What is released belongs to the page from then on; the rest is freed with the vector.
    for (int i = 0; i < count; i++)
        if (i / size + 1 == index) cJSON_AddItemToArray(list, all[size_t(i)].release());
    return cloud_result(page);
}

CLOUD_ANSWER_S on_clocks(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    std::vector<JSON_PTR> all;
    // An over_s of 0 means no end. Otherwise the clock is left out from that second on, but it
    // stays in the home, and on_clock still finds it by its id.
    for (const auto& [id, clock] : home.clocks)
        if (clock.panel == asker.dev_id && (clock.over_s == 0 || call.now_s < clock.over_s))
            all.push_back(describe(id, clock));
    return page_of(std::move(all), call);
}

CLOUD_ANSWER_S on_alerts(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    return page_of({}, call);
}

CLOUD_ANSWER_S on_alert(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return cloud_failure("TIMER_NOT_EXIST");
}

// One body for "get" and "del". The clock of another panel gives the same failure as one that
// doesn't exist.
template <bool DELETE>
CLOUD_ANSWER_S on_clock(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const auto found = home.clocks.find(json_int(call.body, "timerId"));
    if (found == home.clocks.end() || found->second.panel != asker.dev_id)
        return cloud_failure("TIMER_NOT_EXIST");
    if (!DELETE) return cloud_result(describe(found->first, found->second));
    // Ends the iterator, so nothing may read found after this.
    home.clocks.erase(found);
    home.clocks_changed++;
    return cloud_says_true(home, asker, call);
}

CLOUD_ANSWER_S on_weather(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {WEATHER, ""};
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON_AddNumberToObject(root, "clocksChanged", home.clocks_changed);
    cJSON* clocks = cJSON_AddArrayToObject(root, "clocks");
    for (const auto& [id, clock] : home.clocks) {
        JSON_PTR item = describe(id, clock);
        cJSON_AddStringToObject(item.get(), "panel", clock.panel.c_str());
        cJSON_AddNumberToObject(item.get(), "over", double(clock.over_s));
        cJSON_AddItemToArray(clocks, item.release());
    }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    home.clocks_changed = json_int(root, "clocksChanged");
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(root, "clocks")) {
        // The values go in by position, so their order has to be that of the fields of
        // CLOUD_CLOCK_S. An id that comes twice keeps the later clock.
        home.clocks[json_int(item, "timerId")] = {
            json_string(item, "panel"), json_string(item, "time"), json_string(item, "loops"),
            json_string(item, "date"), int64_t(json_number(item, "over"))};
    }
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.ai.speech.alarm.clock.list", on_clocks},
    {"rori.device.ai.speech.alarm.clock.get", on_clock<false>},
    {"rori.device.ai.speech.alarm.clock.del", on_clock<true>},
    {"rori.device.ai.speech.alert.list", on_alerts},
    {"rori.device.ai.speech.alert.get", on_alert},
    {"rori.device.ai.speech.alert.del", on_alert},
    {"thing.weather.get", on_weather},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_CLOCKS = {.apis = APIS, .save = save, .load = load};
