// The garden's valve: a rule opens it, and shuts it some 20 s later. It runs on a battery and
// sleeps, so in a trouble it may miss that.
#pragma once

#include "tests/home/bad_day/day.h"

bool add_garden(DAY_S& day);  // makes the rule

// In a home at rest, and returns while the valve is open.
void water_garden(DAY_S& day);
void expect_garden_to_be_watered(DAY_S& day);  // and the valve to be shut again

// Behind a trouble into which the end of the watering has fallen.
void expect_valve_to_be_shut(DAY_S& day, bool is_gateway_restarted);
