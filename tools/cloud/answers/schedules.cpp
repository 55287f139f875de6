// The home's schedules.
#include "tools/cloud/cloud_answers.h"

namespace {

// A wall panel has one for each of its alarm clocks, and no others.
JSON_PTR timers_of(const CLOUD_HOME_S& home, const CLOUD_GATEWAY_S& asker) {
    if (!asker.panel) return JSON_PTR(cJSON_Parse(home.timers.c_str()));
    JSON_PTR timers(cJSON_CreateArray());
    for (const auto& [id, clock] : home.clocks) {
        if (clock.panel != asker.dev_id) continue;
        cJSON* timer = cJSON_CreateObject();
        cJSON_AddItemToArray(timers.get(), timer);
        cJSON_AddStringToObject(timer, "id", ("clock" + std::to_string(id)).c_str());
        cJSON_AddStringToObject(timer, "time", clock.time.c_str());
        cJSON_AddStringToObject(timer, "date", clock.date.c_str());
        cJSON_AddNumberToObject(timer, "loops", double(strtol(clock.loops.c_str(), nullptr, 2)));
        json_add(timer, "dps", R"({"207":true})");
    }
    return timers;
}

CLOUD_ANSWER_S on_timer_count(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S&) {
    const JSON_PTR timers = timers_of(home, asker);
    const int64_t changed = asker.panel ? home.clocks_changed : home.timers_changed;
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddNumberToObject(json.get(), "lastFetchTime", static_cast<double>(changed));
    cJSON_AddNumberToObject(json.get(), "count", cJSON_GetArraySize(timers.get()));
    return cloud_result(json);
}

CLOUD_ANSWER_S on_timers(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const double offset = json_number(call.body, "offset");
    const double limit = json_number(call.body, "limit");
    const JSON_PTR timers = timers_of(home, asker);
    const JSON_PTR json(cJSON_CreateObject());
    cJSON* page = cJSON_AddArrayToObject(json.get(), "timers");
    int at = 0;
    const cJSON* timer = nullptr;
    cJSON_ArrayForEach(timer, timers.get()) {
        if (at >= offset && at < offset + limit)
            cJSON_AddItemToArray(page, cJSON_Duplicate(timer, true));
        at++;
    }
    return cloud_result(json);
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* timers = cJSON_AddObjectToObject(root, "timers");
    cJSON_AddNumberToObject(timers, "lastFetchTime", static_cast<double>(home.timers_changed));
    json_add(timers, "list", home.timers);
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    const cJSON* timers = cJSON_GetObjectItem(root, "timers");
    home.timers_changed = static_cast<int64_t>(json_number(timers, "lastFetchTime"));
    if (const cJSON* list = cJSON_GetObjectItem(timers, "list"); cJSON_IsArray(list))
        home.timers = json_text(list);
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.timer.count", on_timer_count},
    {"rori.device.timer.get", on_timers},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_SCHEDULES = {.apis = APIS, .save = save, .load = load};
