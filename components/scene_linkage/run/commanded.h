// Private to run/: what an action commands. Pure.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "scene_linkage/rule/rule.h"

// A data point of a device, or of a group.
struct DP_TARGET_S {
    std::string id;  // the device's; or the group's, behind its gateway's
    uint8_t dpid = 0;
    auto operator<=>(const DP_TARGET_S&) const = default;
};

struct COMMANDS_S {
    std::vector<DP_TARGET_S> dps;
    bool gives_values = false;  // else it changes them, as a toggle does
    bool is_open = false;       // a scene, another rule, a mode: it may command anything
};
COMMANDS_S commands_of(const ACTION_S& action);

std::set<DP_TARGET_S> dps_of(std::span<const ACTION_S> actions);

// The action without the data points that `drop` names. None: nothing is left of it.
std::optional<ACTION_S> action_without(ACTION_S action,
                                       const std::function<bool(const DP_TARGET_S&)>& drop);
