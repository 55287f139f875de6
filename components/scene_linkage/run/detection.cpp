/*
 * Decides whether a rule runs at this moment, and starts its actions. rule_detect asks the
 * conditions, the precondition and status conditions, and flow control last; if all agree, it logs
 * the run and marks the ready conditions as executed, so the caller has to follow up with
 * rule_run. Flow control may put a run off: a timer then asks rule_detect again, and the rule runs
 * only if it still passes. rule_detect_after is the way in for changed conditions, and tries to
 * make up for earlier actions when no new run results.
 */
#include "scene_linkage/run/detection.h"

#include <algorithm>

#include "home_security/home_security.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "scene_linkage/run/actions.h"
#include "scene_linkage/run/alarm_rules.h"
#include "scene_linkage/run/exe_log.h"
#include "scene_linkage/run/offline_control.h"
#include "scene_linkage/run/status_conditions.h"
#include "smart_frame/dp_model.h"

namespace {

uint32_t back_offs = 0;  // of all rules

void log_run(const RULE_EXE_S& exe, std::optional<size_t> trigger, int detail) {
    UNI_TM_S now;
    (void)uni_local_time_get(now);  // else 1970, as before the clock is set
    const SCENE_LINKAGE_EXE_LOG_S log = {.rule_id = exe.rule->id,
                                         .attr = uint8_t(exe.rule->linkage_type),
                                         .cond_id = trigger ? int16_t(*trigger) : int16_t{-1},
                                         .detail = detail,
                                         .exe_time = uni_mktime(now)};
    scene_linkage_seq_log_append(log);
    scene_linkage_seq_log_exe_info_print(log);
}

void run_actions(RULE_EXE_S& exe, const char* failure) {
    const int ret = action_set_execute(exe);
    if (ret == 0) return;
    PR_ERR("__action_set_execute error:%d", ret);
    scene_linkage_exe_failure(exe.rule->id, ret, failure);
}

// Without a trigger it is a run that was put off, or the time has come.
RunCause cause_of(const RULE_EXE_S& exe, std::optional<size_t> trigger) {
    const auto is_opening = [](const COND_STATE_S& state) {
        return state.stat == CS_READY && state.is_by_rule;
    };
    const bool is_chained =
        trigger ? exe.states[*trigger].is_by_rule : std::ranges::any_of(exe.states, is_opening);
    return is_chained ? RunCause::opening : RunCause::rule;
}

void count_as_run(RULE_EXE_S& exe) {
    for (COND_STATE_S& state : exe.states)
        if (state.stat == CS_READY) state.stat = CS_EXECUTED;
}

void on_deferral_over(RULE_EXE_S& exe, FLOW_STATE_E next) {
    exe.deferral.reset();
    // The flow state may have moved on while the timer ran; then this run is no longer wanted.
    if (exe.flow.state != FLOW_DEFERRED) return;
    PR_DEBUG("is_once_flow: %d ", next == FLOW_IDLE);
    // "On, on, off" must not end with "on".
    if (actions_are_overruled(exe, exe.asked_ms)) {
        PR_DEBUG("rule %s is overruled", exe.name());
        exe.flow.state = FLOW_IDLE;
        // The run is dropped, but its conditions are used up. Left ready, they could start it
        // after all at the next report.
        return count_as_run(exe);
    }
    // Has to change before rule_detect, which hands it to flow_step. If the run is put off once
    // more, `defer` has set FLOW_DEFERRED by the time of the check below, which then leaves it
    // alone.
    exe.flow.state = next;
    if (rule_detect(exe))
        rule_run(exe);
    else if (exe.flow.state == FLOW_RETRY)
        exe.flow.state = FLOW_IDLE;
}

void defer(RULE_EXE_S& exe, int64_t delay_ms, FLOW_STATE_E next) {
    PR_DEBUG("rule %s delay exe:%d ms", exe.name(), int(delay_ms));
    exe.deferral = rule_timer_start(exe, delay_ms, [next](RULE_EXE_S& its) {
        on_deferral_over(its, next);
        conditions_end_events(its);
    });
    // Only with a timer that really runs: without its callback nothing here would lead out of
    // FLOW_DEFERRED.
    if (exe.deferral) exe.flow.state = FLOW_DEFERRED;
}

// By a DP that nobody can command. Of another gateway's devices we don't know that.
bool is_from_outside(const RULE_EXE_S& exe, std::optional<size_t> trigger) {
    if (!trigger || !exe.conditions[*trigger].watches_dp()) return false;
    const DP_EXP_S& exp = exe.conditions[*trigger].dp_exp;
    const auto dp = get_dev_dp_cntl(exp.cid, exp.dpid);
    return dp && dp->dp_desc.mode == DP_MODE_RO;
}

bool passes_flow_control(RULE_EXE_S& exe, std::optional<size_t> trigger) {
    // Kept in the rule because on_deferral_over needs the time of the request to find out whether
    // the actions have been overruled.
    exe.asked_ms = plat_now_ms();
    const FLOW_VERDICT_S verdict = flow_step(exe.flow, exe.asked_ms, is_from_outside(exe, trigger));
    if (verdict.what == FLOW_VERDICT_S::space) defer(exe, verdict.delay_ms, FLOW_IDLE);
    // The counter is common to all rules and rises each time, so rules that are held back together
    // hand over different numbers.
    if (verdict.what == FLOW_VERDICT_S::back_off)
        defer(exe, flow_back_off_ms(back_offs++), FLOW_RETRY);
    PR_DEBUG("rule %s exe st:%d ", exe.name(), exe.flow.state);
    if (verdict.what == FLOW_VERDICT_S::run) return true;
    // Reached for a run that is only put off as well as for one that is refused.
    scene_linkage_exe_failure(exe.rule->id, LINKAGE_ERR_FLOW_CTRL, "flow ctrl");
    return false;
}

// Beside the conditions.
bool may_run(const SCENE_LINKAGE_S& rule, int& status_index) {
    if (!pre_cond_set_judge(rule.pre_cond_set)) {
        PR_DEBUG("not in right time to exec");
        return false;
    }
    if (!rule.sta_cond_set || sta_conditions_check(*rule.sta_cond_set, status_index)) return true;
    PR_DEBUG("sta cond is not match");
    return false;
}

// A heater that was out of reach when it was to go off would stay on for good, since the rule
// runs again only after its conditions were false.
void make_good(RULE_EXE_S& exe, size_t trigger) {
    // An alarm rule keeps a count of ended alarms. If the count has changed since, its actions are
    // not made up for.
    const bool is_silenced =
        exe.rule->ruleType == RULE_TYPE_ALARM && exe.alarms_ended != home_security_alarms_ended();
    int status_index = -1;
    // Flow control and the run log are left out, since this completes a run that has already been
    // counted.
    if (!is_silenced && cond_set_still_holds(exe, trigger) && !rules_are_stopped() &&
        may_run(*exe.rule, status_index))
        actions_make_good(exe);
}

}  // namespace

bool rule_detect(RULE_EXE_S& exe, std::optional<size_t> trigger) {
    int status_index = -1;
    if (rules_are_stopped() || !cond_set_detect(exe, trigger) || !may_run(*exe.rule, status_index))
        return false;
    PR_NOTICE("condition set is ok,then execute action set. scene:%s, %p", exe.name(),
              static_cast<void*>(&exe));
    // Comes last because it can start a timer and log a failure, which must not happen for a rule
    // that another check turns down.
    if (!passes_flow_control(exe, trigger)) return false;

    if (trigger)
        PR_DEBUG("cond match idx:%d cid:%s dp:%d ", int(*trigger),
                 uni_printable(exe.conditions[*trigger].dp_exp.cid).c_str(),
                 exe.conditions[*trigger].dp_exp.dpid);
    log_run(exe, trigger, status_index);
    // cause_of looks for conditions that are CS_READY, and count_as_run leaves none, so this order
    // matters.
    exe.cause = cause_of(exe, trigger);
    count_as_run(exe);
    return true;
}

bool rule_detect_after(RULE_EXE_S& exe, std::span<const COND_MATCH_S> matches) {
    const size_t trigger = matches.front().index;
    PR_DEBUG("cond stat: %d.", exe.states[trigger].stat);
    const bool is_alarm =
        exe.rule->ruleType == RULE_TYPE_ALARM && exe.states[trigger].stat == CS_READY;
    if (is_alarm && !alarm_rule_take(exe, matches)) return false;
    if (rule_detect(exe, trigger)) return true;
    // Also reached when flow control has held the run back. The trigger is then still CS_READY,
    // and cond_set_still_holds, which wants CS_EXECUTED, lets nothing be made up for.
    make_good(exe, trigger);
    return false;
}

void rule_run(RULE_EXE_S& exe) {
    PR_DEBUG("in work-queue. execute scene:%s begin", exe.name());
    run_actions(exe, "action set execute");
}

void rule_run_as_scene(RULE_EXE_S& exe) {
    PR_DEBUG("Will exe scene:%s.", exe.name());
    if (!cond_set_detect(exe)) return;
    log_run(exe, {}, 0);
    exe.cause = RunCause::person;
    run_actions(exe, "action set execute_2");
}

bool rules_are_stopped() {
    const bool stopped = scene_linkage_offline_exe_cntl_is_stop();
    if (stopped) PR_NOTICE("linkage was stopped");
    return stopped;
}
