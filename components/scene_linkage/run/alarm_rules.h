// Private to run/: the rules that raise the alarm. Beside its sensors such a rule
// has the condition ["$mode", "==", MODE], which no report reaches: it is judged
// when one of the sensors fires.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "scene_linkage/run/conditions.h"

// Judges the mode for the first of these conditions, which is CS_READY, and tells home
// security the cause. False: the device is bypassed, or the rule is broken.
bool alarm_rule_take(RULE_EXE_S& exe, std::span<const COND_MATCH_S> matches);

bool alarm_rule_asks_for_mode(const RULE_EXE_S& exe);
// The mode that the rule has found when it fired; empty: none.
std::string alarm_rule_mode(const RULE_EXE_S& exe);

// The devices that stand open for this mode. That one tells so once more raises no alarm, whether
// it is bypassed or not.
std::vector<std::string> alarm_rules_open_devices(std::string_view mode);
