// What wall panels ask beside their home: icons, the history of sensors, and their own name.
#include <filesystem>
#include <fstream>

#include "runtime/uni_codec.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_screens.h"

namespace {

constexpr size_t REPORTS_KEPT = 2;

constexpr char GREY_PIXEL_PNG[] =
    "89504e470d0a1a0a0000000d49484452000000010000000108000000003a7e9b550000000a494441"
    "54789c636800000082008177cd72b60000000049454e44ae426082";

CLOUD_ANSWER_S on_types(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {R"([{"deviceType":1,"categoryList":["pir","mcs"]}])", ""};
}

CLOUD_ANSWER_S on_info(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {R"({"name":"Panel","model":"P1","cmiitId":"none"})", ""};
}

void add_reports(cJSON* records, const CLOUD_SHOWN_S& shown, int dp) {
    const auto history = shown.device->history.find(dp);
    if (history == shown.device->history.end()) return;
    for (const CLOUD_REPORT_S& report : history->second) {
        cJSON* record = cJSON_CreateObject();
        cJSON_AddItemToArray(records, record);
        cJSON_AddStringToObject(record, "devId", shown.id.c_str());
        cJSON_AddNumberToObject(record, "dpid", dp);
        cJSON_AddNumberToObject(record, "timeStamp", double(report.time_ms));
        cJSON_AddStringToObject(record, "value", report.value.c_str());
    }
}

CLOUD_ANSWER_S on_history(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const JSON_PTR queries = json_parse_whole(json_string(call.body, "queryDpHistoryParam"));
    if (!cJSON_IsArray(queries.get())) return cloud_failure("PARAM_ILLEGAL");
    const std::vector<CLOUD_SHOWN_S> all = cloud_shown(home, asker.home);
    const JSON_PTR items(cJSON_CreateArray());
    for (const cJSON* query = queries->child; query; query = query->next) {
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(items.get(), item);
        cJSON* records = cJSON_AddArrayToObject(item, "dps");
        for (const CLOUD_SHOWN_S& shown : all)
            if (shown.id == json_string(query, "devId"))
                add_reports(records, shown, atoi(json_string(query, "dpId").c_str()));
    }
    return cloud_result(items);
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* items = cJSON_AddArrayToObject(root, "history");
    for (const auto& [node, device] : home.devices)
        for (const auto& [dp, reports] : device.history)
            for (const CLOUD_REPORT_S& report : reports) {
                cJSON* item = cJSON_CreateObject();
                cJSON_AddItemToArray(items, item);
                cJSON_AddStringToObject(item, "device", node.c_str());
                cJSON_AddNumberToObject(item, "dp", dp);
                cJSON_AddNumberToObject(item, "ms", double(report.time_ms));
                cJSON_AddStringToObject(item, "value", report.value.c_str());
            }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(root, "history")) {
        const auto device = home.devices.find(json_string(item, "device"));
        if (device == home.devices.end()) continue;
        device->second.history[json_int(item, "dp")].push_back(
            {int64_t(json_number(item, "ms")), json_string(item, "value")});
    }
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.screen.device.type.config", on_types},
    {"rori.device.screen.dp.history.list.batch", on_history},
    {"rori.device.screen.config.info.get", on_info},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_SCREEN_SERVICES = {.apis = APIS, .save = save, .load = load};

std::string cloud_icon_url(const CLOUD_CALL_S& call, const std::string& pid) {
    if (!cloud_is_name(pid)) return "";
    const std::string path = "/files/icon-" + pid + ".png";
    if (!std::filesystem::exists(call.dir + path))
        std::ofstream(call.dir + path, std::ios::binary)
            << text_of(uni_ascs_to_hex(GREY_PIXEL_PNG));
    return call.url + path;
}

void cloud_keep_report(CLOUD_DEVICE_S& device, const cJSON* dp, int64_t time_ms) {
    std::vector<CLOUD_REPORT_S>& reports = device.history[atoi(dp->string)];
    reports.insert(reports.begin(),
                   {time_ms, cJSON_IsString(dp) ? dp->valuestring : json_text(dp)});
    if (reports.size() > REPORTS_KEPT) reports.pop_back();
}
