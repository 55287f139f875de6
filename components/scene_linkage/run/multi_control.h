// Private to run/: switches that stay in step, such as those at both ends of a stair.
//
// Their rule has a TRIG_TP_DP_REPORT condition and an ACT_MULTI_CONTROL_GROUP action
// for each. What one is switched to becomes the group's value and goes to all. Their echoes
// are that value again, and end there. One that was out of reach and repeats its old state
// moves no other.
#pragma once

#include "runtime/json_ptr.h"
#include "scene_linkage/run/rule_exe.h"

// One report moves a switch only once. `first` is null at the start of a report and
// remembers the first actions asked about; false for later ones that share a switch.
bool multi_check_same(const ACTION_SET_S& actions, const ACTION_SET_S*& first);

// Takes what a member has reported. False: no news, an echo, or no value for this group. True
// also for a rule that is no such group.
bool multi_value_set(RULE_EXE_S& exe, const DP_EXP_S& member, const cJSON* dp, bool is_news);

// The group's value as a command to this member; null when it can't take it.
JSON_PTR multi_command(const RULE_EXE_S& exe, const ACTION_S& member);
