#include "scene_linkage/run/commanded.h"

#include <algorithm>

#include "runtime/json_ptr.h"
#include "smart_frame/dp_value.h"

namespace {

bool has_text(const ACTION_S& action) {
    return action.type == ACT_DP_ISSUE || action.type == ACT_DEVICE_GROUP_DP_ISSUE;
}

std::string target_of(const ACTION_S& action, const cJSON* command) {
    if (action.type == ACT_DP_ISSUE) return json_string(command, "cid");
    return action.parent_id + '/' + json_string(command, "mbid");
}

}  // namespace

COMMANDS_S commands_of(const ACTION_S& action) {
    if (action.type == ACT_NONE || action.type == ACT_DELAY) return {};
    if (action.type == ACT_TOGGLE || action.type == ACT_DP_STEP)
        return {.dps = {{action.cid, action.dpid}}};
    if (!has_text(action) || action.scene) return {.is_open = true};

    COMMANDS_S commands = {.gives_values = true};
    const JSON_PTR command(cJSON_Parse(action.command.c_str()));
    const std::string id = target_of(action, command.get());
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, cJSON_GetObjectItem(command.get(), "dps"))
        commands.dps.push_back({id, dp_id_parse(dp->string)});
    return commands;
}

std::set<DP_TARGET_S> dps_of(std::span<const ACTION_S> actions) {
    std::set<DP_TARGET_S> dps;
    for (const ACTION_S& action : actions)
        for (DP_TARGET_S& dp : commands_of(action).dps) dps.insert(std::move(dp));
    return dps;
}

std::optional<ACTION_S> action_without(ACTION_S action,
                                       const std::function<bool(const DP_TARGET_S&)>& drop) {
    const std::vector<DP_TARGET_S> dps = commands_of(action).dps;
    const auto dropped = std::ranges::count_if(dps, drop);
    if (dropped == 0) return action;
    if (size_t(dropped) == dps.size()) return std::nullopt;

    const JSON_PTR command(cJSON_Parse(action.command.c_str()));
    cJSON* list = cJSON_GetObjectItem(command.get(), "dps");
    cJSON* item = list->child;
    for (const DP_TARGET_S& dp : dps) {
        cJSON* next = item->next;
        if (drop(dp)) cJSON_Delete(cJSON_DetachItemViaPointer(list, item));
        item = next;
    }
    action.command = json_text(command);
    return action;
}
