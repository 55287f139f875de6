// The time of day and the zone that the stand-in cloud tells: this machine's.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>

// Posix seconds. They gain what a test's clock gains, so that a gateway on a
// fast clock and its cloud agree.
int64_t cloud_posix_s();

// Adds "stdTimeZone" and "dstIntervals".
void cloud_add_time_zone(cJSON* object, int64_t now_s);
