/*
 * Works out which data points an action would write, and can cut some of them out again.
 * commands_of reads them from the action's JSON, dps_of folds a list of actions into one map, and
 * action_without uses the same reading to trim the JSON text. All three only compute from their
 * arguments and share no state.
 */
#include "scene_linkage/run/commanded.h"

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
        return {.dps = {{{action.cid, action.dpid}, {}}}};
    if (!has_text(action) || action.scene) return {.is_open = true};

    COMMANDS_S commands = {.gives_values = true};
    const JSON_PTR command(cJSON_Parse(action.command.c_str()));
    const std::string id = target_of(action, command.get());
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, cJSON_GetObjectItem(command.get(), "dps"))
        commands.dps.insert_or_assign({id, dp_id_parse(dp->string)}, json_text(dp));
    return commands;
}

DP_VALUES dps_of(std::span<const ACTION_S> actions) {
    DP_VALUES waited;
    DP_VALUES latest;
    for (const ACTION_S& action : actions) {
        // merge keeps entries that `waited` already has, so the value before a wait wins: on, then
        // off after 5 s, gives "on". Without a wait insert_or_assign lets the later one win, and
        // gives "off".
        if (action.delay_ms > 0) waited.merge(latest);
        for (const auto& [dp, value] : commands_of(action).dps) latest.insert_or_assign(dp, value);
    }
    waited.merge(latest);
    return waited;
}

std::optional<ACTION_S> action_without(ACTION_S action, const DP_DROP& drop) {
    const DP_VALUES dps = commands_of(action).dps;
    DP_VALUES kept = dps;
    std::erase_if(kept, drop);
    if (kept.size() == dps.size()) return action;
    // Toggles and steps end here at the latest: they name one data point, which is either kept or
    // the whole action. What follows therefore has a `dps` list.
    if (kept.empty()) return std::nullopt;

    const JSON_PTR command(cJSON_Parse(action.command.c_str()));
    const std::string id = target_of(action, command.get());
    cJSON* list = cJSON_GetObjectItem(command.get(), "dps");
    cJSON* next = nullptr;
    for (cJSON* item = list->child; item; item = next) {
        next = item->next;
        if (!kept.contains({id, dp_id_parse(item->string)}))
            cJSON_Delete(cJSON_DetachItemViaPointer(list, item));
    }
    action.command = json_text(command);
    return action;
}
