/*
 * Keeps the home's mode, countdowns and alarm in one process-wide state and changes it in turns.
 * security_turn() takes the turn lock, loads the record if need be, lets its caller move the state
 * through a SecurityEvent, then copies the result for readers, writes, reports and sets the timer.
 * Hooks, the alarm-end callback and the cluster are told after the lock is freed. Questions go
 * through ask() to the copy, which has a lock of its own; where both locks are needed, the turn
 * lock comes first. The rules are asked before a turn, and timer work and cluster messages reach
 * it by way of a queue.
 */
#include "home_security/home_security.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "home_security/delay_times.h"
#include "home_security/home_security_mq.h"
#include "home_security/needs.h"
#include "home_security/security_records.h"
#include "home_security/security_report.h"
#include "home_security/security_turn.h"
#include "runtime/job_thread.h"
#include "runtime/json_ptr.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/own_queue.h"
#include "runtime/plat_clock.h"
#include "runtime/queue_timer.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_report.h"

namespace {

constexpr char VERSION[] = "1.0.1";
constexpr uint32_t FIRST_SYNC_MS = 100;
// Also the wait before the timer tries again to queue its work.
constexpr int64_t RETRY_MS = 1000;
constexpr int32_t ARM_AGAIN_MIN_S = 60;  // after a start; by then it is known what is open

// What the disk has still to get.
struct UNSAVED_S {
    SECURITY_RECORD_S record;
    // Unset: the list has no change to write. An empty list is a value of its own, and is what a
    // reset writes.
    std::optional<std::vector<std::string>> ignored;
    // On the clock of plat_now_ms(). 0 has passed already, so a new note is written in the turn
    // that makes it; a failed write moves it ahead.
    int64_t due_ms = 0;
};

// What questions are answered from.
struct SHOWN_S {
    std::string mode = std::string(SECURITY_DISARMED);
    std::vector<std::string> ignored = {};
    bool is_arming = false;
    int alarm_status = 0;
    int alarm_delay = ALARM_DELAY_IDLE;
    // An end, not a duration: the time left is worked out when somebody asks.
    int64_t alarm_delay_end_ms = 0;
    uint32_t alarms_ended = 0;
    MODE_GIVEN_S given = {};
};

void on_timer();

struct STATE_S {
    const JobThread worker{THREAD_POOL_TYPE_NORMAL, "home_sec"};
    // Declared after `worker`, whose handle it needs: members are built in the order of their
    // declaration.
    QueueTimer timer{worker.handle(), on_timer};  // of both countdowns and of a write that failed
    std::atomic<bool> started = false;
    // Atomic, as ask() reads it without the turn lock.
    std::atomic<bool> loaded = false;  // the disk has nothing to say any more

    std::mutex change_mtx;  // one turn: the event, its writes, its reports; before `mtx`
    SECURITY_S security;
    std::optional<UNSAVED_S> unsaved;

    std::mutex mtx;  // guards `shown`
    SHOWN_S shown;

    Listener<std::function<void()>> alarm_end;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- within a turn

void show(STATE_S& st) {
    const SECURITY_S& now = st.security;
    // Filled by position, so the order must be that of SHOWN_S. The copy is made before the lock
    // and outlives it: after the swap the old texts are freed with `mtx` released, and readers
    // wait for no allocation.
    SHOWN_S shown = {now.mode,         now.ignored,     now.arm_countdown.has_value(),
                     now.alarm_status, now.alarm_delay, now.alarm_delay_end_ms,
                     now.alarms_ended, now.given};
    const std::lock_guard lock(st.mtx);
    std::swap(st.shown, shown);
}

// A run that comes too early, or for nothing, does no harm.
void set_timer(STATE_S& st) {
    // The earlier of the next countdown's end and the retry of a write; INT64_MAX stands for none.
    // At 20000, with a countdown ending at 50000 and a write due at 21000, the timer gets 1000 ms.
    const int64_t next_ms = std::min(security_next_ms(st.security).value_or(INT64_MAX),
                                     st.unsaved ? st.unsaved->due_ms : INT64_MAX);
    if (next_ms == INT64_MAX) return;
    st.timer.start(next_ms - plat_now_ms());
}

// The power has failed in the time to leave. Whoever was leaving may still be there.
void arm_again(SECURITY_S& security, int32_t delay_s) {
    if (security.mode == SECURITY_DISARMED) return;
    // The factor is 64 bits wide, so a long delay can't overflow: 3000000 s are more milliseconds
    // than an int32_t holds.
    security.arm_countdown = COUNTDOWN_S{plat_now_ms() + delay_s * int64_t{1000}, {}};
}

// A record that can't be read now is tried again at the next use.
void load(STATE_S& st) {
    // Needs change_mtx held. The flag is looked at again here because another thread may have
    // loaded the record while this one waited for the lock.
    if (st.loaded) return;
    SECURITY_RECORD_S record;
    if (const int ret = wd_gw_home_security_if_read(record); ret != 0 && ret != OPRT_NOT_FOUND) {
        PR_ERR("wd_gw_home_security_if_read error,ret:%d.", ret);
        return;
    }
    SECURITY_S& security = st.security;
    // An empty mode means that nothing is stored: the defaults stay, and neither list nor delay is
    // read.
    if (!record.mode.empty()) {
        security.mode = record.mode;
        security.default_delay_s = record.default_delay_s;
        security.sid = record.sid;
        // The record's sid is the one last given, see note_unsaved(). With it the cluster's
        // questions about a sid are answered after a restart as before it.
        security.given.sid = record.sid;
        security.ignored = security_ignored_read();
        // 0 starts no countdown. A stored 20 becomes 60 s, a stored 90 stays 90.
        if (const int32_t delay_s = security_arm_delay_read())
            arm_again(security, std::max(delay_s, ARM_AGAIN_MIN_S));
    }
    PR_DEBUG("security_mode:%s, enable_def_time:%d.", uni_printable(security.mode).c_str(),
             security.default_delay_s);
    show(st);
    set_timer(st);
    // Set last: whoever sees the flag goes straight to `shown`, which must hold the record by
    // then.
    st.loaded = true;
}

void note_unsaved(STATE_S& st, const SECURITY_STEP_S& step) {
    // A step that changes nothing stored leaves an older note, and its retry time, as they are.
    if (!step.write_mode && !step.write_ignored) return;
    const SECURITY_S& security = st.security;
    const auto arm_delay_s = int32_t(countdown_left_s(security.arm_countdown, plat_now_ms()));
    UNSAVED_S unsaved = {{security.mode, security.default_delay_s, security.given.sid, arm_delay_s},
                         {}};
    // An unread record may have a list that belongs to it.
    if (step.write_ignored || !st.loaded || (st.unsaved && st.unsaved->ignored))
        unsaved.ignored = security.ignored;
    // Replaces a note that waits for its retry, and is due at once. As the older one is lost, a
    // list it still had to write has been taken over above.
    st.unsaved = std::move(unsaved);
    // What has just been set outranks a record that couldn't be read; a later load() would put the
    // old mode back.
    st.loaded = true;
}

int save_if_due(STATE_S& st) {
    // 0 also while a failed write waits for its time, so it doesn't prove that the disk is up to
    // date.
    if (!st.unsaved || st.unsaved->due_ms > plat_now_ms()) return 0;
    const int ret = security_records_write(st.unsaved->record, st.unsaved->ignored);
    if (ret == 0)
        st.unsaved.reset();
    else
        st.unsaved->due_ms = plat_now_ms() + RETRY_MS;
    return ret;
}

// --- with no lock held

std::optional<std::vector<std::string>> ask_rules(const std::string& mode) {
    // An empty list is an answer, that no device is to be ignored; no value means that the rules
    // gave none.
    std::vector<std::string> dev_ids;
    if (security_ask_rules(mode, dev_ids) != 0) return std::nullopt;  // logged
    return dev_ids;
}

// The mode whose time to leave is over.
std::optional<std::string> mode_to_arm(STATE_S& st) {
    // Only the mode is copied out under the lock, since the rules must be asked without it.
    const std::lock_guard turn(st.change_mtx);
    const SECURITY_S& now = st.security;
    if (!now.arm_countdown || now.arm_countdown->end_ms > plat_now_ms()) return std::nullopt;
    return now.mode;
}

void do_what_is_due() {
    std::optional<SECURITY_OPEN_S> open;
    // The mode travels with the answer, as the home can get another one between the two locks. The
    // turn is taken even if no arm delay has ended: the end of an alarm delay and the retry of a
    // write are handled in it too.
    if (const auto mode = mode_to_arm(state())) open = SECURITY_OPEN_S{*mode, ask_rules(*mode)};
    (void)security_turn([&](SecurityEvent& event) { event.time_passes(open); });  // not repeated
}

void on_timer() {
    // Runs on the timer's worker and hands the work on, because asking the rules there would hold
    // that worker up. If it can't be queued, the timer is set again; otherwise a countdown could
    // stay unfinished until some other turn.
    if (security_post(do_what_is_due) != 0) state().timer.within(RETRY_MS);
}

// A gateway that is alone in its home has nobody to tell.
void tell_others(const SECURITY_STEP_S& step) {
    // Called with the turn over, so a hook or the callback may ask questions or change the mode
    // itself without a deadlock.
    for (const SECURITY_HOOK_CALL& call : step.hooks) call();
    if (step.end_alarm) state().alarm_end.tell();
    if (step.share_alarm) (void)lan_alarm_state_set(*step.share_alarm);
    if (step.share_mode) (void)lan_security_mode_set(*step.share_mode);
}

// Takes a member pointer or a function of SHOWN_S. The result is returned by value, as a reference
// into `shown` would outlast the lock. Don't call it within a turn: before the record is loaded it
// takes change_mtx itself.
auto ask(const auto& question) {
    STATE_S& st = state();
    if (!st.loaded) {
        const std::lock_guard turn(st.change_mtx);
        load(st);
    }
    const std::lock_guard lock(st.mtx);
    return std::invoke(question, st.shown);
}

bool is_valid_mode(std::string_view mode) {
    // Counts bytes: 31 pass, 32 don't.
    const bool is_valid = !mode.empty() && mode.size() <= SECURITY_MODE_LEN;
    if (!is_valid) PR_ERR("Param is error.");
    return is_valid;
}

// Brings a rule's short form into the cloud's, so that home_security_time_set() has one form to
// deal with: {"1":30} becomes {"1":{"enable":30}}. A member that isn't a number is left out and
// the others still count; if none remains, the empty object is refused there with -2.
int set_own_delays(std::string_view text) {
    const JSON_PTR seconds(cJSON_ParseWithLength(text.data(), text.size()));
    // Text that can't be parsed gives null, which isn't an object either, so this covers both
    // cases.
    if (!cJSON_IsObject(seconds.get())) {
        PR_ERR("cJSON is parse error.");
        return OPRT_BAD_JSON;
    }
    const JSON_PTR delays(cJSON_CreateObject());
    for (const cJSON* item = seconds->child; item; item = item->next) {
        if (cJSON_IsNumber(item))
            cJSON_AddNumberToObject(cJSON_AddObjectToObject(delays.get(), item->string), "enable",
                                    item->valuedouble);
        else
            PR_ERR("type is not cJSON_Number.");
    }
    const int ret = home_security_time_set(delays.get(), SECURITY_FROM_RULE);
    if (ret != 0) PR_DEBUG("home_security_time_set error.");
    return ret;
}

ALARM_DEV_S cause_of(std::string_view dev_id, const cJSON* dp) {
    ALARM_DEV_S cause = {std::string(dev_id)};
    // Whatever `dp` is, there is a cause: without a named member just the device, with an array or
    // object the name but no value.
    if (!dp || !dp->string) {
        PR_DEBUG("dp info is null");
        return cause;
    }
    cause.dp_name = dp->string;
    if (cJSON_IsBool(dp) || cJSON_IsNumber(dp) || cJSON_IsString(dp))
        cause.dp_value = json_text(dp);
    else
        PR_ERR("type error dp_inf->type:%d", dp->type);
    return cause;
}

// --- from the other gateways

int __lan_security_mode_apply(const LAN_SECURITY_MODE_S& told) {
    PR_DEBUG("lan_mode:%s, lan_delay:%d, lan_trig_time:%u.", uni_printable(told.mode).c_str(),
             told.delay, unsigned(told.trig_time));
    // A negative delay becomes 0, for which home_security_mode_set() looks up this gateway's own
    // setting; cast as it is, -1 would be 4294967295 s.
    const int ret = home_security_mode_set({.mode = told.mode,
                                            .sid = told.sid,
                                            .from = SECURITY_FROM_CLUSTER,
                                            .trigger_time = told.trig_time,
                                            .delay_s = uint32_t(std::max(told.delay, 0))});
    if (ret != 0) PR_DEBUG("home_security_mode_set error.");
    return ret;
}

int __lan_security_alarm_apply(const LAN_SECURITY_ALARM_S& told) {
    PR_DEBUG("lan_alarm:%d, lan_delay:%d, home_security_if->alarm_status:%d.", told.alarm,
             told.delay, home_security_get_alarm_status());
    // Only `alarm` is applied; the delay that was told goes no further than the log.
    return home_secruity_set_alarm_status(told.alarm, SECURITY_FROM_CLUSTER);
}

// "lan_rpc" brings all messages of the cluster, and arming may take seconds.
template <class Told>
auto queued(int (*apply)(const Told&)) {
    // `told` is captured by value, as the work runs after the callback has returned. The result
    // therefore says whether it was queued, not how applying it went.
    return [apply](const Told& told) {
        return security_post([=] { (void)apply(told); });  // logs
    };
}

// The application learns the mode that the home starts in.
void tell_first_mode() {
    const std::string mode = home_security_get_mode();
    const std::optional<uint32_t> delay_s = delay_times_get(mode);
    STATE_S& st = state();
    // The question above has already tried to load the record, so this is the stored default. It
    // isn't part of `shown`, hence the turn lock, which is freed before the hook runs.
    std::unique_lock turn(st.change_mtx);
    const int32_t default_s = st.security.default_delay_s;
    turn.unlock();
    // hook_mode() only makes the call; the last brackets run it. A setting of 0 s counts as one:
    // the default steps in where there is none.
    hook_mode(mode, delay_s.value_or(default_s), false)();
}

}  // namespace

// `happen` runs with change_mtx held, so it must not begin another turn or use ask(). The result
// is that of the last report, or 0 if the step has none.
int security_turn(const std::function<void(SecurityEvent&)>& happen) {
    STATE_S& st = state();
    std::unique_lock turn(st.change_mtx);
    load(st);
    // The clocks are read after the wait for the lock, so the time spent waiting is counted.
    SecurityEvent event(st.security,
                        {plat_now_ms(), uni_time_get_posix(), uni_time_check_time_sync() == 0});
    happen(event);
    const SECURITY_STEP_S& step = event.step;

    // Before the slow part: whoever asks during the write or the reports already gets the new
    // state.
    show(st);
    note_unsaved(st, step);
    (void)save_if_due(st);  // repeated; the mode holds meanwhile
    int ret = 0;
    for (const SECURITY_REPORT_S& report : step.reports) ret = security_report_send(report);
    // After the write, since a failed one has just moved its due time, and the timer must allow
    // for it.
    set_timer(st);
    turn.unlock();

    tell_others(step);
    return ret;
}

int security_post(std::function<void()> work) {
    // Made at the first use and never destroyed. Timer work, cluster messages and cloud commands
    // share it.
    static auto* queue = new OwnQueue("home_secu");
    return queue->post(std::move(work));
}

int security_ask_rules(std::string_view mode, std::vector<std::string>& dev_ids) {
    if (!is_valid_mode(mode)) return OPRT_INVALID_PARM;
    // Collected apart, so a failure leaves the caller's list untouched; success replaces it.
    std::vector<std::string> found;
    if (const int ret = secne_linkage_parse_alarm(mode, found); ret != 0) {
        PR_ERR("secne_linkage_parse_alarm error, ret:%d.", ret);
        return OPRT_COM_ERROR;
    }
    dev_ids = std::move(found);
    return 0;
}

// --- start and reset

int home_security_init() {
    STATE_S& st = state();
    // Checked before `started` is set, so after a failure home_security_is_init() still says no.
    if (st.timer.result() != 0) return OPRT_COM_ERROR;
    // The exchange lets one caller through, even if several come at once; the others are treated
    // as a new connect.
    if (st.started.exchange(true)) {
        PR_WARN("Home security have init..");
        (void)__home_security_net_mode_report();  // where it is known
        // A draw of 3 waits 5 s. The random part spreads the requests of gateways that connect at
        // the same moment.
        return delay_times_sync_start(st.worker.handle(), (uni_random_range_get(5) + 2) * 1000);
    }
    PR_DEBUG("Init home security start, Ver:%s.", VERSION);
    // Before cluster and cloud are listened to, so the application hears of the first mode ahead
    // of any that they bring.
    tell_first_mode();
    LOG_CALL(delay_times_sync_start(st.worker.handle(), FIRST_SYNC_MS));
    // What the others tell is queued; the two questions about a sid are answered at once, from the
    // copy.
    LOG_CALL(lan_security_pub_sub_init(
        {queued(__lan_security_mode_apply), queued(__lan_security_alarm_apply),
         [](const std::string& sid) { return ask(&SHOWN_S::given).sid == sid; },
         [](const std::string& sid) { return ask(&SHOWN_S::given).is_after(sid); }}));
    LOG_CALL(home_security_mq_init());
    SF_DP_REPT_CBS_S hooks;
    hooks.dp_rept_post_cb = __home_security_dp_rept_post_cb;
    LOG_CALL(sf_regist_dp_rept_cb(hooks));
    PR_DEBUG("Init home security end.");
    return 0;
}

int home_security_is_init() {
    return state().started;
}

int home_security_clear_save_data() {
    PR_NOTICE("Will clear home security save data.");
    delay_times_clear();
    (void)security_key_delete("abnormal_dev_list");  // of earlier versions; nobody reads it

    STATE_S& st = state();
    const std::lock_guard turn(st.change_mtx);
    // Everything is replaced, running countdowns included. Only the number of ended alarms goes
    // on, raised by one: starting again at 0, it could meet a number that an alarm rule has kept.
    st.security = {.alarms_ended = st.security.alarms_ended + 1};
    show(st);
    // The old record must not come back, even if the write below fails.
    st.loaded = true;
    st.unsaved = {.record = {}, .ignored = std::vector<std::string>()};
    // A failure is returned and still repeated: the note stays, and set_timer() counts it in.
    const int ret = save_if_due(st);
    set_timer(st);
    return ret;
}

// --- the mode

int home_security_mode_set(const SECURITY_MODE_CMD_S& cmd) {
    if (!is_valid_mode(cmd.mode)) return OPRT_INVALID_PARM;
    std::optional<uint32_t> delay_s;
    std::optional<std::vector<std::string>> ignored;
    // Disarming needs neither delay nor rules, so it can't be held up by them.
    if (cmd.mode != SECURITY_DISARMED) {
        // A delay of 45 in the command wins over an own setting of 30; with 0 the 30 is taken.
        // Without either it stays unset, and the event decides.
        delay_s = cmd.delay_s > 0 ? cmd.delay_s : delay_times_get(cmd.mode);
        // Asked before the turn, with no lock held. If an arm delay follows, do_what_is_due() asks
        // again at its end.
        ignored = ask_rules(cmd.mode);
    }
    // The mode holds, whether the cloud hears of it or not.
    (void)security_turn(
        [&](SecurityEvent& event) { event.set_mode(cmd, delay_s, std::move(ignored)); });
    return 0;
}

int rori_iot_home_security_set(std::string_view mode, std::string_view origin,
                               std::string_view delays) {
    if (mode.empty() && delays.empty()) {
        PR_ERR("Param is null.");
        return OPRT_INVALID_PARM;
    }
    // Before the mode, which looks its delay up: {"1":30} together with "1" arms after 30 s, not
    // after the former setting.
    int ret = delays.empty() ? 0 : set_own_delays(delays);
    // Only unreadable JSON keeps the mode from being set. After any other failure of the delays
    // the mode is still set, and its result is the one returned.
    if (mode.empty() || ret == OPRT_BAD_JSON) return ret;
    ret = home_security_mode_set(
        {.mode = std::string(mode), .origin = std::string(origin), .from = SECURITY_FROM_RULE});
    if (ret != 0) PR_DEBUG("home_security_mode_set error.");
    return ret;
}

std::string home_security_get_mode() {
    return ask(&SHOWN_S::mode);
}

bool home_security_mode_is_newer(std::string_view dev_id, TIME_S event_time) {
    return ask([&](const SHOWN_S& now) { return now.given.is_after(dev_id, event_time); });
}

int home_security_get_alarm_info(HOME_SECURITY_ALARM_INFO_S& info) {
    // One question for all three, so that they belong to the same moment.
    info = ask([](const SHOWN_S& now) {
        return HOME_SECURITY_ALARM_INFO_S{now.mode, now.alarm_status, now.is_arming};
    });
    PR_DEBUG("alarm mode:%s,alarm status:%d", uni_printable(info.alarm_mode).c_str(),
             info.alarm_status);
    return 0;
}

int rori_iot_home_secruity_get_alarm_info(HOME_SECURITY_ALARM_INFO_S& info) {
    return home_security_get_alarm_info(info);
}

int home_security_is_ignore_device(std::string_view dev_id) {
    if (dev_id.empty()) {
        PR_ERR("cid is null.");
        return 0;
    }
    // Both are read under one lock. Asked one after the other, the delay could end in between: the
    // list still the old one, the arming already over, and a device that should be ignored would
    // not be.
    const auto [is_arming, is_listed] = ask([&](const SHOWN_S& now) {
        const auto is_it = [&](const std::string& id) { return uni_same_text(id, dev_id); };
        return std::pair(now.is_arming, std::ranges::any_of(now.ignored, is_it));
    });
    if (is_arming)
        PR_DEBUG("delay time is not end, so don't handle.");
    else
        PR_DEBUG(is_listed ? "home security ignore device:%s is found."
                           : "home security ignore device:%s is not found.",
                 uni_printable(dev_id).c_str());
    return is_arming || is_listed;
}

// --- the alarm

int home_security_get_alarm_status() {
    return ask(&SHOWN_S::alarm_status);
}

int home_secruity_set_alarm_status(int status, SECURITY_FROM_E from) {
    (void)security_turn([&](SecurityEvent& event) { event.set_alarm_status(status, from); });
    return 0;
}

int home_security_alarm_dev_new(std::string_view dev_id, const cJSON* dp, int flag) {
    if (dev_id.empty()) {
        PR_ERR("Param is null.");
        return 0;
    }
    (void)security_turn([&](SecurityEvent& event) { event.add_alarm_dev(cause_of(dev_id, dp)); });
    // Runs in the caller's thread before the return, so `dp` needs no copy.
    hook_alarm_dev_now(dev_id, dp, flag);
    return 0;
}

uint32_t home_security_alarms_ended() {
    return ask(&SHOWN_S::alarms_ended);
}

void home_security_set_alarm_end_cb(std::function<void()> tell) {
    state().alarm_end.set(std::move(tell));
}

// --- the delay of an alarm rule

int home_security_get_alarm_delay_status() {
    const int status = ask(&SHOWN_S::alarm_delay);
    PR_DEBUG("Get alarm delay status:%d.", status);
    return status;
}

int home_security_alarm_delay_start(int64_t delay_ms, std::string_view mode) {
    // Stands unless the event gets as far as the start. Check and start share one turn, so nobody
    // can change the mode or start another delay between them.
    int ret = OPRT_COM_ERROR;
    (void)security_turn([&](SecurityEvent& event) {
        if (!event.may_start_alarm_delay(mode)) return;
        event.start_alarm_delay(delay_ms);
        ret = 0;
    });
    return ret;
}

int64_t home_security_alarm_delay_left_ms() {
    // An end of 12000 gives 2500 at 9500 and 0 at 13000; with no delay the end is 0, and so is the
    // result.
    return std::max<int64_t>(ask(&SHOWN_S::alarm_delay_end_ms) - plat_now_ms(), 0);
}

void home_security_alarm_delay_stop() {
    (void)security_turn([](SecurityEvent& event) { event.stop_alarm_delay(); });
}

int home_security_set_alarm_delay_status(int status) {
    bool moved = false;
    (void)security_turn([&](SecurityEvent& event) { moved = event.set_alarm_delay(status); });
    return moved ? 0 : OPRT_COM_ERROR;
}
