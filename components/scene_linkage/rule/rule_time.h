// The times in a rule, and whether now is one of them: a point in time that runs
// the rule, a window for its conditions, and the precondition.
//
// All go by the home's local time, and none holds before the gateway knows it.
// Both ends of a window belong to it. Its weekday is today's, also after midnight. No
// state; any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "runtime/types.h"

constexpr uint8_t EVERY_WEEKDAY = 0x7F;   // bit 6 is Sunday, bit 0 Saturday
constexpr uint16_t EVERY_MONTH = 0x0FFF;  // bit 11 is January

struct RULE_DATE_S {
    int year = 0;
    int month = 0;  // from 1
    int day = 0;
    bool operator==(const RULE_DATE_S&) const = default;
};

struct TIME_POINT_S {
    uint8_t loops = 0;  // weekdays; 0: once, at `date`
    RULE_DATE_S date;
    int minute = 0;  // of the day, here and below
    bool operator==(const TIME_POINT_S&) const = default;
};

// "timeCond"
struct TIME_COND_S {
    uint8_t loops = 0;  // weekdays, each between the minutes; 0: once, between the seconds
    int start_minute = 0;
    int end_minute = 0;
    int64_t start_s = 0;  // POSIX time, and the summer hour while it is in force
    int64_t end_s = 0;
};

struct PRE_COND_DATE_S {
    RULE_DATE_S date;
    bool trigger = false;  // true: as on a chosen weekday; false: not on this day
};

enum TIME_INTERVAL_E : uint8_t { TIME_INTV_ALL_DAY = 1, TIME_INTV_CUSTOM = 2 };

struct PRE_COND_SET_S {
    bool check = true;  // false: holds always, also without a clock
    TIME_INTERVAL_E timeIntv = TIME_INTV_ALL_DAY;
    uint8_t loops = EVERY_WEEKDAY;
    uint16_t months = EVERY_MONTH;
    int start_minute = 0;  // the same as the end: all day
    int end_minute = 0;
    std::vector<PRE_COND_DATE_S> dates;
};

// The cloud has told the time, or it lies after April 2022.
bool rule_time_is_valid();

bool time_point_judge(const TIME_POINT_S& point);  // true for its whole minute, once a day
bool time_cond_judge(const std::optional<TIME_COND_S>& window);
bool pre_cond_set_judge(const std::optional<PRE_COND_SET_S>& pre);
