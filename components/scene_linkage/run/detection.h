// Private to run/: whether a rule runs now. Its conditions, its precondition, its
// status conditions and flow control must all agree.
//
// A rule that passes counts as run from that moment, so nothing can run it twice for
// one cause. The caller runs it, after all other rules have seen the same cause.
#pragma once

#include <optional>
#include <span>

#include "scene_linkage/run/conditions.h"

bool rule_detect(RULE_EXE_S& exe, std::optional<size_t> trigger = {});
// After these conditions, at least one, have changed. The first is the trigger.
bool rule_detect_after(RULE_EXE_S& exe, std::span<const COND_MATCH_S> matches);
void rule_run(RULE_EXE_S& exe);

// A run on somebody's wish: only the conditions count.
void rule_run_as_scene(RULE_EXE_S& exe);

// The cloud's allowance for running on its own is used up. Logs when it is so.
bool rules_are_stopped();
