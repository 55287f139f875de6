// Where actions go that name a gateway ("parentDevId").
//
// A hook sends the action to that gateway, or finds that it is this one: the action
// runs here only when the hook gives 0 and sets `run_here`. Without a hook it always
// does. Hooks run on the rule worker. Register from any thread; the last one counts.
#pragma once

#include <functional>
#include <string_view>

#include "scene_linkage/rule/rule.h"

// `cmd` is {"cid":...,"dps":{...}}; also that to one of several switches in step.
using LINKAGE_LAN_CMD_CB =
    std::function<int(std::string_view gw_id, std::string_view cmd, bool check, bool& run_here)>;
using LINKAGE_LAN_ACTION_CB = std::function<int(const ACTION_S& action, bool& run_here)>;

int scene_linkage_rule_reg_lan_dpissue_cb(LINKAGE_LAN_CMD_CB hook);
int scene_linkage_rule_reg_lan_toggle_cb(LINKAGE_LAN_ACTION_CB hook);
int scene_linkage_rule_reg_lan_rule_trigger_cb(LINKAGE_LAN_ACTION_CB hook);
int scene_linkage_rule_reg_lan_scene_cb(LINKAGE_LAN_ACTION_CB hook);
int scene_linkage_rule_reg_lan_dpstep_cb(LINKAGE_LAN_ACTION_CB hook);
int scene_linkage_rule_reg_lan_group_cb(LINKAGE_LAN_ACTION_CB hook);

// --- for run/

enum class LanHook { none, toggle, rule_trigger, scene, dp_step, group };

// Both offer it to the hook, if there is one and a gateway is named.
bool lan_action_runs_here(LanHook hook, const ACTION_S& action);
bool lan_command_runs_here(const ACTION_S& action, std::string_view cmd);
