// The main loop of the applications: named periodic tasks with message queues.
//
// One thread (`tickLoop`) runs all callbacks, one at a time, with no lock held.
// Any thread, and any callback, may call the other functions; none of them
// waits for a callback. A run takes at most one message, so a task keeps up
// only when messages come no faster than its period. Names count up to 127
// characters; an unknown name does nothing. Tasks are never removed.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "runtime/json_ptr.h"

constexpr uint32_t STTASK_OFF = UINT32_MAX;  // the period -1: the task rests

// Gets the oldest message, or null. Returns 0 to keep the period, or the new
// one in milliseconds; -1 switches the task off.
using stTask_cb = std::function<int(JSON_PTR message)>;

void stTask_init();  // before all else in `main`

// The first run comes one period from now. A name in use and the period 0 are
// programming errors and end the process.
void stTask_reg(std::string_view name, uint32_t period_ms, stTask_cb callback);

// Queues a copy of the message; `flush_first` drops what waits before it.
void stTask_post(std::string_view name, const cJSON* message, bool flush_first = false);

void stTask_setPeriod(std::string_view name, uint32_t period_ms);  // runs one new period from now
void stTask_restart(std::string_view name);                        // runs one period from now

// Tells that time has passed and runs what is due. One thread only.
void stTask_tick(uint32_t elapsed_ms);

// The tick thread's body: a tick of 10 ms every 10 ms, from the first task on.
[[noreturn]] void tickLoop();
