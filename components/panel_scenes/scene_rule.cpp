/*
 * Turns one scene item of the cloud into a record. scene_info_parse takes what a list needs and
 * refuses an item without a usable id or a name; scene_rule_parse builds on it and then passes
 * "actions" on. Each action is looked up by its executor's name in a table, whose function appends
 * LAN actions to the rule. An action that fails does not undo the rule: it clears lan_status, and
 * what could be parsed stays.
 */
#include "panel_scenes/scene_rule.h"

#include <algorithm>

#include "gw_cntl/dp_types.h"
#include "panel_svc/utf8_tail.h"
#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "svc_ctrl_center/members.h"

namespace {

constexpr int RESOURCE_LIGHT_SCENE = 5;
constexpr std::string_view MESH_PREFIX = "me";

// One element of "actions".
struct ITEM_S {
    std::string id;
    std::string entity;
    // Points into the parsed JSON, as do the two below, so an ITEM_S must not outlive the tree.
    // Null also stands for an empty "parentDevId".
    const char* parent = nullptr;
    const cJSON* property = nullptr;
    const cJSON* extra = nullptr;
};

using ACTIONS = std::vector<RORI_SCENE_ACTION_S>;

// This and all parse_ functions: false when the LAN can't do it.
bool add(ACTIONS& actions, const ITEM_S& item, RORI_SCENE_ACTION_S action) {
    // Both ids are checked before anything is stored, so a refused action leaves the list as it
    // was. An empty lan_devid passes, which a remote without "gwId" needs.
    if (!ctrl_is_id(action.devid, DEV_ID_LEN)) return false;
    if (!action.lan_devid.empty() && !ctrl_is_id(action.lan_devid, DEV_ID_LEN)) return false;
    action.action_id = item.id;
    action.dps = json_text(item.property);
    actions.push_back(std::move(action));
    return true;
}

RORI_SCENE_ACTION_S direct(RORI_SCENE_ACTION_E type, std::string_view id) {
    return {.type = type, .devid = std::string(id), .lan_devid = std::string(id)};
}

// Needs a parent: a std::string is made from the pointer, which must not be null.
RORI_SCENE_ACTION_S behind(RORI_SCENE_ACTION_E type, const ITEM_S& item) {
    return {.type = type, .devid = item.entity, .lan_devid = item.parent};
}

// The order of the tests decides. No parent gives DEV, a parent that starts with "me" gives MESH
// whatever the extras say, "gid" with "sid" gives GW_SCENE, and what is left is a SUB_DEV.
bool parse_dp_issue(const ITEM_S& item, ACTIONS& actions) {
    if (!item.parent) return add(actions, item, direct(SCENE_ACTION_DEV, item.entity));
    if (std::string_view(item.parent).starts_with(MESH_PREFIX))
        return add(actions, item, direct(SCENE_ACTION_MESH, item.entity));

    const char* gid = json_find_text(item.extra, "gid");
    const char* sid = json_find_text(item.extra, "sid");
    if (!gid || !sid) return add(actions, item, behind(SCENE_ACTION_SUB_DEV, item));

    // Each lamp of a gateway's scene names it, and one call sets them all. The numbers are
    // the gateway's own, so another gateway may have the same.
    RORI_SCENE_ACTION_S action = direct(SCENE_ACTION_GW_SCENE, item.parent);
    action.gid = gid;
    action.sid = sid;
    const auto is_same = [&](const RORI_SCENE_ACTION_S& had) {
        return had.type == action.type && had.devid == action.devid && had.gid == gid &&
               had.sid == sid;
    };
    // A repeat counts as done and adds nothing. Three lamps with the same parent, gid and sid
    // leave one action, with the action_id and dps of the first.
    return std::ranges::any_of(actions, is_same) || add(actions, item, action);
}

bool parse_toggle(const ITEM_S& item, ACTIONS& actions) {
    RORI_SCENE_ACTION_S action = item.parent ? behind(SCENE_ACTION_SUB_TOGGLE, item)
                                             : direct(SCENE_ACTION_TOGGLE, item.entity);
    // The data point is the name of the first member, not its value: {"1":...} gives dp_id 1. An
    // empty object or a name that is no number fails, so the 0 put in below never reaches the
    // list.
    const cJSON* first = item.property->child;
    const auto dp_id = first ? ctrl_integer(first->string) : std::nullopt;
    action.dp_id = uint32_t(dp_id.value_or(0));
    return dp_id && add(actions, item, action);
}

bool parse_group(const ITEM_S& item, ACTIONS& actions) {
    if (!item.parent) {
        PR_ERR("parentDevId is NULL");
        return false;
    }
    // With "mbid" the parent is one gateway that serves the whole group. Without it the parent is
    // a list of device ids parted by commas.
    if (cJSON_HasObjectItem(item.property, "mbid"))
        return add(actions, item, direct(SCENE_ACTION_GW_GROUP, item.parent));

    bool all = true;
    for (std::string_view rest = item.parent; !rest.empty();) {
        // "a,b" gives a and b, and a comma at the end adds nothing. At an empty entry the whole
        // rest is taken as one id: "a,,b" gives a and then ",b", which add() has to judge.
        const size_t end =
            rest.front() == ',' ? rest.size() : std::min(rest.find(','), rest.size());
        // add() stands right of &=, so it runs for the later members even after one has failed.
        // The good ones are kept while the group as a whole reports false.
        all &= add(actions, item, direct(SCENE_ACTION_GROUP_MEMBER, rest.substr(0, end)));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return all;
}

bool parse_ir(const ITEM_S& item, ACTIONS& actions) {
    const std::string gateway = json_string(item.extra, "gwId");
    return add(actions, item,
               {.type = SCENE_ACTION_IR, .devid = item.entity, .lan_devid = gateway});
}

// Negative for what is no such number.
int32_t duration(const cJSON* property, const char* member) {
    const char* text = json_find_text(property, member);
    if (!text) return -1;
    // An empty text counts as 0 and a missing one as -1. Minutes "" with seconds "30" is a pause
    // of 30 seconds; without "minutes" the delay is refused.
    return *text ? ctrl_integer(text).value_or(-1) : 0;
}

bool parse_delay(const ITEM_S& item, ACTIONS& actions) {
    const int32_t minutes = duration(item.property, "minutes");
    const int32_t seconds = duration(item.property, "seconds");
    if (minutes < 0 || seconds < 0) {
        PR_ERR("executorProperty_node err");
        return false;
    }
    // Goes past add(), which would ask for a device id that a delay does not have.
    actions.push_back(
        {.type = SCENE_ACTION_DELAY, .action_id = item.id, .minutes = minutes, .seconds = seconds});
    return true;
}

struct EXECUTOR_S {
    std::string_view name;
    bool (*parse)(const ITEM_S&, ACTIONS&);  // null: it acts on a rule
};
constexpr EXECUTOR_S EXECUTORS[] = {
    {"dpIssue", parse_dp_issue}, {"toggle", parse_toggle},      {"deviceGroupDpIssue", parse_group},
    {"irIssueVii", parse_ir},    {"delay", parse_delay},        {"ruleEnable", nullptr},
    {"ruleDisable", nullptr},    {"ruleLightTrigger", nullptr},
};

bool parse_action(const EXECUTOR_S& executor, const cJSON* json, ACTIONS& actions) {
    const char* id = json_find_text(json, "id");
    const char* entity = json_find_text(json, "entityId");
    const char* parent = json_find_text(json, "parentDevId");
    const cJSON* property = json_find_object(json, "executorProperty");
    if (!id) PR_ERR("delay action id is NULL");
    if (!id || !entity || !property) return false;
    // From here on a parse_ function need only test the pointer to know whether there is a parent.
    if (parent && !*parent) parent = nullptr;
    return executor.parse({id, entity, parent, property, json_find_object(json, "extraProperty")},
                          actions);
}

void rori_iot_scene_actions_parse(RORI_SCENE_RULE_S& rule, const cJSON* actions) {
    const cJSON* json = nullptr;
    cJSON_ArrayForEach(json, actions) {
        const auto executor =
            std::ranges::find(EXECUTORS, json_string(json, "actionExecutor"), &EXECUTOR_S::name);
        const bool known = executor != std::end(EXECUTORS);
        // Acting on a rule ends the loop, as the LAN can't do it. Actions parsed before it stay in
        // the list, those after it are not looked at.
        if (known && !executor->parse) {
            rule.lan_status = false;
            rule.scene_type = SCENE_TYPE_RULE_CONTROL;
            break;
        }
        // An unknown or refused action does not stop the loop, so `actions` may hold just a part
        // of the scene. lan_status is what tells the two apart.
        if (!known || !parse_action(*executor, json, rule.actions)) rule.lan_status = false;
    }
    for (unsigned i = 0;
         const RORI_SCENE_ACTION_S& action : rule.actions)  // "dps" may be a password
        PR_DEBUG("action cmd[%u]:{\"type\":%d, \"lanId\":\"%s\", \"devId\":\"%s\"}.", i++,
                 action.type, action.lan_devid.c_str(), action.devid.c_str());
    PR_DEBUG("scene->lan_status:%d.", rule.lan_status);
}

}  // namespace

std::optional<RORI_SCENE_INFO_S> scene_info_parse(const cJSON* item) {
    RORI_SCENE_INFO_S info = {.id = json_string(item, "id")};
    const char* name = json_find_text(item, "name");
    if (!name || !ctrl_is_id(info.id, RORI_SCENE_ID_LEN)) return {};

    info.name = rori_ctrl_utils_cut_utf8(name, RORI_SCENE_NAME_LEN);
    // A region that is missing or no number becomes room 0.
    info.room_id = uint32_t(ctrl_integer(json_string(item, "parentRegionId")).value_or(0));
    if (json_int(item, "resourceType") == RESOURCE_LIGHT_SCENE) {
        info.type = RORI_SCENE_LIGHT;
        info.light_type = uint8_t(json_int(item, "sceneType"));
    }
    return info;
}

RORI_SCENE_RULE_PTR scene_rule_parse(const cJSON* item) {
    const auto info = scene_info_parse(item);
    const cJSON* actions = json_find_array(item, "actions");
    if (!info || !actions) {
        PR_ERR("not find scene.");
        return nullptr;
    }
    auto rule = std::make_shared<RORI_SCENE_RULE_S>(*info);
    // Only a light scene may use "icon", and only if it has one; otherwise "coverIcon" is taken.
    const bool has_own_icon = info->type == RORI_SCENE_LIGHT && json_find_text(item, "icon");
    rule->icon = json_string(item, has_own_icon ? "icon" : "coverIcon");
    rule->sort = json_int(item, "sort");
    const double created = json_number(item, "gmtCreate");
    // To cast a double that uint64_t can't hold is undefined, so the range is tested first. Zero,
    // negative numbers, NaN and anything from 2^64 up become 0.
    rule->gmt_create = created > 0 && created < 0x1p64 ? uint64_t(created) : 0;
    rori_iot_scene_actions_parse(*rule, actions);
    return rule;
}
