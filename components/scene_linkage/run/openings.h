// Private to run/: the doors that rules open.
//
// The two halves of a door may each have a rule that opens the other one. So an opening that a
// rule has caused opens no further door; whatever else the rules do for it, they do.
//
// A lock tells its opening without saying who wanted it: the last command to it counts.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "scene_linkage/rule/rule.h"

enum class RunCause : uint8_t {
    person,   // somebody has asked for it
    rule,     // the rule's conditions
    opening,  // one of them: a door, which a rule has opened
};

// Notes which doors the action opens, and takes out what the run may not open. None: nothing is
// left of it.
std::optional<ACTION_S> openings_check(const ACTION_S& action, RunCause cause);

// Whether a report of this DP, which has just come, tells of a rule's opening.
bool opening_is_by_rule(std::string_view dev_id, uint8_t dpid);

// The engine's hook for each DP of a command. Drops none.
int openings_see_command(uint16_t dpid, DP_CMD_TYPE_E from, std::string_view dev_id);
