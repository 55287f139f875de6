// The machine by itself: events, and the reports that they give.
#include "home_security/security_state.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

using TEXTS = std::vector<std::string>;
constexpr TIME_S NOON = 1700000000;

// Drives the state machine with neither threads nor a store. All that lasts between events is in
// st; each event gets a new SecurityEvent over it and leaves its results in step, which the next
// event replaces. Time moves only when a test changes now_ms, and the calendar time follows as
// NOON plus its whole seconds.
class Machine : public testing::Test {
protected:
    // "TYPE fields" of each report.
    template <class... Params>
    TEXTS happen(void (SecurityEvent::*what)(Params...), std::type_identity_t<Params>... args) {
        // The parameter types come from the method pointer alone, as type_identity_t keeps the
        // arguments out of the deduction. So callers can pass braces, literals and nullopt.
        SecurityEvent event(st, {now_ms, TIME_S(NOON + now_ms / 1000), is_synced});
        (event.*what)(args...);
        step = event.step;
        TEXTS texts;
        for (const auto& [type, fields] : step.reports) texts.push_back(type + (' ' + fields));
        return texts;
    }
    // An empty list means that the rules found nothing open, nullopt that they gave no answer; the
    // machine treats the two differently.
    TEXTS mode(const SECURITY_MODE_CMD_S& cmd, uint32_t delay_s = 0,
               std::optional<TEXTS> ignored = TEXTS()) {
        return happen(&SecurityEvent::set_mode, cmd, delay_s, ignored);
    }
    // at is the time when the alarm is to sound, 0 for at once. With is_sync "1" the alarm is
    // shared with the other gateways, with "0" it is not.
    TEXTS enter(TIME_S at, const char* info = "[1]", const char* is_sync = "1") {
        return happen(&SecurityEvent::enter_alarm, {"u1", "c2", info, at, is_sync});
    }
    TEXTS cancel() { return happen(&SecurityEvent::cancel_alarm, "u2", "t9"); }
    void blame(const ALARM_DEV_S& dev) { happen(&SecurityEvent::add_alarm_dev, dev); }
    // Jumps to the moment at which the machine next wants to be called, or late_ms after it. If
    // nothing is due, value() throws and the test fails.
    TEXTS next_deadline(int64_t late_ms = 0) {
        now_ms = security_next_ms(st).value() + late_ms;
        return happen(&SecurityEvent::time_passes, SECURITY_OPEN_S{st.mode, open});
    }

    SECURITY_S st;
    SECURITY_STEP_S step;
    std::optional<TEXTS> open;  // the rules' answer at the end of the time to leave
    int64_t now_ms = 0;
    bool is_synced = true;
};

}  // namespace

TEST_F(Machine, ArmsAfterItsDelayAndRaisesTheAlarmAfterItsCountdown) {
    EXPECT_THAT(
        mode({"1", "u1", "t1", "c17000000000001"}, 3),
        ElementsAre(R"(ENABLE_COUNTDOWN "sid":"c17000000000001","state":"1","value":3, "tid":"t1")",
                    R"(STATE_REPORT "uid":"u1","nodeId":"","sid":"c17000000000001","state":"1",)"
                    R"("countdown":3, "tid":"t1", "enterTime":1700000003, "devType":"master", )"
                    R"("stage":"start")"));
    EXPECT_EQ(step.share_mode.value().trig_time, NOON);
    EXPECT_EQ(step.share_mode.value().delay, 3);
    // Called 400 ms late, the countdown still says 2, since a second that has begun counts as a
    // whole one. With 3 s the reports say 3, 2 and then 0.
    EXPECT_THAT(next_deadline(400), ElementsAre(HasSubstr(R"("value":2, "tid":"t1")")));
    EXPECT_THAT(
        happen(&SecurityEvent::query_state, "t2"),
        ElementsAre(
            R"(STATE_QUERY "state":"1","enableCountdown":2,"alarmCountdown":0, "tid":"t2")"));
    EXPECT_THAT(next_deadline(), ElementsAre(HasSubstr(R"("countdown":0, "enterTime":1700000003, )"
                                                       R"("devType":"master", "stage":"done")"),
                                             HasSubstr(R"("value":0, "tid":"t1")")));

    const std::string countdown = R"(ALARM_COUNTDOWN "sid":"c2","state":"1","value":)";
    // The clock stands at NOON + 3 when the countdown to leave has ended, so an alarm for NOON +
    // 10 has 7 s left.
    EXPECT_THAT(enter(NOON + 10, R"(["door"])"),
                ElementsAre(countdown + R"(7,"enterTime":1700000010)"));
    EXPECT_THAT(next_deadline(), ElementsAre(countdown + R"(6,"enterTime":1700000010)"));
    EXPECT_THAT(next_deadline(),
                ElementsAre(countdown + R"(0,"enterTime":1700000010)",
                            R"(ALARM_CAUSE "devType":"master", "sid":"c2","alarm_list":null,)"
                            R"("tid":"t1", "alarmInfo":["door"])"));
    EXPECT_EQ(step.share_alarm.value().alarm, 1);
    // Once the alarm sounds nothing more is due, so a caller needs no timer.
    EXPECT_FALSE(security_next_ms(st));
}

TEST_F(Machine, TheSenderShowsInTheReportAndTheDelayCountsFromItsTime) {
    // begins and ends are looked for anywhere in the last report. left_ms is the delay of 30 s
    // less the age of the command: 10 s old leaves 20 s, and 40 s old leaves 0. The command of an
    // hour ago and the one 5 s ahead get the full 30 s instead. A rule's command has no sid, so
    // the machine makes one from d, the time and a serial number.
    const struct {
        SECURITY_MODE_CMD_S cmd;
        const char *begins, *ends;
        int64_t left_ms;
        bool is_shared;
    } cases[] = {
        {{"1", "door", "", "", SECURITY_FROM_RULE},
         R"("uid":"","nodeId":"door","sid":"d17000000000001")",
         R"("master")",
         30000,
         true},
        {{"1", "", "", "x", SECURITY_FROM_CLUSTER, NOON - 10},
         R"("sid":"x")",
         R"("slave")",
         20000,
         false},
        {{"1", "", "", "x", SECURITY_FROM_CLUSTER, NOON - 3600},  // by a clock that is slow
         R"("sid":"x")",
         R"("slave")",
         30000,
         false},
        {{"1", "", "", "", SECURITY_FROM_CLOUD, NOON - 40},
         R"("countdown":0)",
         R"("slave")",
         0,
         false},
        {{"a\"", "u\\", "", "", SECURITY_FROM_CLOUD, NOON + 5},
         R"("uid":"u\\")",
         R"("state":"a\"")",
         30000,
         true},
    };
    for (const auto& c : cases) {
        st = {};
        EXPECT_THAT(mode(c.cmd, 30).back(), AllOf(HasSubstr(c.begins), HasSubstr(c.ends)));
        // now_ms is 0 here, so the end equals the time left. Even with nothing left the countdown
        // exists, and it is the passing of time that ends it.
        EXPECT_EQ(st.arm_countdown.value().end_ms, c.left_ms) << c.begins;
        EXPECT_EQ(step.share_mode.has_value(), c.is_shared) << c.begins;
    }
}

TEST_F(Machine, AnAlarmWithoutAFutureComesAtOnce) {
    // A time of 0 or in the past sounds at once, and so does one 9 s ahead if the clock isn't
    // synced, because the distance can't be known then. An is_sync of "2" is dropped without a
    // report.
    const struct {
        TIME_S at;
        bool is_synced;
        const char* is_sync;
        int status;
        bool is_shared;
    } cases[] = {
        {0, true, "1", 1, true},
        {NOON - 1, true, "1", 1, true},
        {NOON + 9, false, "0", 1, false},
        {NOON, true, "2", 0, false},
    };
    for (const auto& c : cases) {
        st = {};
        is_synced = c.is_synced;
        // One report if the alarm sounds and none if it is dropped, which is why the status serves
        // as the expected count.
        EXPECT_EQ(enter(c.at, "[]", c.is_sync).size(), size_t(c.status)) << c.at;
        EXPECT_EQ(st.alarm_status, c.status) << c.at;
        EXPECT_EQ(step.share_alarm.has_value(), c.is_shared) << c.at;
    }
}

TEST_F(Machine, ADisarmOrACancelEndsAllOfAnAlarm) {
    // The three stages that have to be ended: a countdown to the alarm, an alarm that sounds, and
    // the delay before an alarm.
    const std::function<void()> alarms[] = {
        [&] { enter(NOON + 9); },
        [&] { enter(0); },
        [&] { happen(&SecurityEvent::start_alarm_delay, 9000); },
    };
    const struct {
        const char* from;
        const char* ender;  // a mode; null: a cancel
    } cases[] = {{"1", "0"}, {"0", "0"}, {"1", nullptr}, {"0", nullptr}};
    for (size_t i = 0; i < std::size(alarms); ++i) {
        for (const auto& c : cases) {
            SCOPED_TRACE(std::to_string(i) + " in " + c.from + (c.ender ? ", disarm" : ", cancel"));
            st = {};
            mode({c.from});
            alarms[i]();
            blame({"old"});
            // Has to be read before the disarm or cancel, which resets the status.
            const bool sounded = st.alarm_status == 1;
            EXPECT_THAT((c.ender ? mode({c.ender}) : cancel()).back(),
                        AllOf(HasSubstr(c.ender ? "STATE_REPORT" : R"(ALARM_STATE "uid":"u2")"),
                              HasSubstr(R"("state":"0")")));
            // A cancel ends the alarm and leaves the home armed as it was.
            EXPECT_EQ(st.mode, c.ender ? c.ender : c.from);
            EXPECT_EQ(st.alarm_status + st.alarm_delay, 0);
            EXPECT_TRUE(step.end_alarm);
            // A disarm is always shared. A cancel is shared only if the alarm had sounded; one
            // that ends a mere countdown tells the others nothing.
            EXPECT_EQ(step.share_alarm.has_value(), sounded || !c.ender);
            EXPECT_FALSE(security_next_ms(st));

            // A new alarm must start from nothing: its delay ends in a countdown without the
            // former info, and its cause names no device although "old" was blamed before.
            happen(&SecurityEvent::start_alarm_delay, 1000);
            EXPECT_THAT(next_deadline(), ElementsAre(HasSubstr("ALARM_COUNTDOWN")))
                << "no old info";
            EXPECT_THAT(enter(0), ElementsAre(HasSubstr(R"("alarm_list":null)")));
            now_ms = 0;
        }
    }
}

// As of a gateway that was away meanwhile.
TEST_F(Machine, AnOldDisarmEndsNoAlarmOfADisarmedHome) {
    // The home is in mode "0" and its alarm sounds. Another gateway's disarm that is 60 s old
    // still ends the alarm; at 61 s it is too old and the status stays 1.
    for (const int age_s : {60, 61}) {
        st = {};
        enter(0);
        mode({.mode = "0",
              .sid = "x",
              .from = SECURITY_FROM_CLUSTER,
              .trigger_time = TIME_S(NOON - age_s)});
        EXPECT_EQ(st.alarm_status, age_s == 61);
    }
}

TEST_F(Machine, ADisarmEndsTheTimeToLeaveAndACancelDoesNot) {
    mode({"1"}, 30, TEXTS{"door"});
    // A cancel concerns the alarm only, so the time to leave runs on and "door" stays bypassed.
    EXPECT_THAT(cancel(), ElementsAre(HasSubstr("ALARM_STATE")));
    EXPECT_TRUE(st.arm_countdown);
    EXPECT_THAT(happen(&SecurityEvent::query_bypassed, "t"),
                ElementsAre(R"(BYPASS_DEVICE "value":["door"], "tid":"t")"));

    // The disarm closes both countdowns with a report of their own before it reports the state,
    // and it also clears the list of ignored devices.
    EXPECT_THAT(mode({"0", "u", "t3"}),
                ElementsAre(HasSubstr(R"("state":"0","value":0, "tid":"t3")"),
                            HasSubstr("ALARM_COUNTDOWN"), HasSubstr(R"("stage":"done")")));
    EXPECT_TRUE(step.write_mode && step.write_ignored && st.ignored.empty());
    EXPECT_FALSE(security_next_ms(st));
}

TEST_F(Machine, BypassesWhatStaysOpenThroughTheTimeToLeave) {
    mode({"1"}, 1, TEXTS{"front", "window", "attic"});
    now_ms = 1000;
    // Without the rules' answer the time to leave may not end, even though its second is over;
    // otherwise the list would be settled unchecked.
    happen(&SecurityEvent::time_passes, std::nullopt);
    EXPECT_TRUE(st.arm_countdown) << "nobody has asked the rules";
    open = TEXTS{"window", "back", "attic"};
    next_deadline();
    // Of front, window and attic, front was shut meanwhile. back was opened only after the
    // command, so it isn't bypassed and can still raise an alarm.
    EXPECT_THAT(st.ignored, ElementsAre("window", "attic"));
    EXPECT_TRUE(step.write_ignored);

    // No answer from the rules keeps the former list whole. The same mode given again with an
    // answer can only narrow it: window and attic against back and attic leaves attic.
    mode({"1"}, 1, std::nullopt);
    EXPECT_THAT(st.ignored, ElementsAre("window", "attic"));
    mode({"1"}, 1, TEXTS{"back", "attic"});
    EXPECT_THAT(st.ignored, ElementsAre("attic"));
}

TEST_F(Machine, AnArmingBeginsWithATimeToDisarm) {
    happen(&SecurityEvent::start_alarm_delay, 1000);
    next_deadline();
    // The delay that has run out remains marked as over until the arming resets it, so that the
    // next alarm gets its delay again.
    EXPECT_EQ(st.alarm_delay, ALARM_DELAY_OVER);
    mode({"1"});
    EXPECT_EQ(st.alarm_delay, ALARM_DELAY_IDLE);
}

TEST_F(Machine, AModeDuringTheAlarmCountdownIsOnlyStoredAndAnswered) {
    mode({"1"}, 0, TEXTS{"door"});
    enter(NOON + 9);
    // The 30 s and the new list are both passed over: the report says 0, no time to leave begins,
    // "door" stays ignored and the alarm's countdown goes on.
    EXPECT_THAT(mode({"2"}, 30, TEXTS{"window"}),
                ElementsAre(HasSubstr(R"("state":"2","countdown":0)")));
    EXPECT_TRUE(step.write_mode && st.alarm_countdown && !st.arm_countdown);
    EXPECT_THAT(st.ignored, ElementsAre("door"));
}

TEST_F(Machine, TheCauseNamesEachDeviceAndDpOnce) {
    const std::string info = "[\"" + std::string(300, 'x') + "\"]";
    // The second value for dp 1 of "a" replaces the first in its place, so the cause shows false
    // and keeps the order of first mention. A device without a dp is listed by its id alone.
    for (const ALARM_DEV_S& dev :
         {ALARM_DEV_S{"a", "1", "true"}, {"b"}, {"a", "2", "7"}, {"a", "1", "false"}})
        blame(dev);
    EXPECT_THAT(enter(0, info.c_str(), "0"),
                ElementsAre(R"(ALARM_CAUSE "devType":"slave", "sid":"c2","alarm_list":[)"
                            R"({"node_id":"a","dps":{"1":false}},{"node_id":"b"},)"
                            R"({"node_id":"a","dps":{"2":7}}], "alarmInfo":)" +
                            info));
    // The report before has used up the list, so this one names c and none of the earlier devices.
    blame({"c"});
    EXPECT_THAT(happen(&SecurityEvent::set_alarm_status, 1, SECURITY_FROM_CLOUD),
                ElementsAre(testing::EndsWith(R"("alarm_list":[{"node_id":"c"}])")));
}

TEST_F(Machine, ACommandThatIsNotNewerIsOnlyAnswered) {
    // last is the sid that holds, sid the one that comes after it. From the cloud, 2 s older with
    // a lower serial number is refused and 3 s older counts; from the cluster 3 s older is
    // refused. Between sids of different letters the cluster allows 30 s, so 1699999970 counts and
    // 1699999969 does not. An unknown letter or a short sid can't be compared, so even its
    // repetition counts.
    const struct {
        const char *last, *sid;
        bool counts;
        SECURITY_FROM_E from = SECURITY_FROM_CLOUD;
    } cases[] = {
        {"c17000000000020", "c17000000000020", false},
        {"c17000000000020", "c17000000000021", true},
        {"c17000000000020", "c16999999980010", false},
        {"c17000000000020", "c17000000000009", true},
        {"c17000000000020", "c16999999970019", true},
        {"c17000000000020", "c17000000010019", true},
        {"c17000000000020", "c16999999970019", false, SECURITY_FROM_CLUSTER},
        {"c17000000000020", "c17000000010019", true, SECURITY_FROM_CLUSTER},
        {"d17000000000020", "c16999999700019", true, SECURITY_FROM_CLUSTER},
        {"d17000000000020", "c16999999690019", false, SECURITY_FROM_CLUSTER},
        {"d17000000000020", "d17000000010019", false},
        {"c17000000000020", "d17000000000019", true},
        {"d16039400590020", "d16039400580019", true},
        {"x17000000000020", "x17000000000020", true},
        {"c0020", "c0020", true},
    };
    for (const auto& c : cases) {
        st = {};
        mode({.mode = "1", .sid = c.last});
        // A refused command is answered with the mode that holds, "1", and nothing is written.
        EXPECT_THAT(mode({.mode = "2", .sid = c.sid, .from = c.from}).back(),
                    HasSubstr(c.counts ? R"("state":"2")" : R"("state":"1")"))
            << c.sid << " after " << c.last;
        EXPECT_EQ(step.write_mode, c.counts);
    }
    // The cluster gets no answer to a repeated sid, whereas the cloud still gets one.
    EXPECT_THAT(mode({.mode = "2", .sid = st.sid, .from = SECURITY_FROM_CLUSTER}), IsEmpty());
    EXPECT_THAT(mode({.mode = "2", .sid = st.sid}), Not(IsEmpty()));
}
