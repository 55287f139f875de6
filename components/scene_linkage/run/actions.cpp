/*
 * Carries out the actions of a rule one after another and picks the walk up again behind a wait.
 * action_set_execute starts at the first action; walk filters each one, looks its type up in KINDS
 * and calls the function there, which either goes on or ends the walk with a result. A delay
 * normally ends it by starting a wait, and actions_go_on later resumes at the next action. WALK_S
 * holds what one walk must remember, and its chain of callers reveals rules that trigger each
 * other. The last functions judge, repeat or withdraw commands of an earlier run.
 */
#include "scene_linkage/run/actions.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <utility>

#include "group_scene/group_scene_cmd.h"
#include "gw_cntl/gw_cntl.h"
#include "home_security/home_security.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/alarm_rules.h"
#include "scene_linkage/run/conditions.h"
#include "scene_linkage/run/exe_log.h"
#include "scene_linkage/run/lan_hooks.h"
#include "scene_linkage/run/multi_control.h"
#include "scene_linkage/run/rule_dp_commands.h"
#include "scene_linkage/run/waits.h"
#include "smart_frame/dp_reliable.h"
#include "svc_gw_base/needs.h"

namespace {

constexpr uint32_t PAUSE_MS = 30;
constexpr uint32_t GROUP_PAUSE_MS = 200;

using SCENE_NUMBERS = std::pair<long, long>;  // group, scene

// One run's way through its rule's actions.
struct WALK_S {
    RULE_RUN_S run;
    const size_t first;
    // Points into the stack frame of the calling walk, which lasts because a triggered rule is
    // walked before that call returns.
    const WALK_S* const caller;  // whose action has triggered this rule
    // This and index are initialised from run and first, so those must stay declared above them.
    RULE_EXE_S& exe = *run.exe;
    size_t index = first;
    std::optional<DP_VALUES> begun = {};  // what was commanded in front of the wait
    // A local scene stands once for each of its devices, and runs once.
    std::optional<SCENE_NUMBERS> first_scene = {};
    std::set<std::pair<std::string, SCENE_NUMBERS>> lan_scenes = {};

    int place() const { return int(index); }  // for the log
};

// None: on to the next action. Else the walk ends with this result.
using END = std::optional<int>;
constexpr END GO_ON = std::nullopt;

int walk(const RULE_RUN_S& run, size_t first, const WALK_S* caller);

// --- commands

void send(const ACTION_S& action, JSON_PTR cmd) {
    (void)scene_linkage_dp_cmd_send(DP_CMD_AUTOMATION, std::move(cmd), action.check);  // logs
}

void send_to_owner(const WALK_S& at, const ACTION_S& action, const std::string& cmd) {
    PR_DEBUG("action<%d> is dp cmd:%s", at.place(), json_shown(cmd).c_str());
    if (lan_command_runs_here(action, cmd)) send(action, JSON_PTR(cJSON_Parse(cmd.c_str())));
}

void run_local_scene(WALK_S& at, const ACTION_S& action, const LOCAL_SCENE_S& scene) {
    // Compared as numbers, so "07" and "7" are the same scene.
    const SCENE_NUMBERS numbers = {std::strtol(scene.gid.c_str(), nullptr, 10),
                                   std::strtol(scene.sid.c_str(), nullptr, 10)};
    // Comes before the hook, so a scene that stands here for several devices of one parent is
    // offered to it once.
    if (!action.parent_id.empty() && !at.lan_scenes.emplace(action.parent_id, numbers).second) {
        PR_DEBUG("The same of gwid[%s] gid[%ld] sid[%ld] in one scence, don't send.",
                 uni_printable(action.parent_id).c_str(), numbers.first, numbers.second);
        return;
    }
    if (!lan_action_runs_here(LanHook::scene, action)) return;
    if (at.first_scene == numbers) {
        PR_DEBUG("The same of gid and sid in one scence, don't send.");
        return;
    }
    if (!at.first_scene) at.first_scene = numbers;
    PR_DEBUG("action<%d> is scene gid:%s sid:%s", at.place(), uni_printable(scene.gid).c_str(),
             uni_printable(scene.sid).c_str());
    LOG_CALL(group_scene_exec_local_scene(scene.gid, scene.sid));
}

bool is_lock(const std::string& cid) {
    constexpr uint8_t CATEGORY_LOCK = 9;
    const DEV_IF_PTR dev = rori_iot_get_dev_if(cid);
    // The category is the second lowest byte of uddd: 0x0901 gives 9. A null device counts as no
    // lock.
    return dev && uint8_t(dev->uddd >> 8) == CATEGORY_LOCK;
}

END run_dp_issue(WALK_S& at, const ACTION_S& action) {
    if (action.scene)
        run_local_scene(at, action, *action.scene);
    else
        send_to_owner(at, action, action.command);
    return GO_ON;
}

END run_group_issue(WALK_S&, const ACTION_S& action) {
    PR_DEBUG("action is group cmd:%s", json_shown(action.command).c_str());
    send(action, JSON_PTR(cJSON_Parse(action.command.c_str())));
    return GO_ON;
}

END run_toggle(WALK_S&, const ACTION_S& action) {
    (void)scene_linkage_toggle(DP_CMD_AUTOMATION, action.cid, action.dpid, action.check);  // logs
    return GO_ON;
}

END run_dp_step(WALK_S&, const ACTION_S& action) {
    const DP_STEP_S by = scene_linkage_step_amount(action.step);
    (void)scene_linkage_dp_step(DP_CMD_AUTOMATION, action.cid, action.dpid, by, action.check);
    return GO_ON;
}

// The first member serves all.
END run_multi_control(WALK_S& at, const ACTION_S&) {
    // The loop below goes through the whole set from index 0, and the 0 returned at the end keeps
    // walk from serving the other members again.
    const ACTION_SET_S& actions = at.exe.rule->action_set;
    if (actions.front().type != ACT_MULTI_CONTROL_GROUP) {
        PR_ERR("multi action have other ac_tp:%d.", actions.front().type);
        return OPRT_COM_ERROR;
    }
    for (at.index = 0; at.index < actions.size(); ++at.index) {
        const JSON_PTR cmd = multi_command(at.exe, actions[at.index]);
        if (!cmd) continue;
        send_to_owner(at, actions[at.index], json_text(cmd));
        tal_system_sleep(PAUSE_MS);
    }
    tal_system_sleep(GROUP_PAUSE_MS);
    return 0;
}

// --- other rules, and the alarm

// Rules may trigger each other in a circle, which only a delay makes harmless.
bool is_under_way(const RULE_EXE_S& exe, const WALK_S* at) {
    // If A triggers B and B triggers A, the chain from B's walk leads to A's, which began at 0, so
    // A is skipped. A walk that was resumed behind a wait has first above 0 and doesn't count.
    for (; at; at = at->caller)
        if (&at->exe == &exe && at->first == 0) return true;
    return false;
}

END run_rule_trigger(WALK_S& at, const ACTION_S& action) {
    PR_DEBUG("action<%d> is rule:%s . begin to execute scene", at.place(),
             uni_printable(action.rule_id).c_str());
    RULE_EXE_S* other = rule_index_find(LINKAGE_OWN, action.rule_id);
    if (!other && !action.parent_id.empty())
        other = rule_index_find(LINKAGE_CLUSTER, action.rule_id);
    if (!other) return GO_ON;
    if (is_under_way(*other, &at)) {
        PR_WARN("rule %s triggers itself, skipped", other->name());
        return GO_ON;
    }
    // A lambda, so that the run begins only once cond_set_detect has said yes. If the other rule
    // starts a wait, its walk returns and this one goes on without waiting for it.
    const auto go = [&] { return walk(rule_run_begin(*other, at.run.cause), 0, &at); };
    if (const int ret = cond_set_detect(*other) ? go() : 0)
        PR_ERR("__action_set_execute error:%d id:%s", ret, other->name());
    PR_DEBUG("action<%d> rule<%s> execute finish", at.place(), other->name());
    return GO_ON;
}

// The other gateways follow only a mode that somebody has set. A schedule has no device.
std::string armed_by(const RULE_EXE_S& exe) {
    for (const CONDITION_S& cond : exe.conditions)
        if (!cond.dp_exp.cid.empty()) return cond.dp_exp.cid;
    return get_gw_dev_id();
}

END run_armed_state(WALK_S& at, const ACTION_S& action) {
    if (at.exe.conditions.empty()) return GO_ON;
    const std::string mode = std::to_string(action.mode);
    const std::string origin = armed_by(at.exe);
    PR_DEBUG("set secure mode:%s,node_id:%s", mode.c_str(), uni_printable(origin).c_str());
    // During an alarm only disarming goes through.
    if (mode != SECURITY_DISARMED && home_security_get_alarm_status() != 0)
        PR_WARN("Alarming, don't set dev mode.\n");
    else
        LOG_CALL(rori_iot_home_security_set(mode, origin));
    return GO_ON;
}

// --- delays

// An alarm rule gives time to disarm in front of the first thing that it has not begun yet.
// "Siren on, 3 minutes, siren off" has no such wait.
bool is_time_to_disarm(const SCENE_LINKAGE_S& rule, size_t place) {
    if (rule.ruleType != RULE_TYPE_ALARM) return false;
    const std::span<const ACTION_S> actions = rule.action_set;
    // Only the data point counts, not its value: behind "siren on" a "siren off" is nothing new,
    // while a light not commanded before the wait is. What opens something is new in any case.
    const auto is_new_behind = [&actions](size_t wait) {
        const auto begun = dps_of(actions.first(wait));
        const auto is_new = [&begun](const auto& dp) { return !begun.contains(dp.first); };
        return std::ranges::any_of(actions.subspan(wait), [&is_new](const ACTION_S& action) {
            const COMMANDS_S commands = commands_of(action);
            return commands.is_open || std::ranges::any_of(commands.dps, is_new);
        });
    };
    // An earlier delay that had something new behind it was already the time to disarm, so a later
    // one is an ordinary wait.
    for (size_t i = 0; i < place; ++i)
        if (actions[i].delay_ms > 0 && is_new_behind(i)) return false;
    return is_new_behind(place);
}

// There is one for the whole home, and none once it is over or the alarm is on.
END give_time_to_disarm(WALK_S& at, int64_t delay_ms) {
    if (home_security_get_alarm_status() == 1) {
        PR_DEBUG("Home is waring...");
        return GO_ON;
    }
    const int status = home_security_get_alarm_delay_status();
    if (status == ALARM_DELAY_OVER) {
        PR_DEBUG("delay is did, alarm.");
        return GO_ON;
    }
    // This rule is waiting already, and that wait will lead to the actions behind, so this walk
    // ends.
    if (rule_waits_to_disarm(at.exe)) {
        PR_DEBUG("delay is doing, don't delay.");
        return 0;
    }
    // Joins the delay that is already running: with 12 s of it left, this rule waits 12 s,
    // whatever its own delay_ms says.
    if (status == ALARM_DELAY_RUNNING)
        return rule_wait_start(at.run, at.index, home_security_alarm_delay_left_ms(), true);
    // The common delay must have started before the rule waits for it; if that fails, the walk
    // ends with the error and the actions behind are lost.
    const int ret = home_security_alarm_delay_start(delay_ms, alarm_rule_mode(at.exe));
    if (ret == 0) return rule_wait_start(at.run, at.index, delay_ms, true);
    PR_ERR("sys_add_timer error, op_ret:%d.", ret);
    return ret;
}

END run_delay(WALK_S& at, const ACTION_S& action) {
    PR_DEBUG("action<%d> is sleep:%lld", at.place(), (long long)action.delay_ms);
    if (action.delay_ms == 0) {
        PR_DEBUG("delay time is 0");
        return GO_ON;
    }
    // Comes before the flags of at.run are read, which it may change.
    rule_run_check_alarm(at.run, at.index);
    if (at.run.is_hurried) {
        // The wait is left out, but what lies behind is still filtered by wanted_part as if it had
        // taken place.
        at.begun = rule_run_begun(at.run, at.index);
        return GO_ON;
    }
    if (!at.run.called_off && is_time_to_disarm(*at.exe.rule, at.index))
        return give_time_to_disarm(at, action.delay_ms);
    return rule_wait_start(at.run, at.index, action.delay_ms, false);
}

// Behind a wait, what nobody wants any more is left out.
std::optional<ACTION_S> wanted_part(const WALK_S& at, const ACTION_S& action) {
    if (!at.begun) return action;
    const COMMANDS_S commands = commands_of(action);
    if (at.run.called_off && commands.is_open) return std::nullopt;
    // The lambda says true for a data point that is to be left out.
    return action_without(action, [&](const auto& dp) {
        const auto begun = at.begun->find(dp.first);
        // Not commanded in front of the wait: it is left out just when the run has been called
        // off.
        if (begun == at.begun->end()) return at.run.called_off.has_value();
        if (!commands.gives_values) return false;
        const bool begins_again = dp.second == begun->second;
        // With the siren begun as "true", a second "true" is dropped after calling off, while a
        // "false" gets as far as rule_waits_to_give.
        if (begins_again && at.run.called_off) return true;
        // An alarm leaves its "on" to nobody: a siren may have ended by itself.
        const bool is_alarm = at.exe.rule->ruleType == RULE_TYPE_ALARM;
        if (begins_again && is_alarm && dp.second != "false") return false;
        return rule_waits_to_give(at.run, dp.first);
    });
}

// --- the walk

struct KIND_S {
    ACTION_TYPE_E type;
    const char* name;
    END (*run)(WALK_S& at, const ACTION_S& action);
    LanHook hook = LanHook::none;  // is offered the whole action first
};

// A type without a row is skipped by walk. The rows for dp issue and multi. have no hook because
// their functions ask for each command or scene themselves.
constexpr KIND_S KINDS[] = {
    {ACT_DP_ISSUE, "dp issue", run_dp_issue},
    {ACT_RULE_TRIGGER, "rule", run_rule_trigger, LanHook::rule_trigger},
    {ACT_DELAY, "delay", run_delay},
    {ACT_MULTI_CONTROL_GROUP, "multi.", run_multi_control},
    {ACT_TOGGLE, "toggle.", run_toggle, LanHook::toggle},
    {ACT_ARMED_STATE, "secure mode", run_armed_state},
    {ACT_DP_STEP, "dpstep.", run_dp_step, LanHook::dp_step},
    {ACT_DEVICE_GROUP_DP_ISSUE, "group", run_group_issue, LanHook::group},
};

int walk(const RULE_RUN_S& run, size_t first, const WALK_S* caller) {
    WALK_S at = {run, first, caller};
    // A resumed walk starts with a fresh WALK_S, so what was commanded in front of the wait at
    // first - 1 is fetched again.
    if (first > 0) at.begun = rule_run_begun(run, first - 1);
    for (const ACTION_SET_S& all = at.exe.rule->action_set; at.index < all.size(); ++at.index) {
        auto action = wanted_part(at, all[at.index]);
        // Judged after the filter, on what is left to send; either step can leave nothing, and
        // then the pause is skipped too.
        if (action) action = openings_check(*action, at.run.cause);
        const auto kind = std::ranges::find(KINDS, all[at.index].type, &KIND_S::type);
        if (!action || kind == std::end(KINDS)) continue;
        PR_DEBUG("action<%d> is %s", at.place(), kind->name);
        if (lan_action_runs_here(kind->hook, *action))
            if (const END end = kind->run(at, *action)) return *end;
        tal_system_sleep(PAUSE_MS);
    }
    return 0;
}

}  // namespace

int action_set_execute(RULE_EXE_S& exe) {
    return walk(rule_run_begin(exe, exe.cause), 0, nullptr);
}

bool actions_are_overruled(const RULE_EXE_S& exe, int64_t since_ms) {
    for (const ACTION_S& action : exe.rule->action_set) {
        if (action.delay_ms > 0) break;  // the values behind it are for later
        if (!commands_of(action).gives_values) continue;
        const JSON_PTR cmd(cJSON_Parse(action.command.c_str()));
        if (dp_reliable_is_overruled(cmd.get(), since_ms)) return true;
    }
    return false;
}

void actions_make_good(const RULE_EXE_S& exe) {
    for (const ACTION_S& action : exe.rule->action_set) {
        // Toggles and steps are not repeated, as a second one would change the device again.
        if (action.type != ACT_DP_ISSUE || action.scene || is_lock(action.cid)) continue;
        JSON_PTR missed = dp_reliable_missed(JSON_PTR(cJSON_Parse(action.command.c_str())).get());
        if (!missed) continue;
        PR_DEBUG("rule %s once more:%s", exe.name(), json_shown(json_text(missed)).c_str());
        send(action, std::move(missed));
        tal_system_sleep(PAUSE_MS);
    }
}

// Not what the rule ends with, nor what another alarm has begun too.
void actions_take_back(const RULE_EXE_S& exe) {
    const DP_VALUES begun = dps_of(exe.rule->action_set);
    // If begun holds "true" and the rule later gives "false", the "true" is taken back and the
    // "false" differs and stays. at() relies on dps_of having covered the same whole set.
    const auto is_wanted = [&begun](const auto& dp) {
        return begun.at(dp.first) != dp.second || alarm_waits_to_give(dp.first);
    };
    for (const ACTION_S& action : exe.rule->action_set) {
        if (action.type != ACT_DP_ISSUE || action.scene) continue;
        if (const auto first = action_without(action, is_wanted))
            dp_reliable_take_back(JSON_PTR(cJSON_Parse(first->command.c_str())));
    }
}

void actions_go_on(const RULE_RUN_S& run, size_t place) {
    PR_DEBUG("delay_action_set.action_set:%s. index:%d.", run.exe->name(), int(place));
    RULE_RUN_S rest = run;
    rule_run_check_alarm(rest, place);
    // place is the wait itself, so the walk starts one behind it; after a wait at the very end
    // nothing is left and the result is 0. There is no calling walk here, so an error is reported
    // at once.
    if (const int ret = walk(rest, place + 1, nullptr); ret != 0)
        scene_linkage_exe_failure(run.exe->rule->id, ret, "action set execute");
}
