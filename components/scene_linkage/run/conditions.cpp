/*
 * Keeps a state for each condition of a rule and judges from these states whether the conditions
 * hold together. A report goes through conditions_take_report, then cond_set_detect judges the
 * set, and conditions_end_events has to follow so that a momentary event doesn't linger. A
 * condition that becomes true goes from CS_INVALID to CS_READY, and to CS_EXECUTED once the rule
 * counts as run, so that one which merely stays true doesn't run it again. Conditions with a
 * duration become ready from a timer instead of a report.
 */
#include "scene_linkage/run/conditions.h"

#include <algorithm>
#include <utility>

#include "home_security/home_security.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "scene_linkage/run/detection.h"
#include "scene_linkage/run/multi_control.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_value.h"

namespace {

// --- durations

void start_duration(RULE_EXE_S& exe, size_t index, int64_t duration_ms) {
    // The end is kept as a point in time so that take_over can hand the rest of the wait to a
    // replacing rule: of 60000 ms with 45000 gone, the new timer gets 15000.
    exe.states[index].duration_end_ms = plat_now_ms() + duration_ms;
    exe.states[index].duration = rule_timer_start(exe, duration_ms, [index](RULE_EXE_S& its) {
        PR_DEBUG("__scene_duration_execute_cb");
        // A set `duration` means that the wait is still on, and __start_tm_duration_proc would
        // refuse to begin another one.
        its.states[index].duration.reset();
        its.states[index].stat = CS_READY;
        const COND_MATCH_S match = {index, nullptr};
        if (rule_detect_after(its, {&match, 1})) rule_run(its);
        conditions_end_events(its);
    });
}

// It counts from the first report that asks for it.
void __start_tm_duration_proc(RULE_EXE_S& exe, size_t index) {
    // A repeated report must not push the end back: asked for 60 s, with reports at 0 s and 50 s,
    // the timer still fires at 60 s.
    if (exe.states[index].duration) return;
    const int64_t duration_s = exe.conditions[index].duration_s;
    PR_DEBUG("__start_tm_duration_proc delayTime = %lld", (long long)duration_s);
    start_duration(exe, index, duration_s * 1000);
}

void stop_tm_duration_proc(COND_STATE_S& state) {
    if (state.duration) PR_DEBUG("stop_tm_duration_proc");
    state.duration.reset();
}

// --- one condition takes one value

enum class Taken { no, quietly, as_trigger };

// A value of another type than the operand is refused and leaves the state as it was. A plain
// comparison sets the state at once; one with a duration only starts or stops the timer, so its
// report is never a trigger.
Taken take_comparison(RULE_EXE_S& exe, size_t index, const cJSON* dp) {
    const CONDITION_S& cond = exe.conditions[index];
    COND_STATE_S& state = exe.states[index];
    const auto value = rule_value_from_json(dp);
    if (!value || value->index() != cond.dp_exp.operand.index()) {
        PR_ERR("type error tp:%d nxt->type:%d", int(cond.dp_exp.operand.index()), dp->type);
        return Taken::no;
    }
    // `known` is the value from before the rule came into force. A report that only repeats it is
    // no change, unless it is an event, where the same value means that it happened again. The
    // first other value clears it: known "on", then "on" is ignored, "off" is taken, and the next
    // "on" counts.
    if (value == state.known && !cond_is_event(cond)) return Taken::no;
    state.known.reset();
    const bool holds = dp_exp_compare(cond.dp_exp, *value);
    if (cond.trig_tp == TRIG_TP_DP_EXP) {
        cond_state_set(cond, holds, state);
        return cond.is_cond_only_judge ? Taken::quietly : Taken::as_trigger;
    }
    state.stat = CS_INVALID;
    if (holds)
        __start_tm_duration_proc(exe, index);
    else
        stop_tm_duration_proc(state);
    PR_DEBUG("set delay time:%d seconds", int(cond.duration_s));
    return Taken::quietly;
}

Taken take_presence(RULE_EXE_S& exe, size_t index, const cJSON* dp) {
    if (!cJSON_IsBool(dp) && !cJSON_IsString(dp)) {
        PR_ERR("type error nxt->type:%d", dp->type);
        return Taken::no;
    }
    // A sensor may report a boolean or a text; of the texts only "pir" means that somebody is
    // there.
    const bool is_there =
        cJSON_IsString(dp) ? std::string_view(dp->valuestring) == "pir" : cJSON_IsTrue(dp);
    const int64_t duration_s = exe.conditions[index].duration_s;
    COND_STATE_S& state = exe.states[index];
    // Without a duration the condition asks for presence and triggers at once. With one it asks
    // for absence that lasts so long, and only the timer can trigger it.
    if (duration_s == 0) {
        state.stat = is_there ? CS_READY : CS_INVALID;
        return is_there ? Taken::as_trigger : Taken::quietly;
    }
    if (is_there) {
        state.stat = CS_INVALID;
        stop_tm_duration_proc(state);
    } else if (state.stat == CS_INVALID) {
        __start_tm_duration_proc(exe, index);
    } else {
        // The wait is already over. The condition becomes ready again, but quietly: it starts
        // nothing itself, yet a trigger from another condition finds it ready.
        state.stat = CS_READY;
    }
    PR_DEBUG("cond_stat %d, set tmp_val:%d, delay time:%d min", state.stat, is_there,
             int(duration_s / 60));
    return Taken::quietly;
}

Taken take_any_value(RULE_EXE_S& exe, size_t index, const cJSON* dp, RULE_REPORT_S& report) {
    const DP_EXP_S& exp = exe.conditions[index].dp_exp;
    COND_STATE_S& state = exe.states[index];
    // The value is stored before the checks that may refuse the report, so that the next one is
    // compared with the latest value even if this rule doesn't handle it.
    const auto before = std::exchange(state.known, rule_value_from_json(dp));
    const bool is_news = state.known != before || cond_is_event(exe.conditions[index]);
    PR_DEBUG("dp:%d triggerd", exp.dpid);
    if (!multi_check_same(exe.rule->action_set, report.first_group)) {
        PR_DEBUG("this action_set don't handle");
        return Taken::no;
    }
    if (!multi_value_set(exe, exp, dp, is_news)) return Taken::no;
    state.stat = CS_READY;
    return Taken::as_trigger;
}

Taken take(RULE_EXE_S& exe, size_t index, const cJSON* dp, RULE_REPORT_S& report) {
    const TRIG_TP_E trig_tp = exe.conditions[index].trig_tp;
    if (trig_tp == TRIG_TP_DP_REPORT) return take_any_value(exe, index, dp, report);
    if (trig_tp == TRIG_TP_PIR_NONE) return take_presence(exe, index, dp);
    return take_comparison(exe, index, dp);
}

// A gateway rules a report out only if both sides name one and they differ; an empty name on
// either side matches.
bool is_about(const CONDITION_S& cond, const RULE_REPORT_S& report) {
    return cond.watches_dp() && cond.dp_exp.cid == report.dev_id &&
           (report.node_id.empty() || cond.parent_id.empty() || cond.parent_id == report.node_id);
}

// --- the conditions together

// What changes without a report: the time, and the mode of home security.
void bring_up_to_date(RULE_EXE_S& exe) {
    for (size_t i = 0; i < exe.conditions.size(); ++i) {
        const CONDITION_S& cond = exe.conditions[i];
        COND_STATE_S& state = exe.states[i];
        // Going through cond_state_set keeps a time that is still true at CS_EXECUTED, so that
        // judging it repeatedly doesn't make it new, except with STRATEGY_REPEAT.
        if (cond.trig_tp == TRIG_TP_TIMER) cond_state_set(cond, time_point_judge(cond.time), state);
        // The mode can only make its condition false here. Nothing in this loop makes it ready.
        if (cond.trig_tp == TRIG_TP_SPECIAL && state.stat != CS_INVALID &&
            !dp_exp_compare(cond.dp_exp, home_security_get_mode()))
            state.stat = CS_INVALID;
    }
}

// The device may have got its value before the rule came.
bool was_so_before(const CONDITION_S& cond, const COND_STATE_S& state) {
    // Only a plain comparison without any report so far can be filled in from the stored value;
    // after the first report its own state decides.
    if (cond.trig_tp != TRIG_TP_DP_EXP || state.reported || state.stat != CS_INVALID) return false;
    PR_DEBUG("GET INTO");
    const auto value = dp_exp_local_value_get(cond.dp_exp.cid, cond.dp_exp.dpid);
    return value && dp_exp_compare(cond.dp_exp, *value) && !cond_is_event(cond);
}

bool any_is_ready(const RULE_EXE_S& exe) {
    return std::ranges::find(exe.states, CS_READY, &COND_STATE_S::stat) != exe.states.end();
}

bool all_hold(RULE_EXE_S& exe) {
    for (size_t i = 0; i < exe.conditions.size(); ++i) {
        // With a single condition the old value isn't asked, else the rule would run on something
        // that was true all along. With two, a lamp that was on before the rule came lets the
        // opening of a door complete the set.
        if (exe.conditions.size() > 1 && was_so_before(exe.conditions[i], exe.states[i]))
            cond_state_set(exe.conditions[i], true, exe.states[i]);
        if (exe.states[i].stat != CS_INVALID) continue;
        PR_DEBUG("conditon is %d && but idx:%d is not true", int(exe.conditions.size()), int(i));
        return false;
    }
    // All are true by now, but one must be new. If each is CS_EXECUTED, the rule has already run
    // for this very situation.
    if (any_is_ready(exe)) return true;
    PR_DEBUG("conditon is all  CS_EXECUTED");
    return false;
}

bool is_match(RULE_EXE_S& exe, const COND_SET_S& set, std::optional<size_t> trigger) {
    const auto is_ready = [&exe](size_t index) { return exe.states[index].stat == CS_READY; };
    if (set.match_tp == MATCH_ALL) return all_hold(exe);
    // A trigger is judged alone, so another condition that happens to be ready can't make an
    // untrue trigger run the rule.
    if (set.match_tp == MATCH_ANY) return trigger ? is_ready(*trigger) : any_is_ready(exe);
    const auto was_so = [&exe](size_t index) {
        return was_so_before(exe.conditions[index], exe.states[index]);
    };
    const auto holds = [&](size_t index) { return is_ready(index) || was_so(index); };
    // The second half refuses an expression that the old values alone fulfil, as nothing has
    // happened yet. For "A and B" with A true from before and B just reported, the first half is
    // true and the second finds B not old, so the rule runs.
    const bool result =
        scene_linkage_exep_holds(set.exep, holds) && !scene_linkage_exep_holds(set.exep, was_so);
    PR_DEBUG("conditon is user_define. result:%d", result);
    return result;
}

void take_over(RULE_EXE_S& exe, size_t index, const COND_STATE_S& former) {
    COND_STATE_S& state = exe.states[index];
    state.stat = former.stat;
    state.reported = former.reported;
    state.known = former.known;
    if (former.duration) start_duration(exe, index, former.duration_end_ms - plat_now_ms());
}

// "Nobody for an hour" has become "for 30 minutes", and a quiet sensor doesn't say so again.
// Without a while it would mean that somebody is there.
bool only_while_is_new(const CONDITION_S& cond, const RULE_EXE_S& former) {
    // The duration is made equal on a copy, so that any other difference still tells the two
    // apart. A timer that runs in the former rule shows that the wait had begun. The caller then
    // starts the new while in full: 40 minutes into an hour, a change to 30 minutes waits 30 more.
    for (size_t i = 0; i < former.conditions.size(); ++i) {
        CONDITION_S before = former.conditions[i];
        before.duration_s = cond.duration_s;
        if (before == cond && former.states[i].duration) return cond.duration_s > 0;
    }
    return false;
}

}  // namespace

// An equal condition inherits its state, its known value and the rest of its timer. A new one
// notes the device's present value, so that a report which repeats it isn't taken for a change;
// with STRATEGY_REPEAT nothing is noted, and such a report counts.
void conditions_begin(RULE_EXE_S& exe, const RULE_EXE_S* former) {
    for (size_t i = 0; i < exe.conditions.size(); ++i) {
        const CONDITION_S& cond = exe.conditions[i];
        const auto before = former ? former->conditions : std::span<const CONDITION_S>();
        const auto same = std::ranges::find(before, cond);
        if (same != before.end())
            take_over(exe, i, former->states[same - before.begin()]);
        else if (former && only_while_is_new(cond, *former))
            __start_tm_duration_proc(exe, i);
        else if (cond.trig_tp <= TRIG_TP_DP_REPORT && cond.strategy != STRATEGY_REPEAT)
            exe.states[i].known = dp_exp_local_value_get(cond.dp_exp.cid, cond.dp_exp.dpid);
    }
    conditions_end_events(exe);
}

std::vector<COND_MATCH_S> conditions_take_report(RULE_EXE_S& exe, RULE_REPORT_S& report) {
    std::vector<COND_MATCH_S> matches;
    for (size_t index = exe.conditions.size(); index-- > 0;) {
        const CONDITION_S& cond = exe.conditions[index];
        if (!is_about(cond, report)) continue;
        for (const cJSON* dp = report.dps->child; dp; dp = dp->next) {
            if (dp_id_parse(dp->string) != cond.dp_exp.dpid) continue;
            // Read before `take`, which may overwrite CS_EXECUTED.
            const bool had_run = exe.states[index].stat == CS_EXECUTED;
            const Taken taken = take(exe, index, dp, report);
            if (taken == Taken::no) continue;
            exe.states[index].reported = true;
            exe.states[index].is_by_rule = opening_is_by_rule(report.dev_id, cond.dp_exp.dpid);
            if (taken == Taken::as_trigger) matches.push_back({index, dp, had_run});
            break;
        }
    }
    // rule_detect_after takes the first match as the trigger, so a true one has to come before
    // those that became false. Index 0 invalid, 2 and 3 ready gives 2, 3, 0.
    std::ranges::sort(matches, {}, [&exe](const COND_MATCH_S& match) {
        return std::pair(exe.states[match.index].stat != CS_READY, match.index);
    });
    return matches;
}

// "smoke" and "open" are states. A press is the only value there is, or one of several clicks;
// "click" may also be how a device is set to work, but that can be commanded.
bool cond_is_event(const CONDITION_S& cond) {
    const DP_EXP_S& exp = cond.dp_exp;
    if (sf_dp_is_event(exp.cid, exp.dpid)) return true;
    const auto dp = get_dev_dp_cntl(exp.cid, exp.dpid);
    if (!dp) return false;
    const auto& names = dp->schema->names;
    const auto is_click = [](const std::string& name) { return name.find("click") != name.npos; };
    return names.size() == 1 ||
           (dp->dp_desc.mode == DP_MODE_RO && std::ranges::any_of(names, is_click));
}

void conditions_end_events(RULE_EXE_S& exe) {
    if (exe.flow.state == FLOW_DEFERRED) return;
    for (size_t i = 0; i < exe.conditions.size(); ++i)
        if (exe.states[i].stat != CS_INVALID && cond_is_event(exe.conditions[i]))
            exe.states[i].stat = CS_INVALID;
}

// For "above 20" without repeat: 21 makes it ready, the run makes it executed, 22 leaves it so, 19
// makes it invalid, and 21 makes it ready once more. With STRATEGY_REPEAT the 22 would already
// make it ready.
void cond_state_set(const CONDITION_S& cond, bool holds, COND_STATE_S& state) {
    PR_DEBUG("cond:%d strategy:%d curr_stat:%d", holds, cond.strategy, state.stat);
    if (!holds)
        state.stat = CS_INVALID;
    else if (state.stat == CS_INVALID || cond.strategy == STRATEGY_REPEAT)
        state.stat = CS_READY;
    PR_DEBUG("calc cond.and stat:%d", state.stat);
}

// Here CS_EXECUTED counts as true, since the question is not whether something is new. The trigger
// itself must have run the rule; with MATCH_ANY that is enough. The rule must have a condition
// set.
bool cond_set_still_holds(RULE_EXE_S& exe, size_t trigger) {
    bring_up_to_date(exe);
    const COND_SET_S& set = *exe.rule->cond_set;
    const auto holds = [&exe](size_t index) { return exe.states[index].stat != CS_INVALID; };
    if (exe.states[trigger].stat != CS_EXECUTED || !time_cond_judge(set.time_cond)) return false;
    if (set.match_tp == MATCH_EXPR) return scene_linkage_exep_holds(set.exep, holds);
    return set.match_tp == MATCH_ANY ||
           std::ranges::find(exe.states, CS_INVALID, &COND_STATE_S::stat) == exe.states.end();
}

bool cond_set_detect(RULE_EXE_S& exe, std::optional<size_t> trigger) {
    const auto& set = exe.rule->cond_set;
    if (!set) return true;
    // Also outside the window: a point in time at its very end must become false again.
    bring_up_to_date(exe);
    if (!time_cond_judge(set->time_cond)) return false;
    const bool result = is_match(exe, *set, trigger);
    PR_INFO("conditions check finish. result:%s", result ? "true" : "false");
    return result;
}
