// Private to run/: what a report means for a rule's conditions, and whether they
// hold together.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "runtime/json_ptr.h"
#include "scene_linkage/run/rule_exe.h"

// A report on its way through the rules.
struct RULE_REPORT_S {
    const std::string& dev_id;
    const std::string& node_id;  // its gateway, when it came through the cluster
    const cJSON* dps;
    const ACTION_SET_S* first_group = nullptr;  // see multi_check_same
};

// The states with which a rule comes into force. `former`: the one that it replaces, or
// null. What both ask for goes on as if nothing had happened, so a new name runs nothing.
void conditions_begin(RULE_EXE_S& exe, const RULE_EXE_S* former);

// A condition whose change may run the rule.
struct COND_MATCH_S {
    size_t index;
    const cJSON* dp;       // the member of the report; null at the end of a duration
    bool had_run = false;  // it held before, and had run the rule
};

// All conditions take their values before any is judged, so that none is judged
// beside the stale value of another. Those that are CS_READY come first.
std::vector<COND_MATCH_S> conditions_take_report(RULE_EXE_S& exe, RULE_REPORT_S& report);

// Whether its DP tells what happens and never that it is over: a lock has opened, or a button was
// pressed.
bool cond_is_event(const CONDITION_S& cond);
// An event holds for its own report alone, or until the run that was put off for it. Call it
// behind both.
void conditions_end_events(RULE_EXE_S& exe);

// The state after a comparison.
void cond_state_set(const CONDITION_S& cond, bool holds, COND_STATE_S& state);

// Whether the conditions hold now, and one of them has not run the rule yet. Those
// of a scene always do. `trigger`: the one that has just changed.
bool cond_set_detect(RULE_EXE_S& exe, std::optional<size_t> trigger = {});
// Whether they hold as they did when they ran the rule.
bool cond_set_still_holds(RULE_EXE_S& exe, size_t trigger);
