/*
 * Keeps the time of day as a pair: a POSIX second and the steady-clock moment at which it was set.
 * The present time is the first plus what the steady clock has gained since. The zone and the
 * table of summer periods lie in the same locked state; local times come from adding both to UTC
 * and splitting the sum into calendar fields. Events go out after the lock is released, so that a
 * handler which asks for the time finds it free.
 */
#include "runtime/uni_time.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>

#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"

namespace {

constexpr int DAY_S = 86'400;
constexpr TIME_S SUMMER_S = 3'600;
constexpr size_t LOG_LINE_MAX = 1024;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    TIME_S base_posix = 0;
    int64_t base_ms = plat_now_ms();  // on the steady clock, when base_posix was set
    bool time_synced = false;
    bool zone_set = false;
    int zone_s = 0;
    std::array<SUM_ZONE_S, SUM_ZONE_MAX> summers{};
    size_t summer_num = 0;
};

// Never destroyed: threads may still log, with the time, while the process
// exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool in_summer(const STATE_S& st, TIME_S posix) {
    // Only the filled entries count: an unused one runs from 0 to 0 and would match second 0.
    return std::any_of(st.summers.begin(), st.summers.begin() + st.summer_num,
                       [&](const SUM_ZONE_S& s) { return s.start <= posix && posix <= s.end; });
}

}  // namespace

int rori_base_utilities_init() {
    // The static runs this once, even when several threads come first together. A failure is kept
    // too: later calls return it and don't try again.
    static const int result = [] {
        if (const int ret =
                tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, LOG_LINE_MAX, tkl_log_output)) {
            PR_ERR("CreateLogManageAndInit err:%d", ret);
            return ret;
        }
        return uni_time_init();
    }();
    return result;
}

// Creating the state is what starts the clock, since base_ms takes the steady time of that moment.
int uni_time_init() {
    (void)state();
    return OPRT_OK;
}

int uni_time_set(TIME_S posix, bool synced) {
    STATE_S& st = state();
    bool tell;
    {
        const std::lock_guard lock(st.mtx);
        st.base_posix = posix;
        st.base_ms = plat_now_ms();
        // A setting that isn't synced still moves the time, but doesn't take back an earlier sync.
        if (synced) st.time_synced = true;
        tell = synced && st.zone_set;
    }
    if (tell) (void)ty_publish_event("time.sync");  // news, nothing depends on the answer
    return OPRT_OK;
}

int uni_time_check_time_sync() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.time_synced ? 0 : -1;
}

int uni_time_check_time_zone_sync() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.zone_set ? 0 : -1;
}

TIME_S uni_time_get_posix() {
    return TIME_S(uni_time_get_posix_ms() / 1000);
}

int64_t uni_time_get_posix_ms() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Set to 1000 when the steady clock showed 5000 ms, the time at 7500 ms is 1,000,000 + 7500 -
    // 5000 = 1,002,500 ms.
    return int64_t{st.base_posix} * 1000 + plat_now_ms() - st.base_ms;
}

void uni_get_system_time(uint32_t* seconds, uint32_t* milliseconds) {
    const int64_t now = plat_now_ms();
    if (seconds) *seconds = uint32_t(now / 1000);
    if (milliseconds) *milliseconds = uint32_t(now % 1000);
}

int uni_set_time_zone(std::string_view text) {
    const bool minus = text.find('-') != text.npos, plus = text.find('+') != text.npos;
    // "-05:30" becomes "05:30", then (5 * 60 + 30) * 60 = 19,800 seconds, negated below. Without a
    // sign the zone counts as east. The copy gives sscanf the NUL that a view may lack.
    const std::string digits(text.substr(minus || plus ? 1 : 0));
    int hours = 0, minutes = 0;
    if (std::sscanf(digits.c_str(), "%4d:%4d", &hours, &minutes) != 2) return OPRT_INVALID_PARM;
    const int seconds = (hours * 60 + minutes) * 60;
    return uni_set_time_zone_seconds(minus && !plus ? -seconds : seconds);
}

int uni_set_time_zone_seconds(int seconds) {
    if (seconds < -DAY_S || seconds > DAY_S) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    bool tell;
    {
        const std::lock_guard lock(st.mtx);
        st.zone_s = seconds;
        st.zone_set = true;
        tell = st.time_synced;
    }
    if (tell) (void)ty_publish_event("time.sync");  // news, nothing depends on the answer
    return OPRT_OK;
}

int uni_get_time_zone_seconds() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.zone_s;
}

void uni_set_sum_zone_tbl(std::span<const SUM_ZONE_S> periods) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Entries left from a longer table stay in the array but are no longer looked at.
    st.summer_num = std::min(periods.size(), SUM_ZONE_MAX);
    std::copy_n(periods.begin(), st.summer_num, st.summers.begin());
}

bool uni_is_in_sum_zone(TIME_S posix) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return in_summer(st, posix);
}

int uni_sum_time_get(TIME_S posix, UNI_TM_S& out) {
    // Must come before the lock, because uni_time_get_posix takes the same mutex, which can't be
    // locked twice by one thread.
    if (posix == 0) posix = uni_time_get_posix();
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // The periods are compared in UTC, before the zone is added. The sum is signed and wide, since
    // a western zone can take an early time below 0.
    const int64_t local = int64_t{posix} + st.zone_s + (in_summer(st, posix) ? SUMMER_S : 0);
    lock.unlock();
    out = uni_gmtime_r(local);
    return OPRT_OK;
}

int uni_local_time_get(UNI_TM_S& out) {
    return uni_sum_time_get(0, out);
}

std::vector<UNI_TM_S> uni_schedule_times(TIME_S posix) {
    // Moves to the last second of the minute: both 120 and 125 become 179.
    posix += 59 - posix % 60;  // the first second may be a summer's last
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int64_t standard = int64_t{posix} + st.zone_s;
    const bool summer = in_summer(st, posix);
    // Summer time was in force an hour ago and no longer is: the clock shows an hour whose times
    // already came in summer time.
    const bool repeats = !summer && in_summer(st, posix - SUMMER_S);
    // The next minute is the first of summer time. If the clock jumps from 2:00 to 3:00, the
    // minute 1:59 returns 1:59 and then 2:00 to 2:59, 61 times in all.
    const bool skips = !summer && in_summer(st, posix + 60);
    lock.unlock();
    std::vector<UNI_TM_S> times;
    if (!repeats) times.push_back(uni_gmtime_r(standard + (summer ? SUMMER_S : 0)));
    // Not after the jump: an "off" at 3:00 must not come before an "on" at 2:30.
    for (int64_t ahead_s = 60; skips && ahead_s <= SUMMER_S; ahead_s += 60)
        times.push_back(uni_gmtime_r(standard + ahead_s));
    return times;
}

int uni_get_utc_time(UNI_TM_S& out) {
    out = uni_gmtime_r(uni_time_get_posix());
    return OPRT_OK;
}

TIME_S uni_time_get_sum_posix() {
    // Read once, so that the summer test and the sum use the same second.
    const TIME_S now = uni_time_get_posix();
    return uni_is_in_sum_zone(now) ? now + SUMMER_S : now;
}

TIME_S uni_mktime(const UNI_TM_S& tm) {
    using namespace std::chrono;
    // Adding months to January lets tm_mon run over the year: 12 gives the next January, -1 the
    // December before.
    const auto month = year{1900 + tm.tm_year} / January + months{tm.tm_mon};
    // Counting from the first of the month lets the day run over as well: day 0 is the last of the
    // month before. tm_wday is not read.
    const int64_t days = sys_days{month / 1}.time_since_epoch().count() + int64_t{tm.tm_mday} - 1;
    const int64_t posix =
        days * DAY_S + int64_t{tm.tm_hour} * 3600 + int64_t{tm.tm_min} * 60 + tm.tm_sec;
    return TIME_S(std::clamp<int64_t>(posix, 0, UINT32_MAX));
}

UNI_TM_S uni_gmtime_r(int64_t posix) {
    using namespace std::chrono;
    const sys_seconds time{seconds{posix}};
    // Rounds down, also before 1970: -1 falls on 1969-12-31, and the 86,399 seconds left over give
    // 23:59:59.
    const sys_days day = floor<days>(time);
    const year_month_day date{day};
    const hh_mm_ss clock{time - day};
    return {
        .tm_sec = int(clock.seconds().count()),
        .tm_min = int(clock.minutes().count()),
        .tm_hour = int(clock.hours().count()),
        .tm_mday = int(unsigned{date.day()}),
        .tm_mon = int(unsigned{date.month()}) - 1,
        .tm_year = int{date.year()} - 1900,
        .tm_wday = int(weekday{day}.c_encoding()),
    };
}
