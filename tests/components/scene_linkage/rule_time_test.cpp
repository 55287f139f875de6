/*
 * Pins down when rules run by the clock: in windows, at points in time, and after a condition has
 * held for a while. The helpers build JSON fragments with apostrophes, which rule() turns into
 * rule text and put() hands to the engine. The tests then set the wall clock with uni_time_set()
 * or move time on with pass(), and read the outcome from commands(). Rules with the id "r" replace
 * one another.
 */
#include <future>

#include "components/scene_linkage/rule_world.h"
#include "runtime/uni_time.h"
#include "scene_linkage/scene_linkage_base.h"
#include "test_clock.h"

namespace {

using RuleTime = Rules;

constexpr TIME_S HOUR = 3600;
constexpr TIME_S DAY = 24 * HOUR;
constexpr TIME_S SUNDAY = SUNDAY_NOON - 12 * HOUR;

std::string precondition(const std::string& expr) {
    return "'preConditions':[{'condType':'timeCheck','expr':{" + expr + "}}]";
}
std::string between(const std::string& start, const std::string& end, const std::string& more) {
    return precondition("'timeInterval':'custom','start':'" + start + "','end':'" + end + "'," +
                        more);
}
std::string at(const std::string& point) {
    return json("{'condType':1,'entityType':6,'expr':[{" + point + "}]}");
}

// The door is closed before the rule is put, so the second report is a change from false to true,
// and `more` alone decides whether a command follows.
bool door_runs(const std::string& more) {
    report("a", "{'1':false}");
    put(rule("r", {DOOR_OPENS}, {LIGHT_ON}, more));
    report("a", "{'1':true}");
    return !commands().empty();
}

TEST_F(RuleTime, WindowsGoByTheHomesTime) {
    const std::string daily = "'loops':'1111111'";
    const std::string night = between("22:00", "06:00", daily);
    const std::string sunday_night = "'timeCond':{'loops':64,'sTm':'22:00','eTm':'06:00'}";
    const std::string noon_once = "'timeCond':{'loops':0,'sTms':1749988800,'eTms':1749988860}";
    const std::string dates =
        between("08:00", "08:00",
                "'loops':'0100000','dateTriggers':[{'date':'20250615','trigger':'1'},"
                "{'date':'20250616','trigger':'0'}]");
    const std::string june =
        precondition("'timeInterval':'allDay'," + daily + ",'monthScope':'000001000000'");

    EXPECT_TRUE(door_runs(precondition("'timeInterval':'allDay'," + daily)));
    // Midnight lies within 22:00 to 06:00, and within 00:00 to 23:59 below, yet neither window
    // holds until uni_time_set() has been called.
    EXPECT_FALSE(door_runs(night));  // it is 1970, at midnight
    EXPECT_FALSE(door_runs("'timeCond':{'loops':127,'sTm':'00:00','eTm':'23:59'}"));

    // A window's last minute counts in full: 06:00:59 is in, 06:01:00 is out. Loops go by the
    // current day, so sunday_night holds on Sunday at 05:00 but not on Monday at 01:00. In `dates`
    // the loop day is Monday, but listed dates win: Sunday the 15th runs, Monday the 16th doesn't,
    // and the 22nd and 23rd follow the loop again.
    const struct {
        const std::string& window;
        TIME_S now;
        bool runs;
    } cases[] = {
        {night, SUNDAY + 22 * HOUR - 1, false},
        {night, SUNDAY + 22 * HOUR, true},
        {night, SUNDAY + 6 * HOUR + 59, true},
        {night, SUNDAY + 6 * HOUR + 60, false},
        {sunday_night, SUNDAY + 23 * HOUR, true},
        {sunday_night, SUNDAY + 5 * HOUR, true},
        {sunday_night, SUNDAY_NOON, false},
        {sunday_night, SUNDAY + 25 * HOUR, false},
        {noon_once, SUNDAY_NOON + 60, true},
        {noon_once, SUNDAY_NOON + 61, false},
        {dates, SUNDAY_NOON, true},
        {dates, SUNDAY_NOON + DAY, false},
        {dates, SUNDAY_NOON + 7 * DAY, false},
        {dates, SUNDAY_NOON + 8 * DAY, true},
        {june, SUNDAY_NOON + 15 * DAY, true},
        {june, SUNDAY_NOON + 16 * DAY, false},
    };
    for (const auto& c : cases) {
        uni_time_set(c.now, true);
        EXPECT_EQ(door_runs(c.window), c.runs) << c.window << " at " << c.now;
    }

    const SUM_ZONE_S summer[] = {{SUNDAY, SUNDAY + DAY}};
    uni_set_sum_zone_tbl(summer);
    ASSERT_EQ(uni_set_time_zone("+02:00"), 0);
    // 19:00 UTC plus two hours of zone and one of summer time is 22:00, the first minute of the
    // night.
    uni_time_set(SUNDAY + 19 * HOUR, true);
    EXPECT_TRUE(door_runs(night));
    // 11:00 UTC plus the summer hour is 12:00, where noon_once begins. The zone's two hours don't
    // count here, or it would be 14:00 and too late.
    uni_time_set(SUNDAY_NOON - HOUR, true);
    EXPECT_TRUE(door_runs(noon_once));
}

TEST_F(RuleTime, APointInTimeRunsOnceInItsMinute) {
    put(rule("1970", {at("'loops':'1111111','time':'00:01'")}, {set("c", "{'2':true}")}));
    pass(180'000, 20'000);
    EXPECT_THAT(commands(), IsEmpty());

    put(rule("weekly", {at("'loops':'1100000','time':'12:01'")}, {LIGHT_ON},
             "'timeCond':{'loops':127,'sTm':'11:00','eTm':'12:01'}"));
    put(rule("once", {at("'loops':'0000000','date':'20250616','time':'12:02'")},
             {set("c", "{'1':true}")}));
    const std::string morning = at("'loops':'1111111','time':'08:00'");
    put(rule("daily", {morning}, {LIGHT_ON}));
    // From 08:00:00 both passes end by 08:00:40, so the rule is put again in a minute that has
    // already run, and one command is expected.
    uni_time_set(SUNDAY_NOON - 4 * HOUR, true);
    pass(20'000, 20'000);
    put(rule("daily", {morning}, {LIGHT_ON}, "'name':'breakfast'"));  // within its minute
    pass(20'000, 20'000);
    EXPECT_THAT(commands(), ElementsAre(LIT));

    // Goes from 12:00:00 to 12:03:20 in steps of 20 s, so a due minute is met several times but
    // must count once.
    const auto around_noon = [](TIME_S days) {
        uni_time_set(SUNDAY_NOON + days * DAY, true);
        pass(200'000, 20'000);
        return commands();
    };
    EXPECT_THAT(around_noon(0), ElementsAre(LIT));
    EXPECT_THAT(around_noon(1), ElementsAre(LIT, R"(c {"1":true})"));
    EXPECT_THAT(around_noon(2), IsEmpty());
}

TEST_F(RuleTime, APointInTimeComesOnceADayAlsoWhenTheClocksChange) {
    put(rule("night", {at("'loops':'1111111','time':'02:30'")}, {LIGHT_ON}));
    const SUM_ZONE_S summer[] = {{SUNDAY + 2 * HOUR, SUNDAY + 7 * DAY + 2 * HOUR}};
    uni_set_sum_zone_tbl(summer);
    for (const TIME_S day : {SUNDAY, SUNDAY + 7 * DAY}) {
        // Runs from 01:00 to 03:00 UTC. On the first Sunday the clocks jump from 02:00 to 03:00
        // and skip 02:30; on the second they go back, and 02:30 comes at 01:30 and at 02:30 UTC.
        uni_time_set(day + HOUR, true);
        pass(2 * HOUR * 1000, 20'000);
        EXPECT_THAT(commands(), ElementsAre(LIT));
    }
}

std::string open_for_10_s(const std::string& name = "") {
    return rule("r",
                {when("a", "'$dp1','==',true", "'entityType':13,'extraInfo':{'timeWindow':10}")},
                {LIGHT_ON}, "'name':'" + name + "'");
}

std::string nobody_for(const std::string& minutes) {
    const std::string more = "'entityType':7,'extraInfo':{'delayTime':'" + minutes + "'}";
    return rule("r", {when("a", "'$dp4','==','none'", more)}, {LIGHT_ON});
}

TEST_F(RuleTime, ADurationCountsFromTheFirstReportUntilAContraryOne) {
    put(open_for_10_s());
    report("a", "{'1':true}");
    pass(5000, 1000);
    report("a", "{'1':true}");
    put(open_for_10_s("renamed"));
    pass(4000, 1000);
    EXPECT_THAT(commands(), IsEmpty());
    // This completes ten seconds since the first report; neither the repeated report nor the
    // renamed rule restarted the count.
    pass(1000, 1000);
    EXPECT_THAT(commands(), ElementsAre(LIT));

    report("a", "{'1':true}");
    pass(7000, 1000);
    report("a", "{'1':false}");
    pass(20'000, 1000);
    EXPECT_THAT(commands(), IsEmpty());

    put(nobody_for("5"));
    report("a", "{'4':'none'}");
    pass(200'000, 100'000);
    report("a", "{'4':'pir'}");
    report("a", "{'4':'none'}");
    pass(299'000, 100'000);
    EXPECT_THAT(commands(), IsEmpty());
    pass(1000, 1000);
    EXPECT_THAT(commands(), ElementsAre(LIT));
}

TEST_F(RuleTime, ADurationThatIsChangedBeginsAnew) {
    for (const char* minutes : {"2", "0"}) {  // 0: somebody is there
        put(nobody_for("5"));
        report("a", "{'4':'pir'}");
        report("a", "{'4':'none'}");
        pass(200'000, 100'000);
        put(nobody_for(minutes));
        // With the 200 s before, this exceeds the old five minutes, so silence shows that the
        // changed rule dropped the old count. One second later "2" reaches its 120 s.
        pass(119'000, 119'000);
        EXPECT_THAT(commands(), IsEmpty());
        pass(1000);
        EXPECT_EQ(commands().size(), size_t(*minutes == '2'));
    }
}

TEST_F(RuleTime, AContraryReportStopsAnExpiryThatWaitsBehindIt) {
    put(open_for_10_s());
    report("a", "{'1':true}");
    std::promise<void> go;
    // Holds up the rules' worker, so that the report and then the expiry queue behind it. report()
    // and pass() would wait for the held worker and never return, hence report_only() and
    // clock_pass().
    ASSERT_EQ(scene_linkage_post([wait = go.get_future().share()] { wait.wait(); }), 0);
    report_only("a", "{'1':false}");
    clock_pass(10'000);
    go.set_value();
    settle();
    EXPECT_THAT(commands(), IsEmpty());
}

}  // namespace
