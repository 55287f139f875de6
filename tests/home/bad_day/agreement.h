// What must be the same wherever one looks, in a home at rest.
#pragma once

#include "tests/home/bad_day/day.h"

// As a gateway would tell it; empty: it has no such data point, or not here.
std::string value_at_device(DAY_S& day, const std::string& id, int dp);

// Each finds the first that differs; empty: nothing does.

// Every value of every device: at the device itself, at its gateway and in the cloud.
std::string find_other_value(DAY_S& day);
std::string find_other_value(DAY_S& day, const std::string& id);  // of one of the first gateway's
// Who is in a radio's network is in the home, and the other way round; so are the groups.
std::string find_other_member(DAY_S& day);
