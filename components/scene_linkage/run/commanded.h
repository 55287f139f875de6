// Private to run/: what an action commands. Pure.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>

#include "scene_linkage/rule/rule.h"

// A data point of a device, or of a group.
struct DP_TARGET_S {
    std::string id;  // the device's; or the group's, behind its gateway's
    uint8_t dpid = 0;
    auto operator<=>(const DP_TARGET_S&) const = default;
};

using DP_VALUES = std::map<DP_TARGET_S, std::string>;  // as JSON; empty: none is named

struct COMMANDS_S {
    DP_VALUES dps;
    bool gives_values = false;  // else it changes them, as a toggle does
    bool is_open = false;       // a scene, another rule, a mode: it may command anything
};
COMMANDS_S commands_of(const ACTION_S& action);

// What they command, each with the value that it has at the first wait behind.
DP_VALUES dps_of(std::span<const ACTION_S> actions);

// The action without what `drop` names. None: nothing is left of it.
using DP_DROP = std::function<bool(const DP_VALUES::value_type& dp)>;
std::optional<ACTION_S> action_without(ACTION_S action, const DP_DROP& drop);
