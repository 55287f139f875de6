// An action as the master tells it to the gateway that owns the device, and what that
// gateway does with it. "act_type" names the kind; without one it is a DP command.
//
//     {"dp_cmd":{"cid":"a001","dps":1}, "act_type": "toggle", "check": true}
//
// With "check" nothing is sent to a device that has the values. Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <string>
#include <string_view>

#include "scene_linkage/rule/rule.h"

// `cmd` is the JSON text {"cid":...,"dps":{...}}.
std::string __dp_cmd_action_pack(std::string_view cmd, bool check);
std::string __toggle_action_pack(const ACTION_S& action);
std::string __dpstep_action_pack(const ACTION_S& action);  // with the amount, not the percentage
std::string __scene_action_pack(const ACTION_S& action);
std::string __local_scene_action_pack(const ACTION_S& action);  // only with a `scene`
std::string __group_action_pack(const ACTION_S& action);

// On the owner. -2: a member is missing; -8: a DP command without its "dp_cmd".
int __lan_linkage_action_handle(const cJSON* message);
