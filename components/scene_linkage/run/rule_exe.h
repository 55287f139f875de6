// Private to run/: a rule in force, and where it is found. Only the rule worker
// touches any of this.
//
// A rule owns its timers, and their callbacks only borrow it. They end when it is replaced
// or deleted; its runs that wait may last longer, see waits.h.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "scene_linkage/rule/rule.h"
#include "scene_linkage/run/flow_control.h"
#include "scene_linkage/run/openings.h"
#include "scene_linkage/scene_linkage_base.h"

enum COND_STAT_E : uint8_t {
    CS_INVALID = 1,   // it doesn't hold
    CS_READY = 2,     // it holds, and may run the rule
    CS_EXECUTED = 3,  // it holds, and has done so
};

struct COND_STATE_S {
    COND_STAT_E stat = CS_INVALID;
    bool reported = false;    // its DP has told news since the condition is in force
    bool is_by_rule = false;  // the last of it was a door that a rule has opened
    // What its DP had at that moment, and for TRIG_TP_DP_REPORT what it has told last. Devices
    // repeat their state, and that is no event.
    std::optional<RULE_VALUE> known;
    RULE_TIMER duration;  // while it has to hold a little longer
    int64_t duration_end_ms = 0;
};

struct RULE_EXE_S : std::enable_shared_from_this<RULE_EXE_S> {
    explicit RULE_EXE_S(SCENE_LINKAGE_PTR parsed);

    const char* name() const { return printable_id.c_str(); }  // for the log

    const SCENE_LINKAGE_PTR rule;
    const std::string printable_id;
    const std::span<const CONDITION_S> conditions;  // the rule's; none in a scene
    std::vector<COND_STATE_S> states;               // one for each of them
    FLOW_S flow;
    RULE_TIMER deferral;
    RunCause cause = RunCause::rule;        // of the run that is due, or of the last
    int64_t asked_ms = 0;                   // when it was to run last, whether it did or not
    std::optional<RULE_VALUE> group_value;  // of switches in step
    uint32_t alarms_ended = 0;              // home security's number at the last run
};
using RULE_EXE_PTR = std::shared_ptr<RULE_EXE_S>;

// Starts one of the rule's timers; none: failed.
RULE_TIMER rule_timer_start(RULE_EXE_S& exe, int64_t delay_ms,
                            std::function<void(RULE_EXE_S&)> expire);

// --- the rules in force

// Each also tells the filter of reports and the status conditions.
void rule_index_put(const SCENE_LINKAGE_PTR& rule);  // in the place of one with its id
bool rule_index_remove(int linkage_type, const std::string& rule_id);  // false: none
void rule_index_clear(int linkage_type);

RULE_EXE_S* rule_index_find(int linkage_type, const std::string& rule_id);  // null: none
// The newest is the last. Both stay valid until the next of the changes above.
std::span<const RULE_EXE_PTR> rule_index_all(int linkage_type);
std::span<const RULE_EXE_PTR> rule_index_watching(int linkage_type, const std::string& dev_id);
