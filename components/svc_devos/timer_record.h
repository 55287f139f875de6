// One schedule, and the forms in which it comes and is kept.
//
// Pure functions on plain records; timer_task.h runs them.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/uni_time.h"

struct TIMER_S {
    std::string id;          // given by the cloud
    std::string dps;         // what to command, such as {"1":true}
    bool loop = false;       // each week; else once, on a date
    uint8_t hour = 0;        // local time
    uint8_t min = 0;         //
    uint16_t year = 0;       // of a weekly timer the weekdays: bit 6 Sunday to bit 0 Saturday
    uint8_t month = 0;       // from 1
    uint8_t day = 0;         // from 1
    uint32_t last_time = 0;  // last run, as uni_time_get_sum_posix gives it; 0: never
};

struct TIMER_SET_S {
    uint32_t last_fetch_time = 0;  // by which the cloud knows this set
    std::vector<TIMER_S> timers;
};

// The text that is stored.
std::string timer_set_print(const TIMER_SET_S& set);
// -1: no such text. Entries that miss something are left out.
int timer_set_parse(const std::string& text, TIMER_SET_S& out);

// An element of the cloud's list. False when it misses something.
bool timer_from_cloud(const cJSON* json, TIMER_S& out);

// Whether it is to run in the minute of this local time.
bool timer_matches(const TIMER_S& timer, const UNI_TM_S& local);

// For the log: "loop timer save |weekday 0x3e| 7:30| t1 | last_time:0".
std::string timer_line(const TIMER_S& timer, const char* what);

// A member that must be a whole number in the type's range. `out` keeps its
// value when it isn't one.
bool json_uint(const cJSON* json, const char* name, uint32_t max, uint32_t& out);
