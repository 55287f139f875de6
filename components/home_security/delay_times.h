// The arm delay of each mode, stored as "delay_time_list" and kept in step with the cloud.
//
//   {"1":{"enable":30},"2":{"enable":0,"timestamp":1700000000}}
//
// A time stamp marks what was changed on this gateway. A sync uploads those; when
// there are none, or the cloud won't take them, it fetches the cloud's settings.
// Each request is tried three times.
//
// Call from any thread. The settings load at their first use, and are written, and
// logged, with their lock held.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <optional>
#include <string>

#include "home_security/home_security.h"
#include "runtime/gw_thread_pool.h"

// The cloud's settings replace all; those of a rule are merged in and uploaded soon.
// -2 unless they are one or two armed modes with their seconds; -1: set, but not stored.
int home_security_time_set(const cJSON* delays, SECURITY_FROM_E from);

std::optional<uint32_t> delay_times_get(const std::string& mode);  // seconds

// On the first call the timer is made on that thread.
int delay_times_sync_start(GW_THRD_POOL_HDL worker, uint32_t delay_ms);
void delay_times_clear();
