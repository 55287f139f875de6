// Scene switches: which scene the user has bound to which button.
//
// The cloud is asked for a switch when it announces a binding, when the device changes and
// after each sync of the home. Changes are told as RORI_SCENE_SWITCH_MGR_RULE_INFO_ASYNC.
// Call from any thread; nothing waits for the network.
#pragma once

#include <string_view>
#include <vector>

#include "panel_scenes/scene_events.h"

// After the control center. 0 when done before.
int rori_scene_switch_mgr_init();

// Both: -6 for a device or a button without a rule; -23 before the init, and from a reset
// until the next start.
int rori_scene_switch_mgr_get_rule_list_by_devid(std::string_view dev_id,
                                                 std::vector<SCENE_SWITCH_RULE_S>& rules);
int rori_scene_switch_mgr_get_rule_data_by_std_dp_code(std::string_view dev_id,
                                                       std::string_view std_dp_code,
                                                       SCENE_SWITCH_RULE_S& rule);
