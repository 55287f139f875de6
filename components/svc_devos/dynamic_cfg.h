// The settings of the gateway that the cloud decides: time zone, summer time,
// how often data points may be reported, abilities.
//
// For the device OS itself, with no lock held.
#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/json_ptr.h"

constexpr int DYNAMIC_CFG_NOT_TAKEN = 1;
constexpr size_t SUMMER_TIME_MAX = 256;  // characters that fit in the store

// Asks the cloud for the settings (DYNAMIC_CFG_... bits), applies and confirms
// them. Waits for the answer: on "wq_system". Beside 0 and the request's error,
// DYNAMIC_CFG_NOT_TAKEN: the cloud had none, or its time zone is no good.
int dynamic_cfg_fetch(uint32_t items);

// The periods of summer time, [[start,end],...]: in force at once, and stored.
// More than fit in the store are ignored.
int dynamic_cfg_take_summer_time(const JSON_PTR& periods);
