// The habits of a home's devices: each has one to three that the standard allows, and keeps them.
#pragma once

#include "tests/home/bad_day/day.h"

void give_habits(DAY_S& day);

// --- what is normal for a device with such a habit

bool has_habit(const DAY_S& day, const std::string& id, const std::string& habit);
// It tells nothing by itself, so what a hand does there is known when the gateway has asked.
inline bool tells_nothing(const DAY_S& day, const std::string& id) {
    return has_habit(day, id, "unbound");
}
// It fetches its frames so seldom that a command may be over by then.
inline bool sleeps_long(const DAY_S& day, const std::string& id) {
    return has_habit(day, id, "fetch_ms");
}
