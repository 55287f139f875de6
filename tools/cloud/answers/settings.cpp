// What a gateway is told to go by, and what it tells about itself.
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_time.h"

namespace {

CLOUD_ANSWER_S on_dynamic_config(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const std::string types = json_string(call.body, "type");
    const auto asked = [&](const char* item) {
        return types.find('"' + std::string(item) + '"') != std::string::npos;
    };
    const JSON_PTR json(cJSON_CreateObject());
    if (asked("timezone")) {
        cJSON* zone = cJSON_AddObjectToObject(json.get(), "timezone");
        cloud_add_time_zone(cJSON_AddObjectToObject(zone, "config"), call.now_s);
        cJSON_AddStringToObject(zone, "ackId", "1");
    }
    if (asked("rateRule")) json_add(json.get(), "rateRule", R"({"rules":[],"ackId":"2"})");
    if (asked("seniorAbility"))
        json_add(json.get(), "seniorAbility", R"({"ability":{},"ackId":"3"})");
    return cloud_result(json);
}

CLOUD_ANSWER_S on_meta(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    // An object, or the text of one.
    const JSON_PTR parsed(cJSON_Parse(json_string(call.body, "metas").c_str()));
    const cJSON* metas = parsed ? parsed.get() : cJSON_GetObjectItem(call.body, "metas");
    if (!cJSON_IsObject(metas)) return {"true", ""};
    const cJSON* meta = nullptr;
    cJSON_ArrayForEach(meta, metas) home.metas[meta->string] = json_text(meta);
    return {"true", ""};
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* metas = cJSON_AddObjectToObject(root, "metas");
    for (const auto& [name, value] : home.metas) json_add(metas, name.c_str(), value);
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(root, "metas"))
        home.metas[item->string] = json_text(item);
}

CLOUD_ANSWER_S on_versions(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const auto device = home.devices.find(cloud_subject(gw, call));
    if (device == home.devices.end()) return cloud_says_true(home, gw, call);
    // A gateway's own list comes as a text.
    const JSON_PTR own = json_parse_whole(json_string(call.body, "versions"));
    const cJSON* parts = own ? own.get() : cJSON_GetObjectItem(call.body, "versions");
    const cJSON* part = nullptr;
    cJSON_ArrayForEach(part, parts) {
        const int type = json_int(part, "otaChannel");
        const std::string version = json_string(part, "softVer");
        if (type == CLOUD_MCU) device->second.mcu_version = version;
        if (type == CLOUD_ZIGBEE_DEVICE) device->second.zigbee_version = version;
        const auto offer = home.offers.find(device->first);
        if (offer != home.offers.end() &&
            json_string(json_parse_whole(offer->second).get(), "version") == version)
            home.offers.erase(offer);
    }
    return cloud_says_true(home, gw, call);
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.dynamic.config.get", on_dynamic_config},
    {"rori.device.dynamic.config.ack", cloud_says_true},
    {"rori.device.meta.save", on_meta},
    {"rori.device.dm.wifi.enable", cloud_says_true},
    {"rori.device.versions.update", on_versions},
    {"rori.device.properties.report", cloud_says_true},
    {"rori.device.construction.config.upload", cloud_says_true},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_SETTINGS = {.apis = APIS, .save = save, .load = load};
