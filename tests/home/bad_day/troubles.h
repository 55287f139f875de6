// The troubles by their topics, for troubles.cpp, which has the rest of them.
#pragma once

#include "tests/home/bad_day/day.h"

using MEANWHILE = const std::function<void()>&;

std::span<const TROUBLE_S> power_troubles();
std::span<const TROUBLE_S> radio_troubles();
std::span<const TROUBLE_S> lan_troubles();

bool while_cloud_is_off(DAY_S& day, MEANWHILE meanwhile);
bool while_stranger_is_there(DAY_S& day, MEANWHILE meanwhile);
