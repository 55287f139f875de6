// The alarm of a bad day: a door, a window and sensors that nothing else watches, and a siren.
//
// Whatever has happened before, each opening and each movement in the armed home lets the siren
// sound for as long as its rule says, smoke does so in any, and nothing else does. Both are
// measured at the siren.
#pragma once

#include <memory>
#include <mutex>

#include "tests/home/bad_day/day.h"

class Alarms final {
public:
    explicit Alarms(DAY_S& day) : day_(day) {}

    bool begin();            // makes the rules
    void leave_the_house();  // before a trouble: maybe with the window open
    void break_in();         // in a trouble, if the home is armed
    void expect_to_guard();  // a home at rest, which then has another mode now and then
    void expect_silence();   // but for the alarms that were due

private:
    struct STATE_S {
        std::string mode;  // "1" armed; empty: no answer
        double countdown_s = 0;
    };
    struct SOUND_S {
        int64_t from_ms = 0;
        int64_t until_ms = 0;  // 0: it still sounds
    };
    struct RUN_S {  // of the gateway and its radio
        pid_t pid = 0;
        int resets = 0;
        bool has_network = false;
        bool operator==(const RUN_S&) const = default;
    };
    struct SIREN_S {
        std::mutex mtx;
        std::vector<SOUND_S> sounds;
    };

    STATE_S state();
    RUN_S run() const;
    void expect_alarm_in_trouble();
    bool is_silent() const;
    void be_in_mode(const std::string& mode);
    // A door, or a sensor that begins or ends to see something. Waits until everybody knows.
    void move(const std::string& sensor, bool open);
    void expect_alarm(const std::string& sensor);
    void disarm_in_an_alarm();
    void arm_with_the_door_in_the_hand();
    void arm_with_the_window_open();
    SOUND_S last_sound() const;
    size_t count_sounds() const;

    DAY_S& day_;
    std::string mode_ = "0";
    bool window_is_open_ = false;
    size_t due_ = 0;  // alarms so far
    std::optional<RUN_S> broken_in_;
    // The siren's radio may outlive this.
    const std::shared_ptr<SIREN_S> siren_ = std::make_shared<SIREN_S>();
};
