// Home security: the armed mode, the delays to leave and to come home, the alarm.
//
// The mode is a short text of the cloud's choosing: "0" is disarmed, any other an
// armed mode. The cloud, a rule or another gateway sets it. What raises an alarm
// is the rules' business; they ask here whom to ignore, and hand over their delay.
// Each change is reported to the cloud, once. security_state.h has the moves.
//
// Mode and ignore list are on disk before they are reported, and are loaded at the
// first use. A home that lost its power during the arm delay begins it anew, a minute
// at least; a running alarm is not stored.
//
// Call from any thread, also from the rule worker: no call waits for that worker
// while it holds a lock. Questions never wait for the disk. Changes take turns, and
// log, write and report within their turn, which keeps the order. An empty text
// stands for none.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "svc_gw_base/needs.h"

constexpr size_t SECURITY_MODE_LEN = 31;  // the longest mode
constexpr std::string_view SECURITY_DISARMED = "0";

// --- start and reset

int home_security_init();  // also at each connect: then it looks for new delay settings
int home_security_is_init();
// Stops the timers too: all is as after a first start.
int home_security_clear_save_data();

// --- the mode

enum SECURITY_FROM_E : uint8_t {
    SECURITY_FROM_CLOUD = 0,
    SECURITY_FROM_RULE = 1,
    SECURITY_FROM_CLUSTER = 2,  // and so not to be shared with it
    SECURITY_FROM_APP = 3,
};

struct SECURITY_MODE_CMD_S {
    std::string mode;
    std::string origin = {};  // the user, or the device of a rule; none: not shared
    std::string tid = {};     // comes back in the reports
    std::string sid = {};     // "c" or "d", POSIX time, four digits: tells a repeated command
    SECURITY_FROM_E from = SECURITY_FROM_CLOUD;
    TIME_S trigger_time = 0;  // the arm delay counts from then; 0: from now
    uint32_t delay_s = 0;     // that of the gateway which has told it; 0: this one's own setting
};
// 0 also for a command that is dropped as repeated. -2: no mode, or one too long.
int home_security_mode_set(const SECURITY_MODE_CMD_S& cmd);

// For a rule. `delays` is JSON, seconds by mode: {"1":30}. One of it and the mode
// must be given; the result is that of the mode, if there is one.
int rori_iot_home_security_set(std::string_view mode, std::string_view origin,
                               std::string_view delays = {});

std::string home_security_get_mode();
// Whether the home was given its mode after this event of a device, by the clock of each. A
// device tells its events in order, so a mode that a rule has given for its sake isn't newer.
bool home_security_mode_is_newer(std::string_view dev_id, TIME_S event_time);
int home_security_get_alarm_info(HOME_SECURITY_ALARM_INFO_S& info);

// 1 for all devices during the arm delay, and afterwards for those that would have
// raised the alarm at its end.
int home_security_is_ignore_device(std::string_view dev_id);

// --- the alarm

int home_security_get_alarm_status();  // 1: it sounds
int home_secruity_set_alarm_status(int status, SECURITY_FROM_E from);

// Each disarm and each cancel raises the number, and then calls back: what alarm rules have
// begun before ends. No lock is held, and nothing waits for the callback's sake.
uint32_t home_security_alarms_ended();
void home_security_set_alarm_end_cb(std::function<void()> tell);

// Notes a cause for the alarm's report. `dp` is a member of a report's "dps", or null.
int home_security_alarm_dev_new(std::string_view dev_id, const cJSON* dp, int flag);

// --- the delay of an alarm rule

enum ALARM_DELAY_E : int {
    ALARM_DELAY_IDLE = 0,
    ALARM_DELAY_RUNNING = 1,
    ALARM_DELAY_OVER = 2,  // until the home is armed or disarmed, or the alarm cancelled
};
int home_security_get_alarm_delay_status();

// Starts it with its countdown; the rules time their actions themselves. `mode` is the
// one that the rule has asked for, if any. -1, and nothing starts: the delay is not idle,
// or the home has left that mode meanwhile.
int home_security_alarm_delay_start(int64_t delay_ms, std::string_view mode = {});
int64_t home_security_alarm_delay_left_ms();  // while it runs
void home_security_alarm_delay_stop();
int home_security_set_alarm_delay_status(int status);  // -1: OVER follows only RUNNING

// --- the flag of earlier versions: whether the cloud is told of an alarm system

// Moves it out of the record "gw_bi". -6: no such record; -18, -8: unreadable.
int home_security_alarm_flag_migrate();
int home_security_get_alarm_flag();
