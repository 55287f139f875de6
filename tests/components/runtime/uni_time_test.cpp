/*
 * Tests calendar time that is kept as one setting plus the steady time since then, so moving the
 * fake clock makes it go on. The zone and the table of summer times are applied when a local time
 * is read and do not change the stored time. All this is state of the whole process that outlives
 * a test, so the tests set what they rely on. Two of them also check the log prefix and the event
 * sent when time and zone are known.
 */
#include "runtime/uni_time.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"

namespace {
int64_t fake_now_ms = 5'000;
}
// Outside the unnamed namespace, so that the time code links to it.
int64_t plat_now_ms() {
    return fake_now_ms;
}

namespace {

constexpr TIME_S MARCH_2024 = 1'709'251'200;  // the 1st, 00:00 UTC

std::string text_of(const UNI_TM_S& tm) {
    char text[64];
    // Years count from 1900 and months from 0. The last number is the weekday, with Sunday as 0.
    std::snprintf(text, sizeof text, "%d-%02d-%02d %02d:%02d:%02d/%d", tm.tm_year + 1900,
                  tm.tm_mon + 1, tm.tm_mday, tm.tm_hour, tm.tm_min, tm.tm_sec, tm.tm_wday);
    return text;
}

TEST(Time, ReadsZoneTexts) {
    const struct {
        const char* text;
        int ret, seconds;
    } cases[] = {
        {"+08:00", 0, 28'800},
        {"-05:30", 0, -19'800},
        {"05:30", 0, 19'800},
        {"0800", -2, 1},
        {"", -2, 1},
        {"-", -2, 1},
        {"+24:01", -2, 1},
        {"-9999:00", -2, 1},
        {"+99999999999:00", -2, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // An odd zone of one second, so that a refused text can be seen to leave the old zone
        // alone.
        ASSERT_EQ(uni_set_time_zone_seconds(1), 0);
        EXPECT_EQ(uni_set_time_zone(c.text), c.ret);
        EXPECT_EQ(uni_get_time_zone_seconds(), c.seconds);
    }
}

TEST(Time, ConvertsDatesBothWays) {
    // Both sides of the leap day of 2024, the leap year 2000 and the last second that fits into 32
    // bits without a sign.
    const struct {
        int64_t posix;
        const char* text;
    } cases[] = {
        {0, "1970-01-01 00:00:00/4"},          {MARCH_2024 - 1, "2024-02-29 23:59:59/4"},
        {MARCH_2024, "2024-03-01 00:00:00/5"}, {951'868'800, "2000-03-01 00:00:00/3"},
        {0xFFFFFFFF, "2106-02-07 06:28:15/0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const UNI_TM_S tm = uni_gmtime_r(c.posix);
        EXPECT_EQ(text_of(tm), c.text);
        EXPECT_EQ(uni_mktime(tm), c.posix);
    }
    EXPECT_EQ(uni_mktime({.tm_mon = 12, .tm_year = 123}), 1'704'067'200u);  // next January
    // 1960 and 2200 lie outside the range of the result, which stops at its ends and does not wrap
    // round.
    EXPECT_EQ(uni_mktime({.tm_year = 60}), 0u);
    EXPECT_EQ(uni_mktime({.tm_year = 300}), 0xFFFFFFFFu);
}

TEST(Time, RunsWithTheSteadyClockFromTheLastSetting) {
    ASSERT_EQ(uni_time_init(), 0);
    fake_now_ms += 2'500;
    // Until it is set, time counts from 0 at the init: 2'500 ms are 2 whole seconds.
    EXPECT_EQ(uni_time_get_posix(), 2u);
    EXPECT_EQ(uni_time_check_time_sync(), -1);

    ASSERT_EQ(uni_time_set(MARCH_2024, true), 0);
    EXPECT_EQ(uni_time_check_time_sync(), 0);
    fake_now_ms += (int64_t{1} << 32) + 1'234;  // longer than 32 bits of milliseconds
    EXPECT_EQ(uni_time_get_posix_ms(), MARCH_2024 * int64_t{1000} + (int64_t{1} << 32) + 1'234);
    uint32_t seconds = 0, ms = 0;
    uni_get_system_time(&seconds, &ms);
    // The system time is the steady clock itself and takes no notice of the date that was set.
    EXPECT_EQ(seconds * int64_t{1000} + ms, fake_now_ms);
    uni_get_system_time(nullptr, nullptr);
}

TEST(Time, AddsZoneAndTheSummerHourOfTheAskedDate) {
    ASSERT_EQ(uni_set_time_zone("+01:00"), 0);
    const SUM_ZONE_S summer{MARCH_2024, MARCH_2024 + 100};
    uni_set_sum_zone_tbl({&summer, 1});
    // The last second of the summer, which still belongs to it. Zone and summer add an hour each,
    // so 00:01:40 UTC reads 02:01:40.
    ASSERT_EQ(uni_time_set(MARCH_2024 + 100, false), 0);

    UNI_TM_S tm;
    ASSERT_EQ(uni_local_time_get(tm), 0);
    EXPECT_EQ(text_of(tm), "2024-03-01 02:01:40/5");
    // The asked date decides, not the present one: a second before the summer only the zone is
    // added.
    ASSERT_EQ(uni_sum_time_get(MARCH_2024 - 1, tm), 0);
    EXPECT_EQ(text_of(tm), "2024-03-01 00:59:59/5");
    ASSERT_EQ(uni_get_utc_time(tm), 0);
    EXPECT_EQ(text_of(tm), "2024-03-01 00:01:40/5");
    // Contains the summer hour but not the zone.
    EXPECT_EQ(uni_time_get_sum_posix(), MARCH_2024 + 100 + 3600);

    fake_now_ms += 1'000;  // summer is over
    EXPECT_EQ(uni_time_get_sum_posix(), MARCH_2024 + 101);

    ASSERT_EQ(uni_set_time_zone("-05:00"), 0);
    // 3600 less five hours is -14'400, so the date must be worked out with a sign to end up in
    // 1969.
    ASSERT_EQ(uni_sum_time_get(3600, tm), 0);
    EXPECT_EQ(text_of(tm), "1969-12-31 20:00:00/3");
}

TEST(Time, StartsTheLogThatShowsIt) {
    ASSERT_EQ(rori_base_utilities_init(), 0);
    // A second init must do no harm.
    ASSERT_EQ(rori_base_utilities_init(), 0);
    ASSERT_EQ(uni_set_time_zone("+08:00"), 0);
    ASSERT_EQ(uni_time_set(MARCH_2024, true), 0);
    testing::internal::CaptureStdout();
    EXPECT_EQ(tal_log_print(LOG_LEVEL_DEBUG, "a/gw.c", 42, "hello"), 0);
    // The second is exactly 00 here, as the fake clock stands still.
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::MatchesRegex("\\[03-01 08:00:00 RORI D\\].*\\[gw.c:42\\] hello\r\n"));
}

TEST(Time, KeepsSixSummers) {
    SUM_ZONE_S summers[8];
    // Summer i runs from i * 100 + 1 to i * 100 + 50, both included. The sixth ends at 550; the
    // seventh and eighth, from 601 and 701, are dropped.
    for (TIME_S i = 0; i < 8; ++i) summers[i] = {i * 100 + 1, i * 100 + 50};
    uni_set_sum_zone_tbl(summers);
    const std::pair<TIME_S, bool> cases[] = {{0, false},  {1, true},    {50, true},  {51, false},
                                             {550, true}, {601, false}, {701, false}};
    for (const auto& [posix, inside] : cases) EXPECT_EQ(uni_is_in_sum_zone(posix), inside) << posix;
    // An empty table removes the old one.
    uni_set_sum_zone_tbl({});
    EXPECT_FALSE(uni_is_in_sum_zone(1));
}

TEST(Time, TellsWhenTimeAndZoneAreKnown) {
    int told = 0;
    ASSERT_EQ(ty_subscribe_event("time.sync", "test",
                                 [&](void*) {
                                     ++told;
                                     return int(uni_time_get_posix() == 0);  // may call back in
                                 }),
              0);
    // Tells nothing, as the zone is still missing. This needs a process in which no zone has been
    // set before.
    uni_time_set(1, true);
    EXPECT_EQ(told, 0);
    uni_set_time_zone("+00:00");
    EXPECT_EQ(told, 1);
    // A time set with false does not count as synchronized and sends no event, though both are
    // known by now.
    uni_time_set(2, false);
    EXPECT_EQ(told, 1);
    uni_time_set(3, true);
    EXPECT_EQ(told, 2);
}

}  // namespace
