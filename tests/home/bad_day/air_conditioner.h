// An air conditioner of a bad day: the kitchen's panel works it through an infrared blaster,
// and nobody but the panel knows how it is set.
#pragma once

#include "tests/home/bad_day/day.h"

bool add_air_conditioner(DAY_S& day);
void expect_air_conditioner_to_obey(DAY_S& day);
