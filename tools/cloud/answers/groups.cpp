// Local groups. A device is a member once its gateway has said so.
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/stand_in_cloud.h"

namespace {

// Keeps which local groups each device is in, and tells a gateway about them. Each device holds
// the set of its group ids; messages from gateways add to it or take from it, and a question for
// the relations turns it round into a list of devices for each group. Saving and loading cover the
// home's scenes as well. Groups are loaded into devices that are already there, so the devices
// have to be loaded first.
constexpr int ZIGBEE_GROUPS = 0;  // a "typeAttribute"; this home has no others

// If a lamp is in groups 1 and 2 and a plug in group 1, the answer has the lamp and the plug under
// 1, and the lamp alone under 2. Only devices of the asking gateway count.
CLOUD_ANSWER_S on_relations(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const JSON_PTR answer(cJSON_CreateObject());
    // Another type is no failure; its answer is an empty object, without even the "2".
    if (json_int(call.body, "typeAttribute") != ZIGBEE_GROUPS) return cloud_result(answer);
    std::map<std::string, std::vector<std::string>> members;
    for (const auto& [id, device] : home.devices)
        if (device.gw == gw.dev_id)
            for (const std::string& group : device.groups) members[group].push_back(id);
    cJSON* groups = cJSON_AddObjectToObject(answer.get(), "2");
    for (const auto& [group, ids] : members)
        cJSON_AddItemToObject(groups, group.c_str(), json_array_of(ids).release());
    return cloud_result(answer);
}

void keep_members(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const cJSON* data) {
    const std::string group = json_string(data, "gid");
    const cJSON* cids = cJSON_GetObjectItem(data, "cids");
    const cJSON* rets = cJSON_GetObjectItem(data, "rets");
    // The two arrays run side by side: entry i of "rets" is the result for device i of "cids".
    // Without "cids" the size is 0 and nothing happens.
    for (int i = 0; i < cJSON_GetArraySize(cids); ++i) {
        // Null for an entry that isn't a string, and a key can't be made of that.
        const char* id = cJSON_GetStringValue(cJSON_GetArrayItem(cids, i));
        const auto device = home.devices.find(id ? id : "");
        // Only a result of 0 changes anything. With two devices and the results 0 and 1, the first
        // is changed and the second stays as it was.
        if (device == home.devices.end() || json_text(cJSON_GetArrayItem(rets, i)) != "0") continue;
        // An action of 0 adds and any other removes. As the groups are a set, the same message
        // twice does no more than once.
        if (json_int(data, "action") == 0)
            device->second.groups.insert(group);
        else
            device->second.groups.erase(group);
    }
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* groups = cJSON_AddObjectToObject(root, "groups");
    for (const auto& [id, device] : home.devices) {
        const std::vector<std::string> own(device.groups.begin(), device.groups.end());
        // Devices without groups are left out, to keep the saved state short.
        if (!own.empty()) cJSON_AddItemToObject(groups, id.c_str(), json_array_of(own).release());
    }
    cJSON* scenes = cJSON_AddObjectToObject(root, "scenes");
    for (const auto& [name, values] : home.scenes) {
        cJSON* scene = cJSON_AddArrayToObject(scenes, name.c_str());
        for (const CLOUD_VALUE_S& value : values) {
            cJSON* item = cJSON_CreateObject();
            cJSON_AddItemToArray(scene, item);
            cJSON_AddStringToObject(item, "device", value.device.c_str());
            cJSON_AddNumberToObject(item, "dp", value.dp);
            json_add(item, "value", value.json);
        }
    }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    for (auto& [id, device] : home.devices) {
        const auto own =
            json_strings(cJSON_GetObjectItem(cJSON_GetObjectItem(root, "groups"), id.c_str()));
        // Assigned for each device, also for those without an entry, so groups from before the
        // load don't linger.
        device.groups = {own.begin(), own.end()};
    }
    const cJSON* scenes = cJSON_GetObjectItem(root, "scenes");
    if (!cJSON_IsObject(scenes)) return;
    // Goes through the children by hand, as both levels are needed: the name of the scene and its
    // values in their order. The values are appended, so home.scenes should be empty before.
    for (const cJSON* scene = scenes->child; scene; scene = scene->next)
        for (const cJSON* item = scene->child; item; item = item->next)
            home.scenes[scene->string].push_back({json_string(item, "device"), json_int(item, "dp"),
                                                  json_text(cJSON_GetObjectItem(item, "value"))});
}

// Nobody gives a remote's buttons groups here.
CLOUD_ANSWER_S on_remote_relation(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {R"({"locals":[]})", ""};
}

constexpr CLOUD_API_S APIS[] = {{"rori.device.remote.local.relation.get", on_remote_relation},
                                {"rori.device.local.group.relation.get", on_relations}};
constexpr CLOUD_HEARS_S MESSAGES[] = {{CLOUD_GROUP_ANSWER, keep_members}};

}  // namespace

const CLOUD_FAMILY_S CLOUD_GROUPS = {APIS, MESSAGES, save, load};
