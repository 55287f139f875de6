// A rule as the gateway understands it: when its conditions hold, at a time that
// the precondition allows and while its status conditions hold, its actions run.
// One without conditions is a scene, which somebody runs by its id.
//
// A rule never changes once it is parsed. What changes while it is in force lies
// in run/rule_exe.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "scene_linkage/rule/expression.h"
#include "scene_linkage/rule/rule_time.h"
#include "scene_linkage/rule/rule_value.h"

// The linkage types: two sets of rules, each with a store and a sync of its own. The
// cloud counts them from 1.
constexpr int LINKAGE_OWN = 0;      // this gateway's
constexpr int LINKAGE_CLUSTER = 1;  // those that span the gateways of the home
constexpr int LINKAGE_RULE_NUM = 2;
constexpr bool linkage_type_is_valid(int type) {
    return type >= 0 && type < LINKAGE_RULE_NUM;
}

constexpr size_t RULE_ID_LEN = 20;  // the longest id
constexpr int RULE_TYPE_ALARM = 4;  // a "ruleType": belongs to home security
constexpr int RULE_NO_MEMBER = -9;  // a result: the JSON lacks something

// --- conditions

enum TRIG_TP_E : uint8_t {
    TRIG_TP_DP_EXP = 1,      // a DP compares so
    TRIG_TP_DP_REPORT = 2,   // a DP is reported, whatever its value
    TRIG_TP_PIR_WINDOW = 3,  // a DP compares so for a while
    TRIG_TP_PIR_NONE = 4,    // nobody is there for a while; without a while: somebody is
    TRIG_TP_TIMER = 5,       // a point in time
    TRIG_TP_SPECIAL = 6,     // the home is armed in a mode
};

enum STRATEGY_E : uint8_t {
    STRATEGY_NONE = 0,
    STRATEGY_EDGE = 1,    // once for each change to true
    STRATEGY_REPEAT = 2,  // at each true report
};

enum MATCH_TP_E : uint8_t { MATCH_ANY = 1, MATCH_ALL = 2, MATCH_EXPR = 3 };

struct CONDITION_S {
    TRIG_TP_E trig_tp = TRIG_TP_DP_EXP;
    STRATEGY_E strategy = STRATEGY_NONE;
    DP_EXP_S dp_exp;
    TIME_POINT_S time;                // TRIG_TP_TIMER
    int64_t duration_s = 0;           // the while
    bool is_cond_only_judge = false;  // its own change starts nothing
    int skip_check = 0;               // above 0: arming never bypasses its device
    std::string parent_id;            // the device's gateway; empty: none is named

    bool watches_dp() const { return trig_tp <= TRIG_TP_PIR_NONE; }
    bool operator==(const CONDITION_S&) const = default;
};

struct COND_SET_S {
    MATCH_TP_E match_tp = MATCH_ANY;
    EXEP_S exep;  // MATCH_EXPR
    std::optional<TIME_COND_S> time_cond;
    bool has_timer = false;
    std::vector<CONDITION_S> conditions;  // 1 to 255
};

// Must hold when the rule is about to run, and never runs it.
struct STA_CONDITION_S {
    DP_EXP_S dp_exp;
    std::string parent_id;
};

struct STA_COND_SET_S {
    MATCH_TP_E match_tp = MATCH_ANY;  // or MATCH_ALL
    std::vector<STA_CONDITION_S> conditions;
};

// --- actions

enum ACTION_TYPE_E : uint8_t {
    ACT_NONE = 0,  // names no executor, and is skipped
    ACT_DP_ISSUE = 1,
    ACT_RULE_TRIGGER = 2,
    ACT_DELAY = 3,
    ACT_MULTI_CONTROL_GROUP = 4,  // one of several switches that stay in step
    ACT_TOGGLE = 5,
    ACT_ARMED_STATE = 6,
    ACT_DP_STEP = 7,
    ACT_DEVICE_GROUP_DP_ISSUE = 8,
};

struct DP_STEP_S {
    int32_t min = 0;
    int32_t max = 0;
    int64_t step = 0;
    bool high = false;  // up; else down
};

struct LOCAL_SCENE_S {
    std::string gid;
    std::string sid;
};

// As much of a DP's schema as switches need to stay in step.
struct DP_PROPERTY_S {
    DP_PROP_TP_E type = PROP_BOOL;
    std::vector<std::string> range;  // the names of an enum
};

struct ACTION_S {
    ACTION_TYPE_E type = ACT_NONE;
    std::string parent_id;  // the gateway that carries it out; empty: none is named
    bool check = false;     // sends nothing that the device has already

    std::string command;                 // ACT_DP_ISSUE, ACT_DEVICE_GROUP_DP_ISSUE: JSON
    std::optional<LOCAL_SCENE_S> scene;  // ACT_DP_ISSUE: runs in the command's place
    std::string rule_id;                 // ACT_RULE_TRIGGER
    int64_t delay_ms = 0;                // ACT_DELAY
    int mode = 0;                        // ACT_ARMED_STATE
    std::string cid;                     // ACT_MULTI_CONTROL_GROUP, ACT_TOGGLE, ACT_DP_STEP
    uint8_t dpid = 0;                    //
    DP_STEP_S step;                      // ACT_DP_STEP, in percent of `max`
    DP_PROPERTY_S property;              // ACT_MULTI_CONTROL_GROUP with a `parent_id`
};

using ACTION_SET_S = std::vector<ACTION_S>;  // at least one

// --- the rule

struct SCENE_LINKAGE_S {
    std::string id;
    int64_t gmtModified = 0;
    int linkage_type = LINKAGE_OWN;
    int ruleType = 0;
    std::optional<COND_SET_S> cond_set;
    std::optional<PRE_COND_SET_S> pre_cond_set;
    std::optional<STA_COND_SET_S> sta_cond_set;
    ACTION_SET_S action_set;
};
using SCENE_LINKAGE_PTR = std::shared_ptr<const SCENE_LINKAGE_S>;
