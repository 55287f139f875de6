/*
 * Takes requests about rules from any thread, checks them there and posts the work to the rule
 * worker, which changes the index, judges device reports, starts scenes and looks at the timer
 * conditions on a periodic tick. Reports and ticks are handled in two passes: first the rules are
 * judged, then those that passed are run, so that a run can't influence how the others are judged.
 * A result of 0 mostly means that the work is queued, not that it is done. Requests are refused
 * until the init has succeeded.
 */
#include "scene_linkage/run/rule_manager.h"

#include <algorithm>
#include <atomic>
#include <future>
#include <ranges>
#include <set>

#include "gw_cntl/gw_cntl.h"
#include "home_security/home_security.h"
#include "home_security/needs.h"
#include "lan_cluster/lan_cluster.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/rule_gateways.h"
#include "scene_linkage/rule/scene_name.h"
#include "scene_linkage/run/alarm_rules.h"
#include "scene_linkage/run/detection.h"
#include "scene_linkage/run/exe_log.h"
#include "scene_linkage/run/status_conditions.h"
#include "scene_linkage/run/waits.h"
#include "scene_linkage/scene_linkage_base.h"
#include "scene_linkage/store/rule_storage.h"
#include "smart_frame/dp_model.h"

namespace {

// Three ticks a minute, so a tick that comes somewhat late still doesn't skip a minute.
constexpr uint64_t TICK_MS = 20'000;
// 30 ticks of 20 s: the routine messages of the tick come once in 10 minutes.
constexpr uint32_t TICKS_PER_LOG = 30;

// `inited` is atomic because callers read it in their own threads; `ticks` needs no such care.
struct STATE_S {
    std::atomic<bool> inited = false;
    TM_MSG_HANDLE tick;
    uint32_t ticks = 0;  // the worker's
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- on the worker

void put(const SCENE_LINKAGE_PTR& rule) {
    rule_index_put(rule);
    // An id is in force under one type at a time. If a rule "a" arrives for the cluster while the
    // gateway has its own "a", the own one leaves the index, the names and the store. Without a
    // double, the store is not touched here.
    const int other = rule->linkage_type == LINKAGE_OWN ? LINKAGE_CLUSTER : LINKAGE_OWN;
    if (!rule_index_remove(other, rule->id)) return;
    PR_WARN("ruleId:%s also in type:%d. delete", uni_printable(rule->id).c_str(), other);
    LOG_CALL(scene_linkage_name_del(other, rule->id));
    LOG_CALL(scene_linkage_storage_remove(other, rule->id));
}

void remove_others(int linkage_type, const std::vector<SCENE_LINKAGE_PTR>& rules) {
    std::set<std::string> stay;
    for (const SCENE_LINKAGE_PTR& rule : rules) stay.insert(rule->id);
    // The ids are collected first, since a removal changes the list that the span above looks at.
    // With a, b, c in force and b, c, d given, only a goes here: put() must still find the old b
    // and c to pass their state on.
    std::vector<std::string> gone;
    for (const RULE_EXE_PTR& exe : rule_index_all(linkage_type))
        if (!stay.contains(exe->rule->id)) gone.push_back(exe->rule->id);
    for (const std::string& id : gone) (void)rule_index_remove(linkage_type, id);
}

// Owns copies of all its strings, because the caller's views may be gone when the worker gets to
// it.
struct POSTED_REPORT_S {
    std::string dev_id;
    std::string dps;
    std::string node_id;
    int linkage_type;
    bool is_query;
};

// Not how a chime is set. Of another gateway's devices we don't know that.
bool is_alarm(const CONDITION_S& cond) {
    if (cond.dp_exp.operand != RULE_VALUE("alarm") || cond_is_event(cond)) return false;
    const auto dp = get_dev_dp_cntl(cond.dp_exp.cid, cond.dp_exp.dpid);
    // A DP that isn't known here counts as an alarm; a known one has to be read-only.
    return !dp || dp->dp_desc.mode == DP_MODE_RO;
}

// An answer tells how things are, not that anything has happened. But it may be the first word of
// smoke that began while the gateway was off.
void leave_alarms(RULE_EXE_S& exe, std::vector<COND_MATCH_S>& matches) {
    std::erase_if(matches, [&exe](const COND_MATCH_S& match) {
        COND_STAT_E& stat = exe.states[match.index].stat;
        // Only a condition that has become ready could start the rule. One in another state is
        // dropped from the matches with its state unchanged.
        if (stat != CS_READY) return true;
        if (!match.had_run && is_alarm(exe.conditions[match.index])) return false;
        // Marks the condition as holding but used up; if it stayed ready, a later look at the rule
        // could run it for what was merely an answer.
        stat = CS_EXECUTED;
        return true;
    });
}

bool passes(RULE_EXE_S& exe, RULE_REPORT_S& report, bool is_query) {
    // This updates the states of the rule's conditions, so it has to be called for each watching
    // rule, also when another one has already passed.
    std::vector<COND_MATCH_S> matches = conditions_take_report(exe, report);
    if (matches.empty()) {
        PR_DEBUG("No conditon mactch.");
        return false;
    }
    if (is_query) leave_alarms(exe, matches);
    if (!matches.empty()) return rule_detect_after(exe, matches);
    PR_DEBUG("dp is query. no exe");
    return false;
}

void on_report(const POSTED_REPORT_S& posted) {
    const JSON_PTR dps(cJSON_Parse(posted.dps.c_str()));
    if (!cJSON_IsObject(dps.get())) {
        PR_ERR("ty_cJSON_Parse error id:%s dp_cmd:%s", uni_printable(posted.dev_id).c_str(),
               dps_shown(posted.dps).c_str());
        return;
    }
    // The status conditions learn the news first, so that the rules below are judged with it. They
    // get it even if no rule watches the device.
    scene_linkage_sta_cond_dp_report(posted.node_id, posted.dev_id, dps.get());
    const auto rules = rule_index_watching(posted.linkage_type, posted.dev_id);
    if (rules.empty())
        PR_DEBUG("cid:%s don't find scene linkage.", uni_printable(posted.dev_id).c_str());

    // The report borrows the strings and the parsed JSON, which both live until the function
    // returns.
    RULE_REPORT_S report = {posted.dev_id, posted.node_id, dps.get()};
    std::vector<RULE_EXE_S*> passed;
    // From the newest rule to the oldest, which is also the order of the runs.
    for (const RULE_EXE_PTR& exe : rules | std::views::reverse) {
        if (passes(*exe, report, posted.is_query)) passed.push_back(exe.get());
        conditions_end_events(*exe);
    }
    // The plain pointers hold because updates and deletions of rules are jobs of their own on this
    // worker and can't come in between.
    for (RULE_EXE_S* exe : passed) rule_run(*exe);
}

// All times of an hour that the clocks skip come in the minute before it: a valve's "off" at
// 2:40 must not run before its "on" at 2:10.
int due_minute(const RULE_EXE_S* exe) {
    // The shift by one puts the last minute of the day first: 23:59 is 1439 and becomes 0, while
    // 0:00 becomes 1. In the example above, 2:10 gives 131 and 2:40 gives 161, so "on" runs first.
    // With several timers that hold, the earliest counts; with none the result is 1440, behind all
    // real times.
    constexpr int DAY_MIN = 24 * 60;
    int first = DAY_MIN;
    for (size_t i = 0; i < exe->conditions.size(); ++i) {
        const CONDITION_S& cond = exe->conditions[i];
        if (cond.trig_tp == TRIG_TP_TIMER && exe->states[i].stat != CS_INVALID)
            first = std::min(first, (cond.time.minute + 1) % DAY_MIN);  // 23:59 is before 0:00
    }
    return first;
}

void on_tick() {
    // True at the 1st, 31st and 61st tick and so on, so the state is logged right after the start
    // too.
    const bool tell = ++state().ticks % TICKS_PER_LOG == 1;
    if (!rule_time_is_valid()) {
        if (tell) PR_NOTICE("time is not sync");
        return;
    }
    std::vector<RULE_EXE_S*> passed;
    for (const int type : {LINKAGE_OWN, LINKAGE_CLUSTER}) {
        // Every gateway has the cluster's rules, and their time must come only once.
        if (type == LINKAGE_CLUSTER && lan_cluster_role().status != LAN_CLS_ST_MASTER) continue;
        for (const RULE_EXE_PTR& exe : rule_index_all(type) | std::views::reverse) {
            if (!exe->rule->cond_set || !exe->rule->cond_set->has_timer) continue;
            if (tell) PR_DEBUG("linkage:%s has timer. detect", exe->name());
            if (rule_detect(*exe)) passed.push_back(exe.get());
        }
    }
    // The sort is stable: rules of the same minute keep the order in which they passed, the
    // gateway's own before the cluster's, and the newest first within each.
    std::ranges::stable_sort(passed, {}, due_minute);
    for (RULE_EXE_S* exe : passed) rule_run(*exe);
}

void on_scene(const std::string& rule_id) {
    // While the rules are stopped the request ends here without a failure report, unlike one for
    // an unknown id.
    if (rules_are_stopped()) return;
    for (const int type : {LINKAGE_OWN, LINKAGE_CLUSTER})
        if (RULE_EXE_S* exe = rule_index_find(type, rule_id)) return rule_run_as_scene(*exe);
    PR_ERR("not found exe scene:%s.", uni_printable(rule_id).c_str());
    scene_linkage_exe_failure(rule_id, LINKAGE_ERR_NO_RULE, "not found exe scene");
}

// --- in the caller's thread

bool is_up() {
    if (!state().inited) PR_ERR("module uninit");
    return state().inited;
}

int post_change(int linkage_type, std::span<const SCENE_LINKAGE_PTR> rules,
                std::function<void()> change) {
    // One null rule, or one of another type, makes post_change() refuse the whole list, so a
    // change is never applied in part for that reason.
    const auto fits = [&](const auto& rule) { return rule && rule->linkage_type == linkage_type; };
    if (!is_up()) return OPRT_INVALID_PARM;
    if (!linkage_type_is_valid(linkage_type) || !std::ranges::all_of(rules, fits)) {
        PR_ERR("param is invalid");
        return OPRT_INVALID_PARM;
    }
    // The notice follows the change in the same job, so whoever it reaches finds the index already
    // updated.
    return scene_linkage_post([change = std::move(change)] {
        change();
        scene_linkage_name_id_update_notify();
    });
}

}  // namespace

int scene_linkage_rule_exe_init() {
    STATE_S& st = state();
    if (st.inited) {
        PR_DEBUG("already init");
        return 0;
    }
    // A failure here doesn't stop the init; it only leaves out the log line.
    if (const std::string id = get_gw_dev_id(); scene_linkage_gw_vid_set(id) == 0)
        PR_DEBUG("set vid %s", id.c_str());

    const GW_THRD_POOL_HDL worker = scene_linkage_base_pool_get();
    if (const int ret = gw_thread_pool_cr_tm_msg_hand(worker, on_tick, st.tick); ret != 0) {
        PR_ERR("gw_thread_pool_cr_tm_msg_hand fail %d", ret);
        return ret;
    }
    if (const int ret = gw_thread_pool_start_tm_msg(worker, st.tick, TICK_MS, TIMER_CYCLE)) {
        PR_ERR("gw_thread_pool_start_tm_msg fail %d", ret);
        return ret;
    }
    // Else the waits look for themselves when they end.
    home_security_set_alarm_end_cb([] { (void)scene_linkage_post_first(rule_waits_end_alarm); });
    // Set last: after a failure above it stays false, requests are still refused, and the init can
    // be called again.
    st.inited = true;
    return 0;
}

bool scene_linkage_rule_exe_is_init() {
    return state().inited;
}

int scene_linkage_rule_update_single(SCENE_LINKAGE_PTR rule, int linkage_type) {
    // `rule` may be null at this point; post_change() refuses it afterwards.
    PR_DEBUG("scene_linkage_rule_update_single, rule_type[%d] id[%s]", linkage_type,
             rule ? uni_printable(rule->id).c_str() : "");
    return post_change(linkage_type, {&rule, 1}, [rule] { put(rule); });
}

int scene_linkage_rule_update_all(std::vector<SCENE_LINKAGE_PTR> rules, int linkage_type) {
    PR_DEBUG("scene_linkage_rule_update_all, rule_type[%d] num[%d]", linkage_type,
             int(rules.size()));
    // The list is copied into the job and not moved, as post_change() still has to check the
    // original through its span. An empty list removes all rules of the type. The last of the list
    // ends up as the newest.
    return post_change(linkage_type, rules, [rules, linkage_type] {
        remove_others(linkage_type, rules);
        for (const SCENE_LINKAGE_PTR& rule : rules) put(rule);
    });
}

int scene_linkage_rule_delete_single(std::string_view rule_id, int linkage_type) {
    PR_DEBUG("scene_linkage_rule_delete_single, rule_type[%d] id[%s]", linkage_type,
             uni_printable(rule_id).c_str());
    // An id that isn't in force is no error for the caller, who has its result before the worker
    // looks. The rule leaves the index only; nothing is deleted from the store here.
    return post_change(linkage_type, {}, [id = std::string(rule_id), linkage_type] {
        if (!rule_index_remove(linkage_type, id))
            PR_DEBUG("rule %s type %d no exist", uni_printable(id).c_str(), linkage_type);
    });
}

int scene_linkage_rule_delete_all(int linkage_type) {
    PR_DEBUG("scene_linkage_rule_delete_all, rule_type[%d]", linkage_type);
    return post_change(linkage_type, {}, [linkage_type] { rule_index_clear(linkage_type); });
}

int scene_linkage_rule_drop_waits() {
    return is_up() ? scene_linkage_post(rule_waits_drop) : OPRT_INVALID_PARM;
}

int scene_linkage_rule_dp_detect(std::string_view dev_id, std::string_view dps,
                                 std::string_view node_id, int linkage_type, bool is_query) {
    if (!is_up() || !linkage_type_is_valid(linkage_type)) return OPRT_INVALID_PARM;
    POSTED_REPORT_S report = {std::string(dev_id), std::string(dps), std::string(node_id),
                              linkage_type, is_query};
    // The JSON is parsed on the worker, so malformed `dps` still give 0 here and show up only in
    // the log.
    const int ret = scene_linkage_post([report = std::move(report)] { on_report(report); });
    if (ret != 0) scene_linkage_seq_log_err({}, LINKAGE_ERR_OF_RUN, ret, "gw thread pool post");
    return ret;
}

int scene_linkage_rule_scene_execute(std::string_view rule_id) {
    if (!is_up()) {
        scene_linkage_exe_failure(rule_id, LINKAGE_ERR_UNINIT, "module uninit");
        return OPRT_INVALID_PARM;
    }
    // The caller's 0 can't tell whether the scene exists, so failures are also reported under the
    // rule's id: here if the post fails, and in on_scene() if the id is unknown.
    const int ret = scene_linkage_post([id = std::string(rule_id)] { on_scene(id); });
    if (ret != 0) scene_linkage_exe_failure(rule_id, LINKAGE_ERR_POST, "gw thread pool post_3");
    return ret;
}

int secne_linkage_parse_alarm(std::string_view mode, std::vector<std::string>& dev_ids) {
    if (!is_up()) return OPRT_INVALID_PARM;
    // The worker must not wait for a job in its own queue, since nobody would be left to run it.
    // It looks directly.
    if (scene_linkage_is_worker()) {
        PR_DEBUG("run in same thread");
        dev_ids = alarm_rules_open_devices(mode);
        return 0;
    }
    // Shared, because a promise can't be copied, and a job held in a std::function has to be
    // copyable.
    const auto answer = std::make_shared<std::promise<std::vector<std::string>>>();
    auto found = answer->get_future();
    // `mode` is captured as a view of the caller's text. That holds because get() below blocks
    // until the worker has read it; with a timeout there, the job would need its own copy.
    const int ret = scene_linkage_post_first(
        [answer, mode] { answer->set_value(alarm_rules_open_devices(mode)); });
    // Here `dev_ids` is left as the caller passed it.
    if (ret != 0) return ret;
    PR_DEBUG("wait parse alarm.");
    dev_ids = found.get();
    PR_DEBUG("wait parse alarm over, ret:%d", 0);
    return 0;
}
