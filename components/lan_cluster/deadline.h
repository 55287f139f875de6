// Timers as values, for state machines that are told the time.
#pragma once

#include <algorithm>
#include <cstdint>

constexpr int64_t DEADLINE_NEVER = INT64_MAX;

class Deadline final {
public:
    void set(int64_t at_ms) { at_ms_ = at_ms; }
    void set_by(int64_t at_ms) { at_ms_ = std::min(at_ms_, at_ms); }  // never puts it off
    void stop() { at_ms_ = DEADLINE_NEVER; }
    int64_t at_ms() const { return at_ms_; }

    // True once, when its time has come.
    bool take(int64_t now_ms) {
        if (now_ms < at_ms_) return false;
        stop();
        return true;
    }

private:
    int64_t at_ms_ = DEADLINE_NEVER;
};

// The pauses between tries: longer by a step each time, after five an hour.
class Backoff final {
public:
    static constexpr int64_t HOUR_MS = 3'600'000;

    Backoff(int64_t base_ms, int64_t step_ms) : base_ms_(base_ms), step_ms_(step_ms) {}

    // Counts a try.
    int64_t next_ms() { return ++tries_ > SHORT_TRIES ? HOUR_MS : base_ms_ + step_ms_ * tries_; }
    int tries() const { return tries_; }
    void reset() { tries_ = 0; }

private:
    static constexpr int SHORT_TRIES = 5;

    int64_t base_ms_;
    int64_t step_ms_;
    int tries_ = 0;
};
