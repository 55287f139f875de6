// Time of day and time zones.
//
// The gateway has no trusted clock of its own: the cloud tells the POSIX time
// and the zone, and from then on the steady clock carries them. Until the
// first setting the time counts from 1970. Whenever time and zone are both
// known after a setting, "time.sync" is published (no data), so it can come
// more than once.
//
// To wait or to measure, use plat_now_ms(): this time jumps when it is set.
// Call from any thread.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "runtime/types.h"

struct UNI_TM_S {
    int tm_sec = 0;
    int tm_min = 0;
    int tm_hour = 0;
    int tm_mday = 1;   // from 1
    int tm_mon = 0;    // from 0
    int tm_year = 70;  // since 1900
    int tm_wday = 0;   // from 0, Sunday
};

// A period of summer time, both ends included.
struct SUM_ZONE_S {
    TIME_S start = 0;
    TIME_S end = 0;
};
constexpr size_t SUM_ZONE_MAX = 6;

// Creates the log manager (level debug, to standard output) and starts the
// time. Programs call it first; later calls do nothing.
int rori_base_utilities_init();

// The time counts from this call on; later calls do nothing.
int uni_time_init();
// `synced`: the time comes from the cloud and may be trusted.
int uni_time_set(TIME_S posix, bool synced);
int uni_time_check_time_sync();       // 0 when the time is synced, else -1
int uni_time_check_time_zone_sync();  // 0 when the zone is set, else -1

TIME_S uni_time_get_posix();
int64_t uni_time_get_posix_ms();

// The steady clock in two parts; either may be null.
void uni_get_system_time(uint32_t* seconds, uint32_t* milliseconds);

// "+08:00" or "-05:30"; -2 for another text or more than a day.
int uni_set_time_zone(std::string_view text);
int uni_set_time_zone_seconds(int seconds);  // east of Greenwich; -2 beyond a day
int uni_get_time_zone_seconds();

// Replaces the table; periods after the sixth are dropped.
void uni_set_sum_zone_tbl(std::span<const SUM_ZONE_S> periods);
bool uni_is_in_sum_zone(TIME_S posix);

// Local time of `posix` (0: now), with zone and summer time applied.
int uni_sum_time_get(TIME_S posix, UNI_TM_S& out);
int uni_local_time_get(UNI_TM_S& out);  // local time now
// The local times whose schedules are due in the minute of `posix`, in their order, so that
// each comes once a day: the hour that the begin of summer time skips comes in the minute
// before, and in the hour that its end repeats there is none.
std::vector<UNI_TM_S> uni_schedule_times(TIME_S posix);
int uni_get_utc_time(UNI_TM_S& out);
// Now plus the summer hour when it is in force, without the zone.
TIME_S uni_time_get_sum_posix();

// Between UTC seconds and the calendar. Fields out of range carry over, so
// that month 12 is the next January. What TIME_S cannot hold gives its first or
// last second.
TIME_S uni_mktime(const UNI_TM_S& tm);
UNI_TM_S uni_gmtime_r(int64_t posix);
