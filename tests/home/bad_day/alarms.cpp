/*
 * Makes the rules that sound a siren, sets off the sensors and compares the soundings with the
 * number expected. A handler on the siren's radio frames records each beginning and end under a
 * mutex, and the checks read that record. Every step that must cause an alarm raises due_ by one,
 * so a missing or an extra sounding shows as a wrong count. The rules must be made first, and a
 * break-in during a trouble is settled at the start of the next guard check, before anything else
 * is counted.
 */
#include "tests/home/bad_day/alarms.h"

#include <gtest/gtest.h>

#include "runtime/plat_clock.h"
#include "tests/eventually.h"
#include "tests/home/bad_day/agreement.h"

namespace {

constexpr int SOUNDS_S = 40;
constexpr int64_t LEAST_MS = 4000;  // on a busy machine the "on" may be late, and the "off" in time
constexpr int LEAVING_S = 60;
constexpr uint16_t WARNING = 0x0502;

}  // namespace

bool Alarms::begin() {
    day_.home.radio.on_frame(day_.siren, [siren = siren_](const RADIO_FRAME_S& frame) {
        if (frame.cluster != WARNING || !frame.specific() || frame.payload().empty()) return false;
        const std::lock_guard lock(siren->mtx);
        // The upper four bits tell whether it sounds: 0x17 gives 1 and so true, 0x07 gives 0 and
        // so false.
        const bool sounds = frame.payload()[0] >> 4;
        // True while the last sounding has no end yet. A repeated "on" therefore adds no second
        // sounding, and a repeated "off" doesn't move the end of the first.
        const bool has_sounded = !siren->sounds.empty() && siren->sounds.back().until_ms == 0;
        if (sounds && !has_sounded) siren->sounds.push_back({plat_now_ms()});
        if (!sounds && has_sounded) siren->sounds.back().until_ms = plat_now_ms();
        return false;
    });
    // The value is what the sensor's data point 1 has when it is set off: true for a door, pir for
    // motion, alarm for smoke. Only the first four characters of the sensor's id go into the
    // rule's name, so they must tell the four sensors apart.
    const auto guard = [&](const std::string& sensor, const std::string& mode, const char* value) {
        return home_says(day_.home, "rule add guard" + sensor.substr(0, 4) + ' ' + mode + " when " +
                                        sensor + " 1 == " + value + " then " + day_.siren +
                                        " 13 true wait " + std::to_string(SOUNDS_S) + ' ' +
                                        day_.siren + " 13 false");
    };
    return guard(day_.alarm_door, "armed", "true") && guard(day_.window, "armed", "true") &&
           guard(day_.motion, "armed", "pir") && guard(day_.smoke, "alarm", "alarm");
}

void Alarms::leave_the_house() {
    // Only while disarmed: in an armed home an opened window would sound the siren without being
    // counted in due_.
    if (mode_ == "0" && day_.below(2)) move(day_.window, !window_is_open_);
}

void Alarms::break_in() {
    if (mode_ != "1" || broken_in_) return;
    // Noted before the press, so that a restart that comes after it shows as another run.
    broken_in_ = run();
    day_.journal.add("press " + day_.alarm_door);
    (void)day_.home.radio.press(day_.alarm_door);
}

// Gateway, radio and siren need nobody else. One that has been restarted leaves the siren as it
// is, and somebody switches it off.
void Alarms::expect_alarm_in_trouble() {
    if (!broken_in_) return;
    // The same process, resets and network state mean that nothing excuses a missing alarm, so
    // exactly one more is due.
    if (*broken_in_ == run()) {
        due_++;
        ASSERT_TRUE(eventually([&] { return count_sounds() == due_ && is_silent(); }))
            << "in a trouble "
            << (count_sounds() < due_ ? "no alarm" : "the siren sounds for good");
    } else {
        ASSERT_TRUE(eventually([&] {
            return soon([&] { return is_silent(); }) ||
                   (day_.home.cloud.set(day_.siren, 13, "false"), is_silent());
        }));
        // Whether the alarm came before the restart can't be known, so the siren's own count
        // becomes the new base.
        due_ = count_sounds();
    }
    broken_in_.reset();
    ASSERT_NO_FATAL_FAILURE(move(day_.alarm_door, false));
    be_in_mode("1");  // whoever has armed meanwhile has left the door out
}

void Alarms::expect_to_guard() {
    ASSERT_NO_FATAL_FAILURE(expect_alarm_in_trouble());
    const WISH_S window = {{day_.window}, window_is_open_};
    std::string found;
    ASSERT_TRUE(eventually([&] { return (found = dissent(day_, window)).empty(); })) << found;
    // An empty mode is only a missing answer and is asked for again. The mode itself is compared
    // once, without retries, because the trouble must not have changed it.
    ASSERT_TRUE(eventually([&] { return !(found = state().mode).empty(); }));
    ASSERT_EQ(found, mode_);
    for (int i = 0; mode_ == "1" && i < 2; i++)
        ASSERT_NO_FATAL_FAILURE(expect_alarm(day_.alarm_door));

    // The order matters: this leaves the home disarmed and the next arming leaves it armed, so
    // smoke is tried in both modes.
    ASSERT_NO_FATAL_FAILURE(disarm_in_an_alarm());
    ASSERT_NO_FATAL_FAILURE(expect_alarm(day_.smoke));
    ASSERT_NO_FATAL_FAILURE(arm_with_the_door_in_the_hand());
    ASSERT_NO_FATAL_FAILURE(expect_alarm(day_.smoke));
    ASSERT_NO_FATAL_FAILURE(arm_with_the_window_open());
    // The next trouble thus finds the home armed or disarmed by chance, which decides whether the
    // window may move or a break-in may happen.
    ASSERT_NO_FATAL_FAILURE(be_in_mode(day_.below(2) ? "1" : "0"));
}

void Alarms::expect_silence() {
    EXPECT_EQ(count_sounds(), due_) << "alarms, and those that were due";
    EXPECT_TRUE(is_silent()) << "the siren sounds for good";
}

Alarms::RUN_S Alarms::run() const {
    const RADIO_STATE_S radio = day_.home.radio.state();
    return {day_.home.gateway.pid(), radio.resets, radio.up};
}

Alarms::STATE_S Alarms::state() {
    StandInCloud& cloud = day_.home.cloud;
    // Throws away old reports, so that an earlier answer isn't taken for the one to this query.
    while (cloud.wait_message("gw", CLOUD_SECURITY_REPORT, 0)) {
    }
    if (cloud.security("STATE_QUERY").empty()) return {};
    while (const JSON_PTR message = cloud.wait_message("gw", CLOUD_SECURITY_REPORT, 500)) {
        const cJSON* data = cJSON_GetObjectItem(message.get(), "data");
        // Other reports may come in between and are passed over; the loop gives up once 500 ms
        // bring none.
        if (json_string(data, "type") == "STATE_QUERY")
            return {json_string(data, "state"),
                    cJSON_GetNumberValue(cJSON_GetObjectItem(data, "enableCountdown"))};
    }
    return {};
}

void Alarms::be_in_mode(const std::string& mode) {
    day_.journal.add(mode == "1" ? "arm 0" : "disarm");
    ASSERT_TRUE(eventually([&] {
        (void)(mode == "1" ? day_.home.cloud.arm(0) : day_.home.cloud.disarm());
        const STATE_S now = state();
        // Mode "1" is already reported while the time to leave is still running, so the countdown
        // must be over too.
        return now.mode == mode && now.countdown_s == 0;
    }));
    // Reached only on success, since a failed ASSERT returns before it.
    mode_ = mode;
}

void Alarms::move(const std::string& sensor, bool open) {
    // A press turns the sensor over, so one that already is as wanted must not be pressed.
    if (is_on_at_device(day_.home.radio, sensor) != open) {
        day_.journal.add("press " + sensor);
        (void)day_.home.radio.press(sensor);
    }
    if (sensor == day_.window) window_is_open_ = open;
    std::string found;
    ASSERT_TRUE(eventually([&] { return (found = find_other_value(day_, sensor)).empty(); }))
        << found;
}

// Starts and ends with the sensor at rest, so that setting it off is a real change. With 3 alarms
// so far, the siren must have 3 soundings before the opening, due_ becomes 4, and the fourth must
// begin and end.
void Alarms::expect_alarm(const std::string& sensor) {
    ASSERT_NO_FATAL_FAILURE(move(sensor, false));
    ASSERT_EQ(count_sounds(), due_++) << "an alarm for nothing";
    ASSERT_NO_FATAL_FAILURE(move(sensor, true));
    ASSERT_TRUE(eventually([&] { return count_sounds() == due_ && is_silent(); }))
        << (count_sounds() < due_ ? "no alarm" : "the siren sounds for good");
    EXPECT_GE(last_sound().until_ms - last_sound().from_ms, LEAST_MS) << "a short alarm";
    ASSERT_NO_FATAL_FAILURE(move(sensor, false));
}

void Alarms::disarm_in_an_alarm() {
    ASSERT_NO_FATAL_FAILURE(be_in_mode("1"));
    ASSERT_NO_FATAL_FAILURE(move(day_.alarm_door, false));
    due_++;
    ASSERT_NO_FATAL_FAILURE(move(day_.alarm_door, true));
    ASSERT_TRUE(eventually([&] { return count_sounds() == due_; })) << "no alarm";
    // Disarms once the sounding has begun; the siren must then fall silent, though no length is
    // asked of it.
    ASSERT_NO_FATAL_FAILURE(be_in_mode("0"));
    ASSERT_TRUE(eventually([&] { return is_silent(); })) << "the siren sounds in the disarmed home";
    ASSERT_NO_FATAL_FAILURE(move(day_.alarm_door, false));
}

// The motion sensor goes on telling of whoever leaves until the home is armed.
void Alarms::arm_with_the_door_in_the_hand() {
    ASSERT_NO_FATAL_FAILURE(be_in_mode("0"));
    ASSERT_NO_FATAL_FAILURE(move(day_.motion, true));
    ASSERT_NO_FATAL_FAILURE(move(day_.alarm_door, true));
    day_.journal.add("arm " + std::to_string(LEAVING_S));
    // Arms with time to leave and goes on as soon as the mode is reported, while the countdown may
    // still run.
    ASSERT_TRUE(eventually([&] {
        (void)day_.home.cloud.arm(LEAVING_S);
        return state().mode == "1";
    }));
    mode_ = "1";
    ASSERT_NO_FATAL_FAILURE(move(day_.alarm_door, false));
    // On a busy machine the time may be over before the door is known to be shut.
    const bool is_shut_in_time = state().countdown_s > 0;
    // If the door was shut in time, waits for the report that arming is done, because the alarms
    // below need a home that is fully armed.
    ASSERT_TRUE(!is_shut_in_time || eventually([&] {
        const JSON_PTR report = day_.home.cloud.wait_message("gw", CLOUD_SECURITY_REPORT, 500);
        return json_string(cJSON_GetObjectItem(report.get(), "data"), "stage") == "done";
    }));
    ASSERT_NO_FATAL_FAILURE(expect_alarm(day_.motion));
    // A door still open when the time ran out is left out of the guard, so no alarm may be
    // demanded of it.
    if (is_shut_in_time) expect_alarm(day_.alarm_door);
}

// What is open then is left out, also when it says so once more.
void Alarms::arm_with_the_window_open() {
    ASSERT_NO_FATAL_FAILURE(be_in_mode("0"));
    ASSERT_NO_FATAL_FAILURE(move(day_.window, true));
    ASSERT_NO_FATAL_FAILURE(be_in_mode("1"));
    const std::string tell = R"({"device":")" + day_.window + R"(","tell":true})";
    day_.journal.add("fault " + tell);
    // Lets the open window report its state again. If that set off the siren, the count in the
    // check below would be one too high.
    ASSERT_EQ(day_.home.radio.fault(tell), 0);
    ASSERT_NO_FATAL_FAILURE(expect_alarm(day_.alarm_door));  // for the door alone
}

size_t Alarms::count_sounds() const {
    const std::lock_guard lock(siren_->mtx);
    return siren_->sounds.size();
}

bool Alarms::is_silent() const {
    // The count is asked first because last_sound needs at least one sounding. An end of 0 means
    // that the siren still sounds.
    return count_sounds() == 0 || last_sound().until_ms;
}

// Returns a copy, so the caller reads it without the lock while the handler may go on writing.
Alarms::SOUND_S Alarms::last_sound() const {
    const std::lock_guard lock(siren_->mtx);
    return siren_->sounds.back();
}
