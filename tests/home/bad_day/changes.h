// What people do with their home beside switching it: they pair, remove and rename devices,
// and change groups, scenes and rules, also while these run.
//
// They begin in the middle of a trouble, where nobody asks whether it works. When the home is
// at rest again, it must have taken the change or take it now, and is then put back as it was.
//
// The changes have devices of their own, so they disturb nothing else.
#pragma once

#include "tests/home/bad_day/day.h"

struct CHANGE_S {
    const char* name;
    void (*begin)(DAY_S& day);  // waits for nothing
    // What is wrong in a home at rest; empty: nothing.
    std::string (*finish)(DAY_S& day);
};
std::span<const CHANGE_S> changes();

// In the morning: pairs the devices, and makes their groups and rules.
bool furnish_changes(DAY_S& day);
