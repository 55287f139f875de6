// Scenes for wall panels: the rules without conditions, and the buttons that are bound to them.
#include <algorithm>

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_screens.h"

namespace {

void default_text(cJSON* object, const char* member, const std::string& text) {
    if (!cJSON_HasObjectItem(object, member)) cJSON_AddStringToObject(object, member, text.c_str());
}

// Gateways know a sub-device by its node id, panels by its own id and its gateway's. To panels,
// only a sub-device has a parent.
void fit_action(const CLOUD_HOME_S& home, cJSON* action, int number) {
    default_text(action, "id", "a" + std::to_string(number));
    if (json_string(action, "actionExecutor") == "delay") default_text(action, "entityId", "delay");
    const auto device = home.devices.find(json_string(action, "nodeId"));
    cJSON_DeleteItemFromObject(action, "nodeId");
    if (json_string(action, "parentDevId") == json_string(action, "entityId"))
        cJSON_DeleteItemFromObject(action, "parentDevId");
    if (device == home.devices.end()) return;
    cJSON_DeleteItemFromObject(action, "entityId");
    default_text(action, "entityId", cloud_screen_id(home, device->first));
    if (device->first != device->second.gw) default_text(action, "parentDevId", device->second.gw);
}

JSON_PTR describe(const CLOUD_HOME_S& home, const CLOUD_RULE_S& rule, const CLOUD_CALL_S& call) {
    JSON_PTR scene = json_parse_whole(rule.json);
    default_text(scene.get(), "name", json_string(scene.get(), "id"));
    default_text(scene.get(), "coverIcon", cloud_icon_url(call, "scene"));
    for (const auto& [member, number] : {std::pair("gmtCreate", double(rule.created)),
                                         std::pair("resourceType", double(CLOUD_RESOURCE_SCENE))})
        if (!cJSON_HasObjectItem(scene.get(), member))
            cJSON_AddNumberToObject(scene.get(), member, number);
    int number = 0;
    cJSON* action = nullptr;
    cJSON_ArrayForEach(action, cJSON_GetObjectItem(scene.get(), "actions"))
        fit_action(home, action, ++number);
    return scene;
}

CLOUD_ANSWER_S on_all(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const bool shown = cJSON_IsTrue(cJSON_GetObjectItem(call.body, "isShow"));
    const JSON_PTR list(cJSON_CreateArray());
    for (const auto& [id, rule] : cloud_scenes(home, asker.home))
        if (rule->hidden != shown)
            cJSON_AddItemToArray(list.get(), describe(home, *rule, call).release());
    return cloud_result(list);
}

CLOUD_ANSWER_S on_one(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const auto scenes = cloud_scenes(home, asker.home);
    const auto found = scenes.find(json_string(call.body, "ruleId"));
    if (found == scenes.end()) return cloud_failure("RULE_NOT_EXIST");
    return cloud_result(describe(home, *found->second, call));
}

CLOUD_ANSWER_S on_trigger(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const std::string id = json_string(call.body, "ruleId");
    if (!cloud_scenes(home, asker.home).contains(id)) return cloud_failure("RULE_NOT_EXIST");
    home.triggers[id]++;
    return cloud_says_true(home, asker, call);
}

CLOUD_ANSWER_S on_buttons(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    const auto scenes = cloud_scenes(home, asker.home);
    const JSON_PTR list(cJSON_CreateArray());
    for (const CLOUD_SHOWN_S& shown : cloud_shown(home, asker.home)) {
        if (shown.id != json_string(call.body, "devId")) continue;
        for (const auto& [number, button] : shown.device->buttons) {
            if (!scenes.contains(button.rule)) continue;
            const std::string name =
                json_string(describe(home, *scenes.at(button.rule), call).get(), "name");
            cJSON* item = cJSON_CreateObject();
            cJSON_AddItemToArray(list.get(), item);
            cJSON_AddNumberToObject(item, "dpId", button.dp);
            cJSON_AddNumberToObject(item, "btnId", number);
            cJSON_AddStringToObject(item, "ruleId", button.rule.c_str());
            cJSON_AddStringToObject(item, "ruleName", name.c_str());
        }
    }
    return cloud_result(list);
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON* buttons = cJSON_AddArrayToObject(root, "buttons");
    for (const auto& [node, device] : home.devices) {
        for (const auto& [number, button] : device.buttons) {
            cJSON* item = cJSON_CreateObject();
            cJSON_AddItemToArray(buttons, item);
            cJSON_AddStringToObject(item, "device", node.c_str());
            cJSON_AddNumberToObject(item, "number", number);
            cJSON_AddNumberToObject(item, "dp", button.dp);
            cJSON_AddStringToObject(item, "rule", button.rule.c_str());
        }
    }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(root, "buttons")) {
        const auto device = home.devices.find(json_string(item, "device"));
        if (device == home.devices.end()) continue;
        device->second.buttons[json_int(item, "number")] = {json_int(item, "dp"),
                                                            json_string(item, "rule")};
    }
}

constexpr CLOUD_API_S APIS[] = {
    {"thing.screen.linkage.rule.all", on_all},
    {"thing.screen.linkage.rule", on_one},
    {"rori.device.screen.linkage.trigger", on_trigger},
    {"rori.device.linkage.rule.bind.wifi.query", on_buttons},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_SCENES = {.apis = APIS, .save = save, .load = load};

std::map<std::string, const CLOUD_RULE_S*> cloud_scenes(const CLOUD_HOME_S& home,
                                                        const std::string& name) {
    std::map<std::string, const CLOUD_RULE_S*> scenes;
    for (const auto& [id, rule] : home.rules) {
        const auto gw = std::ranges::find(home.gateways, rule.gw, &CLOUD_GATEWAY_S::dev_id);
        if (gw == home.gateways.end() || !gw->bound || gw->home != name) continue;
        const JSON_PTR json = json_parse_whole(rule.json);
        if (cJSON_GetArraySize(cJSON_GetObjectItem(json.get(), "conditions")) == 0)
            scenes[id] = &rule;
    }
    return scenes;
}
