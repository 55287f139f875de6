// Infrared remotes. All answers come from a remote's one library:
//
//   {"head":"02...","keyCodeList":[{"key":"power","keyId":1,"compressPulse":"01..."}]}
//
// A blaster knows the keys of an air conditioner by their names, and others by their ids.
#include <optional>
#include <sstream>

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_screens.h"

namespace {

constexpr int PAGE_SIZE = 100;

struct ASKED_S {
    const CLOUD_REMOTE_S& remote;
    CLOUD_DEVICE_S& device;
    JSON_PTR library;  // with all that a key may leave out

    const cJSON* keys() const { return cJSON_GetObjectItem(library.get(), "keyCodeList"); }
    const cJSON* flag_of(const cJSON* key) const {
        return cJSON_GetObjectItem(key, remote.is_air() ? "key" : "keyId");
    }
    const char* flags_member() const { return remote.is_air() ? "keys" : "keyIds"; }
};

JSON_PTR whole_library(const CLOUD_REMOTE_S& remote) {
    JSON_PTR library = json_parse_whole(remote.library);
    const auto complete = [](cJSON* object, const char* member, const std::string& json) {
        if (!cJSON_HasObjectItem(object, member)) json_add(object, member, json);
    };
    complete(library.get(), "head", R"("")");
    complete(library.get(), "issueType", "4");
    complete(library.get(), "latestUpdateTime", std::to_string(remote.changed));
    cJSON* key = nullptr;
    cJSON_ArrayForEach(key, cJSON_GetObjectItem(library.get(), "keyCodeList")) {
        complete(key, "keyId", "0");
        complete(key, "keyName", json_quoted(json_string(key, "key")));
        complete(key, "weatherStudy", "0");
    }
    return library;
}

std::optional<ASKED_S> find(CLOUD_HOME_S& home, const std::string& id) {
    for (const auto& [node, remote] : home.remotes)
        if (!id.empty() && cloud_screen_id(home, node) == id)
            return ASKED_S{remote, home.devices[node], whole_library(remote)};
    return {};
}

template <std::string (*ANSWER)(const ASKED_S&, const cJSON* body)>
CLOUD_ANSWER_S of_remote(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const std::optional<ASKED_S> asked = find(home, json_string(call.body, "devId"));
    return asked ? CLOUD_ANSWER_S{ANSWER(*asked, call.body), ""}
                 : cloud_failure("DEVICE_NOT_EXIST");
}

std::string time_of(const ASKED_S& asked, const cJSON*) {
    return std::to_string(asked.remote.changed);
}

std::string library_of(const ASKED_S& asked, const cJSON*) {
    return json_text(asked.library);
}

std::string head_of(const ASKED_S& asked, const cJSON*) {
    return json_quoted(json_string(asked.library.get(), "head"));
}

std::string page_of(const ASKED_S& asked, const cJSON* body) {
    const int total = cJSON_GetArraySize(asked.keys());
    int next = std::max(json_int(body, "startId"), 0);
    const JSON_PTR page(cJSON_CreateObject());
    cJSON* flags = cJSON_AddArrayToObject(page.get(), asked.flags_member());
    for (int count = 0; count < PAGE_SIZE && next < total; count++)
        cJSON_AddItemToArray(
            flags, cJSON_Duplicate(asked.flag_of(cJSON_GetArrayItem(asked.keys(), next++)), false));
    cJSON_AddNumberToObject(page.get(), "total", total);
    cJSON_AddNumberToObject(page.get(), "nextStartId", next);
    cJSON_AddBoolToObject(page.get(), "haveNext", next < total);
    return json_text(page);
}

std::string codes_of(const ASKED_S& asked, const cJSON* body) {
    const JSON_PTR codes(cJSON_CreateArray());
    const cJSON *flag = nullptr, *key = nullptr;
    cJSON_ArrayForEach(flag, cJSON_GetObjectItem(body, asked.flags_member())) {
        cJSON_ArrayForEach(key, asked.keys()) {
            if (json_text(asked.flag_of(key)) == json_text(flag))
                cJSON_AddItemToArray(codes.get(), cJSON_Duplicate(key, true));
        }
    }
    return json_text(codes);
}

std::string keep_state(const ASKED_S& asked, const cJSON* body) {
    const auto text = [&](const char* member) {
        return json_text(cJSON_GetObjectItem(body, member));
    };
    asked.device.dps = {{101, text("isPower")},
                        {102, json_quoted(text("mode"))},
                        {103, text("temp")},
                        {104, json_quoted(text("fan"))},
                        {105, text("swing")}};
    return "true";
}

CLOUD_ANSWER_S on_abilities(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const JSON_PTR list(cJSON_CreateArray());
    std::istringstream ids(json_string(call.body, "devIds"));
    for (std::string id; std::getline(ids, id, ',');) {
        const std::optional<ASKED_S> asked = find(home, id);
        if (!asked) continue;
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(list.get(), item);
        cJSON_AddStringToObject(item, "devId", id.c_str());
        cJSON_AddBoolToObject(item, "singleAir", json_int(asked->library.get(), "singleAir"));
        cJSON_AddBoolToObject(item, "supportWind",
                              asked->remote.library.find("_W1") != std::string::npos);
    }
    return cloud_result(list);
}

CLOUD_ANSWER_S on_topology(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    std::map<std::string, std::vector<std::string>> by_blaster;
    for (const auto& [node, remote] : home.remotes)
        if (home.devices.contains(node) && home.devices[node].gw == gw.dev_id)
            by_blaster[remote.blaster].push_back(cloud_screen_id(home, node));
    const JSON_PTR list(cJSON_CreateArray());
    for (const auto& [blaster, ids] : by_blaster) {
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(list.get(), item);
        cJSON_AddStringToObject(item, "mac", blaster.c_str());
        cJSON_AddItemToObject(item, "virtualSubDevIds", json_array_of(ids).release());
    }
    return cloud_result(list);
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* remotes = cJSON_AddObjectToObject(root, "remotes");
    for (const auto& [node, remote] : home.remotes) {
        if (!home.devices.contains(node)) continue;
        cJSON* item = cJSON_AddObjectToObject(remotes, node.c_str());
        cJSON_AddStringToObject(item, "blaster", remote.blaster.c_str());
        cJSON_AddStringToObject(item, "category", remote.category.c_str());
        cJSON_AddStringToObject(item, "library", remote.library.c_str());
        cJSON_AddNumberToObject(item, "changed", double(remote.changed));
    }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    const cJSON* remotes = cJSON_GetObjectItem(root, "remotes");
    for (const cJSON* item = cJSON_IsObject(remotes) ? remotes->child : nullptr; item;
         item = item->next)
        home.remotes[item->string] = {json_string(item, "blaster"), json_string(item, "category"),
                                      json_string(item, "library"),
                                      int64_t(json_number(item, "changed"))};
}

constexpr CLOUD_API_S APIS[] = {
    {"thing.infrared.remote.update.time", of_remote<time_of>},
    {"rori.device.infrared.get.code.data.by.devId", of_remote<library_of>},
    {"rori.device.infrared.emb.head.get", of_remote<head_of>},
    {"rori.device.infrared.key.flag.list.with.learn", of_remote<page_of>},
    {"rori.device.infrared.code.data.with.learn", of_remote<codes_of>},
    {"rori.device.infrared.emb.data.report", of_remote<keep_state>},
    {"rori.device.infrared.abl.batch.get", on_abilities},
    {"rori.device.infrared.device.three.topo.rel", on_topology},
    {"rori.device.infrared.attribute.batch.save", cloud_says_true},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_REMOTES = {.apis = APIS, .save = save, .load = load};
