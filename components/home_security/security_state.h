// The state machine of home security. An event takes the state and the time, and
// says what is to be written, reported and told; but for the log it does no I/O.
//
// Three things run side by side:
//
//   the mode    "0" -> arm delay -> armed; a mode without a delay is armed at once
//   the delay   idle -> running -> over, by an alarm rule, with an alarm countdown
//   the alarm   off -> on, by the cloud (at once or after an alarm countdown) or the cluster
//
// Mode "0" and a cancel end the delay, the countdown and the alarm; a cancel keeps
// the mode. An arming begins with a new delay. A mode that is set during the alarm
// countdown starts no arm delay.
//
// A countdown is reported at its start, a second later, and at its end.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "home_security/app_hooks.h"
#include "home_security/home_security.h"
#include "home_security/lan_security.h"

struct SECURITY_TIME_S {
    int64_t ms = 0;  // steady
    TIME_S posix = 0;
    bool is_synced = false;
};

struct COUNTDOWN_S {
    int64_t end_ms;
    std::optional<int64_t> second_report_ms;
};
// Rounded up; 0 when none runs.
uint32_t countdown_left_s(const std::optional<COUNTDOWN_S>& countdown, int64_t now_ms);

// A cause of the alarm.
struct ALARM_DEV_S {
    std::string node_id;
    std::optional<std::string> dp_name = {};
    std::string dp_value = {};  // as JSON; empty: of a kind that is not reported
};

// Who has given the mode, and when.
struct MODE_GIVEN_S {
    std::string sid;
    std::string origin;

    bool is_after(std::string_view dev_id, TIME_S event_time) const;
    bool is_after(std::string_view other_sid) const;
};

struct SECURITY_S {
    std::string mode = std::string(SECURITY_DISARMED);
    MODE_GIVEN_S given;
    int32_t default_delay_s = 60;      // of a mode without a setting
    std::vector<std::string> ignored;  // device ids

    // The last command.
    std::string sid;
    std::string origin;
    SECURITY_FROM_E from = SECURITY_FROM_CLOUD;
    std::string last_cloud_sid;
    std::string last_local_sid;
    uint32_t sequence = 0;  // in the sids that this gateway makes

    std::optional<COUNTDOWN_S> arm_countdown;
    std::string arm_tid;  // of the command that started it

    int alarm_delay = ALARM_DELAY_IDLE;
    int64_t alarm_delay_end_ms = 0;
    uint32_t alarms_ended = 0;  // raised by each disarm and each cancel
    std::optional<COUNTDOWN_S> alarm_countdown;
    int alarm_status = 0;
    std::vector<ALARM_DEV_S> alarm_devs;  // this and the info: until they are reported
    std::string alarm_info;               // a JSON array
    std::string is_sync;                  // "1": the alarm is shared; "0": not; else: no alarm
};

struct SECURITY_REPORT_S {
    const char* type;
    std::string fields;  // JSON members
};

// What an event asks for, in this order.
struct SECURITY_STEP_S {
    bool write_mode = false;
    bool write_ignored = false;
    std::vector<SECURITY_REPORT_S> reports;
    std::vector<SECURITY_HOOK_CALL> hooks;
    bool end_alarm = false;  // the rules have to
    std::optional<LAN_SECURITY_ALARM_S> share_alarm;
    std::optional<LAN_SECURITY_MODE_S> share_mode;
};

struct SECURITY_ENTER_CMD_S {
    std::string uid = {};
    std::string sid = {};
    std::string info = {};  // a JSON array
    TIME_S enter_time = 0;
    std::optional<std::string> is_sync = {};  // none: as the last one said
};

// What the rules say at the end of the time to leave.
struct SECURITY_OPEN_S {
    std::string mode;                                 // for which they were asked
    std::optional<std::vector<std::string>> dev_ids;  // that are open; none: they can't say
};

// One event, applied to the state that it borrows.
class SecurityEvent final {
public:
    SecurityEvent(SECURITY_S& state, SECURITY_TIME_S now) : st_(state), now_(now) {}

    // `delay_s` and `ignored` are those of the new mode; without a delay, the default.
    // None ignored: the rules didn't answer.
    void set_mode(const SECURITY_MODE_CMD_S& cmd, std::optional<uint32_t> delay_s,
                  std::optional<std::vector<std::string>> ignored);
    // Due at security_next_ms. The time to leave ends only with an answer of the rules.
    void time_passes(const std::optional<SECURITY_OPEN_S>& open);

    void enter_alarm(const SECURITY_ENTER_CMD_S& cmd);
    void set_alarm_status(int status, SECURITY_FROM_E from);
    void cancel_alarm(std::string_view uid, std::string_view tid);
    void add_alarm_dev(ALARM_DEV_S dev);

    bool may_start_alarm_delay(std::string_view mode) const;
    void start_alarm_delay(int64_t delay_ms);
    void stop_alarm_delay();
    bool set_alarm_delay(int status);  // false: no such move

    void query_state(std::string_view tid);
    void query_bypassed(std::string_view tid);
    void tell_ignorable(const std::vector<std::string>& dev_ids, std::string_view tid);

    SECURITY_STEP_S step;

private:
    bool is_filtered(const std::string& sid);
    void take_sender(const std::string& sid, const std::string& origin);
    void repeat_mode(const SECURITY_MODE_CMD_S& cmd,
                     const std::optional<std::vector<std::string>>& open);
    uint32_t arm(const SECURITY_MODE_CMD_S& cmd, uint32_t delay_s,
                 std::vector<std::string> ignored);
    void shorten_ignored(const std::optional<std::vector<std::string>>& open);
    void stop_arm_delay(std::string_view tid);
    void disarm(std::string_view tid);
    void end_alarm(SECURITY_FROM_E from);
    void end_pending_alarm(SECURITY_FROM_E from);
    bool is_alarm_pending() const;

    void start_alarm_countdown(uint32_t seconds);
    void _trigger_enter_alarm_action();
    void report_alarm_cause(SECURITY_FROM_E from);
    void report_state(std::string_view tid);
    void report(SECURITY_REPORT_S report) { step.reports.push_back(std::move(report)); }
    void tell(SECURITY_HOOK_CALL call) { step.hooks.push_back(std::move(call)); }

    SECURITY_S& st_;
    const SECURITY_TIME_S now_;
};

std::optional<int64_t> security_next_ms(const SECURITY_S& state);
