// The product's clock in a test's hands. Linked by `USES test_clock`.
//
// It runs in real time until the test says otherwise, so one program can hold
// tests of every kind. A whole program that links it takes its rate from the
// environment.
#pragma once

#include <cstdint>
#include <functional>

constexpr char CLOCK_RATE_VARIABLE[] = "RORI_CLOCK_RATE";
constexpr int CLOCK_FAST = 20;  // the most that real peers keep up with

// From now on so many times as fast as real time. Call it before anything waits.
void clock_set_rate(int rate);
int clock_rate();

// From now on only the calls below move it. No sleep ends and nothing times out
// by itself, so a test calls what does from another thread.
inline void clock_stop() {
    clock_set_rate(0);
}

// Jumps ahead, and returns when the timers that are due by then have run. What
// they have handed to other threads may still be under way.
void clock_pass(int64_t ms);

// Goes on step by step until `ready`; false when a real minute was not enough.
// For threads that may not have begun to wait yet.
bool clock_pass_until(const std::function<bool()>& ready, int64_t step_ms);
