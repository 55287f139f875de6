// Faults and changes of the stand-in cloud, given as JSON.
#include <algorithm>

#include "tools/cloud/stand_in_cloud.h"

namespace {

int on_fail(StandInCloud& cloud, const cJSON* item, const cJSON* script) {
    constexpr int SERVER_ERROR = 500;
    if (const std::string code = json_string(script, "errorCode"); !code.empty())
        cloud.fail(item->valueint, code);
    else
        cloud.fail(item->valueint, int(json_number(script, "status", SERVER_ERROR)));
    return 0;
}

int on_delay(StandInCloud& cloud, const cJSON* item, const cJSON*) {
    cloud.delay(item->valueint);
    return 0;
}

int on_answer(StandInCloud& cloud, const cJSON* item, const cJSON*) {
    const cJSON* api = nullptr;
    cJSON_ArrayForEach(api, item) {
        if (const int ret = cloud.answer(api->string, json_text(api))) return ret;
    }
    return 0;
}

int on_timers(StandInCloud& cloud, const cJSON* item, const cJSON*) {
    return cloud.timers(json_text(item));
}

int on_remove(StandInCloud& cloud, const cJSON* item, const cJSON*) {
    return cloud.remove(item->valuestring);
}

int on_drop(StandInCloud& cloud, const cJSON* item, const cJSON*) {
    return cJSON_IsTrue(item) ? cloud.broker_restart() : 0;
}

struct MEMBER_S {
    const char* name;
    cJSON_bool (*fits)(const cJSON* item);
    const char* takes;
    // None: it goes with "fail".
    int (*run)(StandInCloud& cloud, const cJSON* item, const cJSON* script);
};
// In the order in which they are carried out.
constexpr MEMBER_S MEMBERS[] = {
    {"fail", cJSON_IsNumber, "a number of requests", on_fail},
    {"status", cJSON_IsNumber, "an HTTP status", nullptr},
    {"errorCode", cJSON_IsString, "a text", nullptr},
    {"delay", cJSON_IsNumber, "milliseconds", on_delay},
    {"answer", cJSON_IsObject, "an object of APIs and their results", on_answer},
    {"timers", cJSON_IsArray, "an array of schedules", on_timers},
    {"remove", cJSON_IsString, "a device", on_remove},
    {"drop", cJSON_IsBool, "true or false", on_drop},
};

std::string member_names() {
    std::string names;
    for (const MEMBER_S& member : MEMBERS)
        names += (names.empty() ? "" : ", ") + std::string(member.name);
    return names;
}

}  // namespace

std::string cloud_script_mistake(std::string_view json) {
    const JSON_PTR root = json_parse_whole(json);
    if (!cJSON_IsObject(root.get())) return "a script is a JSON object";
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, root.get()) {
        const std::string name = item->string;
        const auto* row = std::ranges::find(MEMBERS, name, &MEMBER_S::name);
        if (row == std::end(MEMBERS))
            return "a script has no \"" + name + "\", only " + member_names();
        if (!row->fits(item)) return '"' + name + "\" takes " + row->takes;
        if (!row->run && !cJSON_HasObjectItem(root.get(), "fail"))
            return '"' + name + "\" goes with \"fail\"";
    }
    return "";
}

int StandInCloud::script(std::string_view json) {
    if (!cloud_script_mistake(json).empty()) return -2;
    const JSON_PTR root = json_parse_whole(json);
    for (const MEMBER_S& member : MEMBERS) {
        const cJSON* item = cJSON_GetObjectItem(root.get(), member.name);
        if (!item || !member.run) continue;
        if (const int ret = member.run(*this, item, root.get())) return ret;
    }
    return 0;
}
