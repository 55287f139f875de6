#include "scene_linkage/run/waits.h"

#include <algorithm>
#include <list>

#include "home_security/home_security.h"
#include "scene_linkage/run/actions.h"
#include "scene_linkage/run/alarm_rules.h"
#include "scene_linkage/run/exe_log.h"
#include "scene_linkage/scene_linkage_base.h"

namespace {

constexpr size_t WAITS_MAX = 1000;

struct WAIT_S {
    RULE_RUN_S run;
    size_t place;
    bool is_to_disarm;
    RULE_TIMER timer;
};

std::list<WAIT_S>& waits() {
    static auto* all = new std::list<WAIT_S>;
    return *all;
}

void end(std::list<WAIT_S>::iterator wait) {
    const WAIT_S ended = std::move(*wait);
    waits().erase(wait);
    actions_go_on(ended.run, ended.place);
}

bool is_alarm(const RULE_RUN_S& run) {
    return run.exe->rule->ruleType == RULE_TYPE_ALARM;
}

std::string last_value(std::span<const ACTION_S> actions, const DP_TARGET_S& dp) {
    std::string last;
    for (const ACTION_S& action : actions) {
        const DP_VALUES dps = commands_of(action).dps;
        if (const auto found = dps.find(dp); found != dps.end()) last = found->second;
    }
    return last;
}

// Whoever disarms calls alarms off, and what is called off only ends what it has begun.
bool will_give(const WAIT_S& wait, const DP_TARGET_S& dp) {
    const RULE_RUN_S& run = wait.run;
    const DP_VALUES begun = rule_run_begun(run, wait.place);
    const auto first = begun.find(dp);
    if (first == begun.end() && (run.called_off || is_alarm(run))) return false;
    const std::span<const ACTION_S> actions = run.exe->rule->action_set;
    const bool is_pause = is_alarm(run) && first->second != "false" &&
                          last_value(actions.first(wait.place), dp) == "false";
    if (is_pause) return false;
    return std::ranges::any_of(actions.subspan(wait.place), [&](const ACTION_S& action) {
        const COMMANDS_S commands = commands_of(action);
        const auto next = commands.dps.find(dp);
        return commands.gives_values && next != commands.dps.end() &&
               !(run.called_off && next->second == first->second);
    });
}

}  // namespace

RULE_RUN_S rule_run_begin(RULE_EXE_S& exe, RunCause cause) {
    static uint64_t runs = 0;
    exe.alarms_ended = home_security_alarms_ended();
    return {exe.shared_from_this(), ++runs, exe.alarms_ended, cause};
}

DP_VALUES rule_run_begun(const RULE_RUN_S& run, size_t place) {
    const std::span<const ACTION_S> actions = run.exe->rule->action_set;
    DP_VALUES begun = dps_of(actions.first(run.called_off.value_or(place)));
    if (!run.called_off) return begun;
    for (const CONDITION_S& cond : run.exe->conditions) {
        const DP_TARGET_S dp = {cond.dp_exp.cid, cond.dp_exp.dpid};
        if (cond.dp_exp.operand == RULE_VALUE(true) && last_value(actions, dp) == "false")
            begun.insert({dp, "true"});
    }
    return begun;
}

void rule_run_check_alarm(RULE_RUN_S& run, size_t place) {
    if (!is_alarm(run)) return;
    if (run.alarms_ended == home_security_alarms_ended()) return;
    if (!run.called_off) run.called_off = place;
    run.is_hurried = alarm_rule_asks_for_mode(*run.exe);
}

int rule_wait_start(const RULE_RUN_S& run, size_t place, int64_t delay_ms, bool is_to_disarm) {
    if (waits().size() >= WAITS_MAX) return LINKAGE_ERR_POST;
    const auto wait = waits().insert(waits().end(), WAIT_S{run, place, is_to_disarm});
    wait->timer = scene_linkage_timer_start(delay_ms, [wait] { end(wait); });
    if (wait->timer) return 0;
    waits().erase(wait);
    return OPRT_COM_ERROR;
}

bool rule_waits_to_disarm(const RULE_EXE_S& exe) {
    return std::ranges::any_of(waits(), [&exe](const WAIT_S& wait) {
        return wait.is_to_disarm && !wait.run.called_off && wait.run.exe.get() == &exe;
    });
}

bool alarm_waits_to_give(const DP_TARGET_S& dp) {
    return std::ranges::any_of(
        waits(), [&dp](const WAIT_S& wait) { return is_alarm(wait.run) && will_give(wait, dp); });
}

bool rule_waits_to_give(const RULE_RUN_S& than, const DP_TARGET_S& dp) {
    if (is_alarm(than)) return alarm_waits_to_give(dp);
    return std::ranges::any_of(waits(), [&](const WAIT_S& wait) {
        return wait.run.number > than.number && wait.run.exe->rule->id == than.exe->rule->id &&
               will_give(wait, dp);
    });
}

void rule_waits_call_off(const RULE_EXE_S& exe) {
    for (WAIT_S& wait : waits())
        if (wait.run.exe.get() == &exe && !wait.run.called_off) wait.run.called_off = wait.place;
}

void rule_waits_end_alarm() {
    std::list<WAIT_S> hurried;
    for (auto wait = waits().begin(); wait != waits().end();) {
        const auto next = std::next(wait);
        rule_run_check_alarm(wait->run, wait->place);
        if (wait->run.is_hurried) hurried.splice(hurried.end(), waits(), wait);
        wait = next;
    }
    for (const int type : {LINKAGE_OWN, LINKAGE_CLUSTER})
        for (const RULE_EXE_PTR& exe : rule_index_all(type))
            if (exe->rule->ruleType == RULE_TYPE_ALARM && alarm_rule_asks_for_mode(*exe))
                actions_take_back(*exe);
    for (const WAIT_S& wait : hurried) actions_go_on(wait.run, wait.place);
}

void rule_waits_drop() {
    waits().clear();
}
