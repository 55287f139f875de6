/*
 * Decides what a command, an alarm or the passing of time does to the state of home security. The
 * methods of SecurityEvent work on st_ by the time in now_, send reports and hooks through
 * report() and tell(), and leave in step what is to be written, shared or ended. An arm countdown,
 * an alarm countdown and the delay of an alarm rule can run side by side; security_next_ms gives
 * the time at which time_passes has something to do. Sids decide whether a mode command is newer
 * than the last of its kind, so they are checked before anything changes.
 */
#include "home_security/security_state.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <utility>

#include "home_security/security_report.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr int64_t SECOND_MS = 1000;
constexpr int64_t CLUSTER_LATE_MAX_S = 60;
constexpr int64_t CLOCK_SET_AFTER = 1603940058;  // earlier times count from a start
constexpr int64_t CLOCKS_DIFFER_S = 30;

// --- sids: "c" or "d", the POSIX time, a sequence number

constexpr size_t SID_LEN = 32;
constexpr size_t SEQUENCE_DIGITS = 4;
constexpr uint32_t SEQUENCE_END = 10000;

struct SID_S {
    int64_t time = 0;
    int64_t sequence = 0;
};

// To be asked before numbers_of, whose arithmetic needs a letter, at least one digit of time and
// the four of the sequence.
bool has_both_numbers(std::string_view sid) {
    return sid.size() > 1 + SEQUENCE_DIGITS;
}

// The digits that it starts with.
uint32_t number_of(std::string_view text) {
    // A number too large for 32 bits gives 0 as well, as from_chars then leaves its target alone.
    uint32_t number = 0;
    (void)std::from_chars(text.begin(), text.end(), number);  // else it stays 0
    return number;
}

SID_S numbers_of(std::string_view sid) {
    // "c17000000000001" has 15 characters and splits at 11, into time 1700000000 and sequence 1.
    const size_t split = sid.size() - SEQUENCE_DIGITS;
    return {number_of(sid.substr(1, split - 1)), number_of(sid.substr(split))};
}

// Why a command counts as newer than the last one of its kind; null: it doesn't.
const char* why_newer(const SID_S& sid, const SID_S& last, bool is_cloud) {
    // Times at most this far apart count as the same, and the sequence decides.
    constexpr int64_t SAME_TIME_S = 2;
    constexpr int64_t WRAPPED = 10;
    // A time from a set clock can't be compared with one counted from a start, so such a change is
    // taken as newer. So is a time more than 2 s off in either direction; a clock that was set
    // back doesn't block the commands after it.
    if ((sid.time > CLOCK_SET_AFTER) != (last.time > CLOCK_SET_AFTER) ||
        std::abs(sid.time - last.time) > SAME_TIME_S)
        return "Must update sid by time.";
    // For the cloud one second later is enough.
    if (is_cloud && sid.time > last.time) return "Must update sid by cloud time.";
    // After 8, a 5 is only 3 behind and is refused, as is another 8. After 9998, a 1 is 9997
    // behind, which means that the sequence has wrapped.
    if (sid.sequence > last.sequence || last.sequence - sid.sequence > WRAPPED)
        return "Must update sid by sid.";
    return nullptr;
}

// --- countdowns

COUNTDOWN_S countdown_of(uint32_t seconds, int64_t now_ms) {
    // The second report is due after one second, whatever the length. With a length of 1 both fall
    // together, and take_due then gives the end alone.
    return {now_ms + seconds * SECOND_MS, now_ms + SECOND_MS};
}

// With 0, as older gateways send it, each of the others takes its own setting.
int delay_to_share(uint32_t left_s) {
    return int(std::clamp<uint32_t>(left_s, 1, INT_MAX));
}

// Its gateway has repeated it, or one of the clocks is wrong.
bool is_late(const SECURITY_MODE_CMD_S& cmd, TIME_S now) {
    // Set at 1000, a mode is not late at 1060 but is at 1061. Without a trigger time it doesn't
    // count as late.
    return cmd.from == SECURITY_FROM_CLUSTER && cmd.trigger_time > 0 &&
           now > cmd.trigger_time + CLUSTER_LATE_MAX_S;
}

enum class DUE_E { nothing, second_report, end };

// Uses up what it answers, so the end and the second report each come once for a countdown. The
// end is tested first: a call that comes after both gives just the end.
DUE_E take_due(std::optional<COUNTDOWN_S>& countdown, int64_t now_ms) {
    if (!countdown) return DUE_E::nothing;
    if (countdown->end_ms <= now_ms) {
        countdown.reset();
        return DUE_E::end;
    }
    if (countdown->second_report_ms.value_or(INT64_MAX) > now_ms) return DUE_E::nothing;
    countdown->second_report_ms.reset();
    return DUE_E::second_report;
}

}  // namespace

uint32_t countdown_left_s(const std::optional<COUNTDOWN_S>& countdown, int64_t now_ms) {
    if (!countdown || countdown->end_ms <= now_ms) return 0;
    // Rounds up, so 0 is left for a countdown that is over: 1 ms gives 1 s and 12300 ms give 13 s.
    return uint32_t((countdown->end_ms - now_ms + SECOND_MS - 1) / SECOND_MS);
}

// Whether this mode was given clearly after an event of that device. For an event at T, a sid of
// T+30 is not after it, one of T+31 is. A time from before the clock was set, a sid without both
// numbers and a mode given by the device itself all give false.
bool MODE_GIVEN_S::is_after(std::string_view dev_id, TIME_S event_time) const {
    if (event_time <= CLOCK_SET_AFTER || !has_both_numbers(sid) || origin == dev_id) return false;
    return event_time + CLOCKS_DIFFER_S < numbers_of(sid).time;
}

bool MODE_GIVEN_S::is_after(std::string_view other) const {
    if (!has_both_numbers(other) || !has_both_numbers(sid)) return false;
    const bool by_cloud = other.front() == 'c' && sid.front() == 'c';  // by one clock
    const int64_t time = numbers_of(other).time;
    // Between two cloud sids one second is enough; otherwise the clocks may differ, and it takes
    // more than 30. Equal times are not after each other.
    return time > CLOCK_SET_AFTER && time + (by_cloud ? 0 : CLOCKS_DIFFER_S) < numbers_of(sid).time;
}

// Empty when nothing runs. A second report that was already sent counts as INT64_MAX and so drops
// out of the minimum.
std::optional<int64_t> security_next_ms(const SECURITY_S& state) {
    std::optional<int64_t> next_ms;
    for (const std::optional<COUNTDOWN_S>& countdown : {state.arm_countdown, state.alarm_countdown})
        if (countdown)
            next_ms = std::min({next_ms.value_or(INT64_MAX), countdown->end_ms,
                                countdown->second_report_ms.value_or(INT64_MAX)});
    if (state.alarm_delay == ALARM_DELAY_RUNNING)
        next_ms = std::min(next_ms.value_or(INT64_MAX), state.alarm_delay_end_ms);
    return next_ms;
}

// --- the mode

void SecurityEvent::set_mode(const SECURITY_MODE_CMD_S& cmd, std::optional<uint32_t> delay_s,
                             std::optional<std::vector<std::string>> ignored) {
    // Cut to the length at which take_sender stores it, or a long sid would not be found equal to
    // its own earlier copy.
    const std::string sid = cmd.sid.substr(0, SID_LEN);
    const bool is_same = cmd.mode == st_.mode;
    // A repeat from elsewhere ends here without a word. The cloud's goes on, since it still gets
    // its state report.
    if (cmd.from != SECURITY_FROM_CLOUD && is_same && !sid.empty() && sid == st_.sid) {
        PR_DEBUG("the same of mode and sid, don't handle.");
        return;
    }
    // is_filtered remembers a sid that it lets through, so it comes last and is asked once for a
    // command. A cluster mode that is already outdated must not be remembered.
    if ((cmd.from == SECURITY_FROM_CLUSTER && st_.given.is_after(sid)) || is_filtered(sid)) {
        PR_DEBUG("Must be filter by sid, but report cloud.");
        PR_DEBUG("********* Be filter by sid *********");
        return report_state(cmd.tid);
    }
    if (!is_same) {
        PR_DEBUG("home securtiy mode set:%s.", uni_printable(cmd.mode).c_str());
        PR_DEBUG("home securtiy last mode:%s.", uni_printable(st_.mode).c_str());
        // Counts changes of the mode only, and before take_sender puts the number into an own sid;
        // after 9999 comes 0.
        st_.sequence = (st_.sequence + 1) % SEQUENCE_END;
        st_.mode = cmd.mode;
    }
    take_sender(sid, cmd.origin);
    // A copy, because enter_alarm overwrites sid and origin through take_sender, while later
    // questions are about who gave the mode.
    st_.given = {st_.sid, st_.origin};
    st_.from = cmd.from;
    step.write_mode = true;

    if (is_same) {
        // What is under way by now may have begun later, and may be a fire.
        if (!is_late(cmd, now_.posix)) repeat_mode(cmd, ignored);
    } else if (cmd.mode == SECURITY_DISARMED) {
        // The mode is already the new one here. By that, disarm knows to clear the ignored
        // devices, and stop_arm_delay not to tell that the home is armed.
        end_alarm(cmd.from);
        disarm(cmd.tid);
        tell(hook_mode(st_.mode, 0, true));
        tell(hook_stage(STAGE_DISARMED));
    } else if (st_.alarm_countdown) {
        PR_WARN("Alarm delaying, don't set mode.alarm countdown:%u.",
                countdown_left_s(st_.alarm_countdown, now_.ms));
    } else {
        // The stored default then stands in, and a negative one counts as 0.
        if (!delay_s) PR_ERR("Enable def time:%d.", st_.default_delay_s);
        const uint32_t left_s = arm(cmd, delay_s.value_or(std::max(st_.default_delay_s, 0)),
                                    std::move(ignored).value_or(std::vector<std::string>()));
        tell(hook_mode(st_.mode, left_s, true));
        if (left_s == 0) tell(hook_stage(STAGE_ARMED));
    }
    // After all the changes, so that the report has the new countdown.
    report_state(cmd.tid);
    // What came from the cluster isn't passed on, or gateways would send each other's modes
    // around.
    if (cmd.from != SECURITY_FROM_CLUSTER && !cmd.origin.empty())
        step.share_mode = {.mode = st_.mode,
                           .sid = st_.sid,
                           .delay = delay_to_share(countdown_left_s(st_.arm_countdown, now_.ms)),
                           .trig_time = now_.posix};
}

// Commands can come twice, or overtake each other.
bool SecurityEvent::is_filtered(const std::string& sid) {
    // A command without a sid, or with a malformed one, is let through but not remembered as the
    // last.
    if (sid.empty()) return false;
    const bool is_cloud = sid.front() == 'c';
    if ((!is_cloud && sid.front() != 'd') || !has_both_numbers(sid)) {
        PR_ERR("Sid is error:%s.", uni_printable(sid).c_str());
        return false;
    }
    PR_DEBUG("cur sid:%s.", uni_printable(sid).c_str());
    // Each kind is compared only with its own last sid, as the two come from different clocks.
    std::string& last = is_cloud ? st_.last_cloud_sid : st_.last_local_sid;
    PR_DEBUG(is_cloud ? "last_cloud_sid:%s." : "last_local_sid:%s.", uni_printable(last).c_str());
    const char* why =
        last.empty() ? "Must update sid." : why_newer(numbers_of(sid), numbers_of(last), is_cloud);
    if (!why) return true;
    PR_DEBUG("%s", why);
    last = sid;
    return false;
}

void SecurityEvent::take_sender(const std::string& sid, const std::string& origin) {
    // Time 1700000000 and sequence 7 give "d17000000000007". The padding keeps the four digits
    // that numbers_of splits off.
    const std::string own = uni_format("d%u%04u", unsigned(now_.posix), unsigned(st_.sequence));
    st_.sid = (sid.empty() ? own : sid).substr(0, SID_LEN);
    st_.origin = origin;
}

void SecurityEvent::repeat_mode(const SECURITY_MODE_CMD_S& cmd,
                                const std::optional<std::vector<std::string>>& open) {
    PR_WARN("The same of mode.alarm_status:%d.", st_.alarm_status);
    const bool is_disarmed = st_.mode == SECURITY_DISARMED;
    if (st_.alarm_status == 1 || is_disarmed) tell(hook_mode(st_.mode, 0, true));
    if (!is_disarmed) return shorten_ignored(open);
    // Some alarms, such as smoke, come in a disarmed home too.
    const bool is_under_way = st_.alarm_status != 0 || is_alarm_pending();
    // Sets the status to 0, so whether something was under way had to be asked before.
    end_alarm(cmd.from);
    // Left out when nothing ran: a repeated disarming then sends no countdown reports and leaves
    // the list alone.
    if (is_under_way) disarm(cmd.tid);
}

// The seconds until the mode takes effect.
uint32_t SecurityEvent::arm(const SECURITY_MODE_CMD_S& cmd, uint32_t delay_s,
                            std::vector<std::string> ignored) {
    // Back to idle, or may_start_alarm_delay would go on refusing in the new mode.
    set_alarm_delay(ALARM_DELAY_IDLE);
    st_.ignored = std::move(ignored);
    step.write_ignored = true;
    if (cmd.from == SECURITY_FROM_RULE && !st_.ignored.empty()) tell(hook_stage(STAGE_IGNORED));
    if (delay_s == 0) {
        stop_arm_delay(cmd.tid);
        return 0;
    }
    const bool has_begun = cmd.trigger_time > 0 && cmd.trigger_time < now_.posix;
    const uint32_t passed_s = has_begun ? now_.posix - cmd.trigger_time : 0;
    // What has passed since the mode was given is taken off: of 30 s given 12 s ago 18 are left,
    // of 30 s given 40 s ago none, as the minimum keeps the unsigned number from wrapping. A
    // trigger time in the future takes nothing off, and a late command keeps its full delay.
    if (!is_late(cmd, now_.posix)) delay_s -= std::min(delay_s, passed_s);
    PR_DEBUG("Home security alarm after %us.", delay_s);
    // Set before the report, which reads it, and kept for the later reports of this countdown.
    st_.arm_tid = cmd.tid;
    st_.arm_countdown = countdown_of(delay_s, now_.ms);
    report(report_enable_countdown(st_, now_));
    return delay_s;
}

// Nothing comes on the list: whoever leaves just now, or has broken in, may have left a door open.
void SecurityEvent::shorten_ignored(const std::optional<std::vector<std::string>>& open) {
    const auto is_shut = [&](const std::string& id) { return std::ranges::count(*open, id) == 0; };
    // With a and b ignored while b and c are open, b is left. An empty answer clears the list; no
    // answer leaves it alone, and is_shut may rely on there being one.
    if (open && std::erase_if(st_.ignored, is_shut) > 0) step.write_ignored = true;
}

void SecurityEvent::stop_arm_delay(std::string_view tid) {
    // A stop without a tid is reported under that of the command that began the countdown.
    if (!tid.empty()) st_.arm_tid = tid;
    st_.arm_countdown.reset();
    if (st_.mode != SECURITY_DISARMED) tell(hook_stage(STAGE_ARMED));
    // Comes after the reset, so that it says 0, and before the tid is cleared, since it carries
    // it.
    report(report_enable_countdown(st_, now_));
    st_.arm_tid.clear();
}

// Stops all that runs; the mode is the caller's business.
void SecurityEvent::disarm(std::string_view tid) {
    stop_arm_delay(tid);
    stop_alarm_delay();
    set_alarm_delay(ALARM_DELAY_IDLE);
    // The end of an alarm comes through here in an armed mode too, and the ignored devices must
    // then stay ignored.
    if (st_.mode != SECURITY_DISARMED) return;
    st_.ignored.clear();
    step.write_ignored = true;
}

void SecurityEvent::time_passes(const std::optional<SECURITY_OPEN_S>& open) {
    if (st_.alarm_delay == ALARM_DELAY_RUNNING && st_.alarm_delay_end_ms <= now_.ms)
        set_alarm_delay(ALARM_DELAY_OVER);

    // The end of the arm delay needs to know which devices are open. Without that answer the
    // countdown is not touched, so it is still due at the next call that brings one.
    const bool is_unasked = !open && st_.arm_countdown && st_.arm_countdown->end_ms <= now_.ms;
    const DUE_E arming = is_unasked ? DUE_E::nothing : take_due(st_.arm_countdown, now_.ms);
    if (arming == DUE_E::end) {
        PR_DEBUG("Security time out.");
        // The devices were asked for one mode; if it has changed meanwhile, they say nothing about
        // this list.
        if (open->mode == st_.mode) shorten_ignored(open->dev_ids);
        step.write_mode = true;  // it is in effect
        tell(hook_stage(STAGE_ARMED));
        report_state("");
    }
    // The second report and the end share this; at the end the countdown is already reset and
    // reads 0.
    if (arming != DUE_E::nothing) {
        PR_DEBUG("delay countdown:%u.", countdown_left_s(st_.arm_countdown, now_.ms));
        report(report_enable_countdown(st_, now_));
    }

    const DUE_E alarm = take_due(st_.alarm_countdown, now_.ms);
    if (alarm == DUE_E::nothing) return;
    PR_DEBUG("alarm countdown:%u.", countdown_left_s(st_.alarm_countdown, now_.ms));
    report(report_alarm_countdown(st_, now_));
    if (alarm != DUE_E::end) return;
    PR_DEBUG("Security alarm countdown time stop");
    // enter_alarm stores an info, start_alarm_delay does not. Without one, the end of the
    // countdown is only reported.
    if (!st_.alarm_info.empty()) _trigger_enter_alarm_action();
}

// --- the alarm

void SecurityEvent::enter_alarm(const SECURITY_ENTER_CMD_S& cmd) {
    take_sender(cmd.sid, cmd.uid);
    // When it is absent the earlier value stays, and _trigger_enter_alarm_action goes by that.
    if (cmd.is_sync) st_.is_sync = *cmd.is_sync;
    st_.alarm_info = cmd.info;
    PR_DEBUG("alarm_info:%s.", cmd.info.c_str());
    // Without a synced clock the time can't be judged, and the alarm comes at once. Past this test
    // the difference below is above 0.
    if (!now_.is_synced || cmd.enter_time <= now_.posix) {
        PR_DEBUG("time up, alarm right now!");
        return _trigger_enter_alarm_action();
    }
    PR_DEBUG("delay_alarm_time:%u", unsigned(cmd.enter_time - now_.posix));
    start_alarm_countdown(cmd.enter_time - now_.posix);
}

void SecurityEvent::start_alarm_countdown(uint32_t seconds) {
    PR_DEBUG("Alarm start countdown.");
    st_.alarm_countdown = countdown_of(seconds, now_.ms);
    report(report_alarm_countdown(st_, now_));
}

void SecurityEvent::_trigger_enter_alarm_action() {
    // The sender named here decides about sharing: set_alarm_status doesn't pass on what is from
    // the cluster. A value other than "0" and "1" raises nothing.
    if (st_.is_sync == "0") set_alarm_status(1, SECURITY_FROM_CLUSTER);
    if (st_.is_sync == "1") set_alarm_status(1, SECURITY_FROM_CLOUD);
}

void SecurityEvent::set_alarm_status(int status, SECURITY_FROM_E from) {
    if (from == SECURITY_FROM_APP) {
        PR_DEBUG("cmd_from sdk, no need handle again.");
        return;
    }
    // No alarm is on, but one may be pending; only that is stopped, and the arm delay goes on.
    if (status == 0 && st_.alarm_status == 0) return end_pending_alarm(from);
    if (status == 0) {
        end_alarm(from);
        if (st_.arm_countdown) {  // it ends here
            // Reset before the report, so that it says "done" with a countdown of 0.
            st_.arm_countdown.reset();
            step.write_mode = true;
            report_state("");
        }
        return disarm("");
    }
    // Told even when the status is the same; only storing and sharing depend on a change.
    tell(hook_alarm(status, st_.alarm_info));
    if (status == st_.alarm_status) {
        PR_DEBUG("Home security alarm is the same, don't handle.");
    } else {
        PR_DEBUG("Home security alarm status:%d. last status:%d, delay_status:%d.", status,
                 st_.alarm_status, st_.alarm_delay);
        st_.alarm_status = status;
        if (from != SECURITY_FROM_CLUSTER) step.share_alarm = {.alarm = status};
    }
    report_alarm_cause(from);
}

void SecurityEvent::report_alarm_cause(SECURITY_FROM_E from) {
    // The devices are dropped whether reported or not, the info only once it was reported. Both
    // are cleared after the report is built from them.
    if (st_.alarm_status == 1 && (!st_.alarm_devs.empty() || !st_.alarm_info.empty())) {
        report(report_cause(st_, from));
        st_.alarm_info.clear();
    }
    st_.alarm_devs.clear();
}

// The status, what would have been its causes, and what rules do for it; timers go on.
void SecurityEvent::end_alarm(SECURITY_FROM_E from) {
    // Counted and flagged even when no alarm is on, as one that was only pending may end here.
    ++st_.alarms_ended;
    step.end_alarm = true;
    if (std::exchange(st_.alarm_status, 0) != 0) {
        PR_DEBUG("status:%d, cmd_from:%d.", 0, from);
        // Needs the info, so it comes before the clearing below.
        tell(hook_alarm(0, st_.alarm_info));
        if (from != SECURITY_FROM_CLUSTER) step.share_alarm = {.alarm = 0};
    }
    st_.alarm_info.clear();
    st_.alarm_devs.clear();
}

bool SecurityEvent::is_alarm_pending() const {
    // A delay that is over but not back to idle still counts as pending.
    return st_.alarm_countdown || st_.alarm_delay != ALARM_DELAY_IDLE;
}

// Whoever is leaving keeps the arm delay.
void SecurityEvent::end_pending_alarm(SECURITY_FROM_E from) {
    // Otherwise the cloud would get a report of a countdown that never ran.
    if (is_alarm_pending()) {
        stop_alarm_delay();
        set_alarm_delay(ALARM_DELAY_IDLE);
    }
    end_alarm(from);
}

void SecurityEvent::cancel_alarm(std::string_view uid, std::string_view tid) {
    tell(hook_cancel());
    set_alarm_status(0, SECURITY_FROM_CLOUD);
    // After set_alarm_status, which shares an end only when an alarm was on here.
    step.share_alarm = {.alarm = 0};  // a rule of another gateway may have begun one by itself
    report(report_alarm_state(st_, uid, tid));
}

void SecurityEvent::add_alarm_dev(ALARM_DEV_S dev) {
    PR_DEBUG("Alarm dev:%s.", uni_printable(dev.node_id).c_str());
    // Known by node and dp_name together: a new value replaces the old one in its place, and
    // another dp of the same node gets its own entry.
    const auto known = std::ranges::find_if(st_.alarm_devs, [&](const ALARM_DEV_S& other) {
        return other.node_id == dev.node_id && other.dp_name == dev.dp_name;
    });
    if (known == st_.alarm_devs.end())
        st_.alarm_devs.push_back(std::move(dev));
    else
        *known = std::move(dev);
}

// --- the delay of an alarm rule

bool SecurityEvent::may_start_alarm_delay(std::string_view mode) const {
    PR_DEBUG("alarm start delay time.alarm_delay_status:%d.", st_.alarm_delay);
    // One delay at a time. A rule without a mode may start it even while somebody is leaving; a
    // rule for a mode needs that mode to be set and its arm countdown to be gone.
    return st_.alarm_delay == ALARM_DELAY_IDLE &&
           (mode.empty() || (mode == st_.mode && !st_.arm_countdown));
}

void SecurityEvent::start_alarm_delay(int64_t delay_ms) {
    // Rounded down: a delay of 2500 ms shows a countdown of 2 s, while the delay itself runs its
    // full length.
    const auto seconds = uint32_t(delay_ms / SECOND_MS);
    st_.alarm_delay_end_ms = now_.ms + delay_ms;
    set_alarm_delay(ALARM_DELAY_RUNNING);
    tell(hook_stage(STAGE_ALARM_DELAY, seconds));
    start_alarm_countdown(seconds);
}

void SecurityEvent::stop_alarm_delay() {
    PR_DEBUG("stop countdown.");
    // Leaves the delay status alone; disarm and end_pending_alarm set that to idle themselves.
    st_.alarm_countdown.reset();
    report(report_alarm_countdown(st_, now_));
}

bool SecurityEvent::set_alarm_delay(int status) {
    // Over can only follow running, so a delay that was stopped meanwhile is not brought back;
    // false tells the caller.
    if (status == ALARM_DELAY_OVER && st_.alarm_delay != ALARM_DELAY_RUNNING) return false;
    PR_DEBUG("Set alarm delay status:%d.", status);
    st_.alarm_delay = status;
    tell(hook_alarm_delay(status));
    return true;
}

// --- questions

void SecurityEvent::report_state(std::string_view tid) {
    report(report_mode(st_, now_, tid));
}

void SecurityEvent::query_state(std::string_view tid) {
    report(report_query(st_, now_, tid));
}

void SecurityEvent::query_bypassed(std::string_view tid) {
    // In a disarmed home the answer is an empty list, whatever is still stored.
    const bool is_armed = st_.mode != SECURITY_DISARMED;
    report(
        report_devices("BYPASS_DEVICE", is_armed ? st_.ignored : std::vector<std::string>(), tid));
}

void SecurityEvent::tell_ignorable(const std::vector<std::string>& dev_ids, std::string_view tid) {
    report(report_devices("IGNORE_DEVICE", dev_ids, tid));
    // The report goes out even with an empty list, but the hook needs a device and no delay of an
    // alarm rule under way.
    if (!dev_ids.empty() && st_.alarm_delay == ALARM_DELAY_IDLE) tell(hook_stage(STAGE_IGNORED));
}
