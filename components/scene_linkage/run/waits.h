// Private to run/: the runs of rules, and those that wait behind a delay.
//
// A change of the rule, or its deletion, calls off the waits of its runs; so does whoever
// disarms or cancels the alarm with those of alarm rules. Such a run still ends what it has
// begun, and begins nothing again: of all that stands behind the wait, only those data points
// are commanded that were in front of it too, and only to values other than the one that they
// had at first. An iron that a hand has switched on, and that the rule has waited for, counts as
// if it were in front, if the rule leaves it off: a freezer that it only lets thaw stays on. It
// does so at its time, and at once in a rule for an armed mode, since whoever disarms wants
// silence.
#pragma once

#include "scene_linkage/run/commanded.h"
#include "scene_linkage/run/rule_exe.h"

struct RULE_RUN_S {
    RULE_EXE_PTR exe;                       // it may have left the index since
    uint64_t number = 0;                    // that of a later run is higher
    uint32_t alarms_ended;                  // home security's number when it began
    RunCause cause;                         // it hands it on to the rules that it triggers
    std::optional<size_t> called_off = {};  // the place of that wait
    bool is_hurried = false;                // no further wait
};
RULE_RUN_S rule_run_begin(RULE_EXE_S& exe, RunCause cause);

// What the run has begun when it comes to the wait at this place.
DP_VALUES rule_run_begun(const RULE_RUN_S& run, size_t place);

// At the wait at this place: calls the run off if its alarm was ended meanwhile.
void rule_run_check_alarm(RULE_RUN_S& run, size_t place);

// Goes on with actions_go_on. `is_to_disarm`: the home's time to disarm. Not 0: the run ends
// here; 1000 wait already, or the timer has failed.
int rule_wait_start(const RULE_RUN_S& run, size_t place, int64_t delay_ms, bool is_to_disarm);

bool rule_waits_to_disarm(const RULE_EXE_S& exe);
// Whether the value of this data point is up to another run that waits: a later one of the same
// rule; or any of an alarm rule that has begun it too, since many alarms share one siren, unless
// that one pauses.
bool rule_waits_to_give(const RULE_RUN_S& than, const DP_TARGET_S& dp);
bool alarm_waits_to_give(const DP_TARGET_S& dp);

void rule_waits_call_off(const RULE_EXE_S& exe);
void rule_waits_end_alarm();
void rule_waits_drop();
