// The clocks and alerts of clock.h, in memory and on disk. For clock.cpp only.
//
// Reading is for any thread. All that changes an entry runs one at a time, in a change of
// its HomeJobs.
#pragma once

#include <cjson/cJSON.h>

#include <optional>

#include "panel_services/clock.h"

constexpr char TY_CLOCK_THEME[] = "闹钟";  // of every alarm clock

// From a number or from decimal text; none for anything else.
std::optional<uint64_t> clock_id_of(const cJSON* item);
// The members that `item` has; the others stay empty, and the theme that of a clock.
TY_CLOCK_DATA_S clock_data_of(const cJSON* item, uint64_t timerId, TY_CLOCK_TYPE_E type);

int rori_iot_rcd_data_init();  // loads them; a damaged record is passed over
void rori_iot_clock_storage_delete_all();

std::vector<TY_CLOCK_DATA_S> clock_store_sorted();  // by time of day
void clock_store_put(const TY_CLOCK_DATA_S& data);  // in place of one with that id
void clock_store_erase(uint64_t timerId, TY_CLOCK_TYPE_E type);
