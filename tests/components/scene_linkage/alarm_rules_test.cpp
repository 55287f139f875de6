/*
 * Checks rules of the alarm type against the arming state: when they may fire, how long the siren
 * sounds and what a disarm ends or leaves running. The fixture puts the clock at Sunday noon and
 * starts home security on top of the rule world. Tests store rules, arm and then report values of
 * a, which serves as door and smoke sensor, while b is the siren. Mode "1" arms and "0" disarms.
 * The functions at the end answer for the other gateways.
 */
#include <future>

#include "components/scene_linkage/rule_world.h"
#include "home_security/home_security.h"
#include "home_security/lan_security.h"
#include "home_security/needs.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_time.h"
#include "scene_linkage/scene_linkage_base.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_reliable.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_sync.h"
#include "test_clock.h"

namespace {

constexpr char ALARM[] = "'ruleType':4";
const std::string SMOKE = when("a", "'$dp2','==',true");
const std::string ARMED = when("", "'$mode','==','1'", "'entityType':12,'trigger':1");

class AlarmRules : public Rules {
protected:
    void SetUp() override {
        Rules::SetUp();
        uni_time_set(SUNDAY_NOON, true);
        ASSERT_EQ(home_security_init(), 0);
    }

    static void arm(const char* mode, int delay_s = 0) {
        // The delay is entered under "1" whatever the mode, so a disarm also resets the time to
        // leave to 0 for a later arming.
        const std::string delays = json("{'1':" + std::to_string(delay_s) + '}');
        ASSERT_EQ(rori_iot_home_security_set(mode, "user", delays), 0);
        settle();
    }

    static TEXTS open_door(int64_t then_ms = 0) {
        // Closes first, so that the opening is a change even if the door was left open.
        report("a", "{'1':false}");
        report("a", "{'1':true}");
        pass(then_ms, 500);
        return commands();
    }
};

TEST_F(AlarmRules, FireOnlyInTheirModeAndAfterTheTimeToLeave) {
    put(rule("thief", {DOOR_OPENS, ARMED}, {wait(3), LIGHT_ON}, ALARM));
    EXPECT_THAT(open_door(5000), IsEmpty());
    report("a", "{'1':false}");
    // Ten seconds to leave: the opening at their start is ignored, and after 5 and another 6 s the
    // home is armed.
    arm("1", 10);
    EXPECT_THAT(open_door(5000), IsEmpty());
    report("a", "{'1':false}");
    pass(6000, 1000);

    // The time to disarm runs from this first opening: 1.5 s, 1 s with a second opening and 0.5 s
    // make up the 3 s of the rule.
    EXPECT_THAT(open_door(1500), IsEmpty());
    EXPECT_EQ(home_security_get_alarm_delay_status(), ALARM_DELAY_RUNNING);
    EXPECT_THAT(open_door(1000), IsEmpty());  // it neither starts anew nor goes at once
    pass(500);
    EXPECT_THAT(commands(), ElementsAre(LIT));
    EXPECT_THAT(open_door(), ElementsAre(LIT));  // there is no second time to disarm
}

TEST_F(AlarmRules, TheSirenSoundsItsTimeAtEachAlarmAndADisarmEndsIt) {
    put(rule("thief", {DOOR_OPENS, ARMED}, {wait(3), LIGHT_ON, wait(20), LIGHT_OFF}, ALARM));
    arm("1");
    // The siren starts at 3 s and is silenced at 23. The second alarm skips the 3 s, and after 19
    // s its off is still to come, so the disarm sends it at once and cancels the timed one.
    EXPECT_THAT(open_door(4000), ElementsAre(LIT));
    pass(20'000, 1000);
    EXPECT_THAT(commands(), ElementsAre(DARK));
    EXPECT_THAT(open_door(19'000), ElementsAre(LIT));
    arm("0");
    EXPECT_THAT(commands(), ElementsAre(DARK));
    pass(60'000, 1000);
    EXPECT_THAT(commands(), IsEmpty());
}

TEST_F(AlarmRules, TheLastAlarmSilencesTheSirenThatAllShare) {
    put(rule("thief", {DOOR_OPENS, ARMED}, {LIGHT_ON, wait(20), LIGHT_OFF}, ALARM));
    const auto smoke = [](const TEXTS& conditions, const TEXTS& actions) {
        put(rule("fire", conditions, actions, ALARM));
        // Arms and reports twice, first all quiet and then smoke, so each call begins with a fresh
        // change of dp 2 whatever came before.
        for (const char* state : {"{'1':false,'2':false}", "{'2':true}"}) {
            arm("1");
            pass(2000, 1000);
            report("a", state);
        }
        pass(10'000, 1000);
        return commands();
    };
    // The fire runs from 0 to 60. smoke returns at 10, the door opens at 10 and 35, and its offs
    // at 30 and 55 are left out because the fire still needs the siren. The disarm at 45 changes
    // nothing, as the fire does not depend on the mode; 15 s later comes the one DARK.
    EXPECT_THAT(smoke({SMOKE}, {LIGHT_ON, wait(60), LIGHT_OFF}), ElementsAre(LIT));
    EXPECT_THAT(open_door(25'000), ElementsAre(LIT));
    EXPECT_THAT(open_door(10'000), ElementsAre(LIT));
    arm("0");
    EXPECT_THAT(commands(), IsEmpty());
    pass(15'000, 1000);
    EXPECT_THAT(commands(), ElementsAre(DARK));

    EXPECT_THAT(smoke({SMOKE}, {LIGHT_OFF, wait(1), LIGHT_ON, wait(60), LIGHT_OFF}),
                ElementsAre(DARK, LIT));
    EXPECT_THAT(open_door(25'000), ElementsAre(LIT)) << "it only begins with an off";
    pass(60'000, 1000);
    EXPECT_THAT(commands(), ElementsAre(DARK));

    // Nobody leaves it to a run that may end no siren: one with time to disarm, or one that is
    // called off in a pause.
    EXPECT_THAT(smoke({SMOKE, ARMED}, {wait(50), LIGHT_ON, wait(60), LIGHT_OFF}), IsEmpty());
    EXPECT_THAT(open_door(25'000), ElementsAre(LIT, DARK));
    arm("0");
    EXPECT_THAT(smoke({SMOKE}, {LIGHT_ON, wait(9), LIGHT_OFF, wait(60), LIGHT_ON}),
                ElementsAre(LIT, DARK));
    EXPECT_THAT(open_door(), ElementsAre(LIT));
    arm("0");
    EXPECT_THAT(commands(), ElementsAre(DARK));
}

TEST_F(AlarmRules, ASirenThatSoundsTwiceLeavesNeitherItsPauseNorItsSecondOnToAnotherRun) {
    put(rule("thief", {DOOR_OPENS, ARMED},
             {LIGHT_ON, wait(2), LIGHT_OFF, wait(30), LIGHT_ON, wait(60), LIGHT_OFF}, ALARM));
    arm("1");
    // The runs start at 0 and 5. Their second on comes at 32 and 37, their last off would come at
    // 92 and 97; the first of these is left to the later run, so DARK arrives once.
    for (int i = 0; i < 2; ++i) EXPECT_THAT(open_door(5000), ElementsAre(LIT, DARK));
    pass(100'000, 1000);
    EXPECT_THAT(commands(), ElementsAre(LIT, LIT, DARK));
}

TEST_F(AlarmRules, ADisarmStartsNoSirenAgain) {
    // The disarm comes 2 s after the first on. Waits are then skipped and offs go out at once,
    // while each further on is left out: the last list yields its two offs and not the on between
    // them.
    const struct {
        const char* what;
        TEXTS pauses;
        testing::Matcher<TEXTS> then;
    } cases[] = {
        {"told twice", {wait(9), LIGHT_ON}, IsEmpty()},
        {"with a pause", {wait(9), LIGHT_OFF, wait(9), LIGHT_ON}, ElementsAre(DARK)},
        {"ends off",
         {wait(9), LIGHT_OFF, wait(9), LIGHT_ON, wait(9), LIGHT_OFF},
         ElementsAre(DARK, DARK)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TEXTS actions = {LIGHT_ON};
        actions.insert(actions.end(), c.pauses.begin(), c.pauses.end());
        put(rule("thief", {DOOR_OPENS, ARMED}, actions, ALARM));
        report("a", "{'1':false}");
        arm("1");
        pass(2000, 1000);
        EXPECT_THAT(open_door(2000), ElementsAre(LIT));
        arm("0");
        EXPECT_THAT(commands(), c.then);
    }
}

TEST_F(AlarmRules, ASirenThatMissedItsCommandStartsNoMoreBehindADisarm) {
    put(rule("thief", {DOOR_OPENS, ARMED}, {LIGHT_ON, wait(9), LIGHT_OFF}, ALARM));
    put(rule("fire", {SMOKE}, {LIGHT_ON, wait(9), LIGHT_OFF}, ALARM));
    const auto siren = get_dev_cntl("b");
    // An on that is still being repeated must be withdrawn by the disarm. An off has to go on
    // until it arrives, and so does an on while smoke keeps the fire rule running, which has no
    // mode condition.
    const struct {
        bool on, is_smoke, still_has_to_arrive;
    } cases[] = {{true, false, false}, {false, false, true}, {true, true, true}};
    for (const auto& c : cases) {
        arm("1");
        if (c.is_smoke) report("a", "{'2':true}");
        std::unique_lock lock(siren->mtx);
        const OBJ_DP_S value = dp_make(1, PROP_BOOL, c.on);
        dp_reliable_mark(*siren, *siren->find(1), value, true, plat_now_ms());
        lock.unlock();
        arm("0");
        EXPECT_EQ(sf_subdev_cmd_flush(), 0);
        lock.lock();
        EXPECT_EQ(siren->find(1)->state == LAST_CMD_E::repeated, c.still_has_to_arrive);
    }
}

TEST_F(AlarmRules, ASirenThatWasOutOfReachIsToldAgainInEachAlarm) {
    ASSERT_EQ(
        sf_reg_subdev_ops({[](const auto& visit) { visit(get_dev_cntl("b")); },
                           [](auto) { return true; }, [](auto) { return 1000; },
                           [](auto) { return true; }, [](auto) { return APPLIANCE_E::none; }}),
        0);
    const std::string siren_on = json("{'cid':'b','dps':{'1':true}}");
    put(rule("thief", {DOOR_OPENS, ARMED}, {LIGHT_ON}, ALARM));
    report("b", "{'1':false}");
    for (int alarm = 0; alarm < 2; alarm++) {
        arm("1");
        EXPECT_THAT(open_door(), ElementsAre(LIT));
        ASSERT_EQ(send_gw_dev_cmd(DP_CMD_AUTOMATION, JSON_PTR(cJSON_Parse(siren_on.c_str()))), 0);
        for (int s = 0; s < 60; ++s) {  // until nobody repeats it any more
            pass(1000);
            EXPECT_EQ(sf_subdev_cmd_flush(), 0);
        }
        // No closing in between: the door merely repeats that it is open while b has last reported
        // off, and the command still goes out anew.
        report("a", "{'1':true}");
        EXPECT_THAT(commands(), ElementsAre(LIT));
        report("a", "{'1':false}");
        arm("0");
    }
}

TEST_F(AlarmRules, TheTimeToDisarmIsOneForAllRules) {
    put(rule("siren", {DOOR_OPENS, ARMED}, {wait(5), LIGHT_ON}, ALARM));
    put(rule("lamps", {SMOKE, ARMED}, {wait(9), set("c", "{'1':true}")}, ALARM));
    arm("1");
    // Door at 0, smoke at 3. By its own wait the lamp would come at 12, but both come at 5, when
    // the time begun by the first alarm ends; their order is left open.
    EXPECT_THAT(open_door(3000), IsEmpty());
    report("a", "{'2':true}");
    pass(3000, 500);
    EXPECT_THAT(commands(), testing::UnorderedElementsAre(LIT, R"(c {"1":true})"));
}

TEST_F(AlarmRules, AGasAlarmThatIsSilencedStillAirsTheRoom) {
    put(rule("gas", {DOOR_OPENS}, {LIGHT_ON, wait(600), set("c", "{'1':true}"), LIGHT_OFF}, ALARM));
    EXPECT_THAT(open_door(), ElementsAre(LIT));
    arm("0");
    pass(590'000, 10'000);
    EXPECT_THAT(commands(), IsEmpty());
    pass(10'000, 1000);
    EXPECT_THAT(commands(), ElementsAre(DARK));
}

TEST_F(AlarmRules, ADoorThatWasOpenAtArmingIsBypassed) {
    put(rule("thief", {DOOR_OPENS, ARMED}, {LIGHT_ON}, ALARM));
    report("a", "{'1':true}");
    arm("1");
    pass(2000, 1000);
    EXPECT_THAT(open_door(2000), IsEmpty());
}

TEST_F(AlarmRules, WhoeverLeavesAtTheLastMomentLeavesAGuardedHome) {
    report("c", "{'4':'pir'}");
    put(rule("door", {DOOR_OPENS, ARMED}, {LIGHT_ON}, ALARM));
    put(rule("lamp", {when("a", "'$dp3','>',50"), ARMED}, {LIGHT_ON}, ALARM));
    put(rule("hall", {when("c", "'$dp4','==','pir'"), ARMED}, {LIGHT_OFF}, ALARM));
    for (const char* holiday : {"first", "second"}) {
        SCOPED_TRACE(holiday);
        arm("1", 10);
        // Door, level and motion are reported at 9 s, inside the 10 s to leave. At 11 s a repeated
        // open or a 60 that is still over 50 is no alarm; closing and opening again is one, and so
        // is the next "pir", although the text is the same.
        pass(9000, 1000);
        report("a", "{'1':true,'3':70}");
        report("c", "{'4':'pir'}");
        pass(2000, 1000);
        report("a", "{'1':true,'3':60}");  // it tells it once more, or nearly the same
        EXPECT_THAT(commands(), IsEmpty());
        EXPECT_THAT(open_door(), ElementsAre(LIT));
        report("c", "{'4':'pir'}");
        EXPECT_THAT(commands(), ElementsAre(DARK));
        arm("0");
        report("a", "{'1':false,'3':0}");
    }
}

TEST_F(AlarmRules, ADisarmStopsWhatIsDeferredOrDue) {
    put(rule("thief", {DOOR_OPENS, ARMED}, {LIGHT_ON}, ALARM));
    arm("1");
    pass(2000, 1000);
    EXPECT_THAT(open_door(), ElementsAre(LIT));
    EXPECT_THAT(open_door(), IsEmpty());  // within the second
    report("a", "{'1':true}");
    arm("0");
    pass(2000, 500);
    EXPECT_THAT(commands(), IsEmpty());

    put(rule("thief", {DOOR_OPENS, ARMED}, {wait(3), LIGHT_ON}, ALARM));
    report("a", "{'1':false}");
    arm("1");
    pass(2000, 1000);
    EXPECT_THAT(open_door(2000), IsEmpty());
    ASSERT_EQ(home_security_get_alarm_delay_status(), ALARM_DELAY_RUNNING);
    std::promise<void> expired;
    // Holds up the worker, so that the expiry at 3 s has to queue behind the disarm. Settling
    // before `expired` is set would never end, which is why clock_pass moves the time and settle
    // follows later.
    ASSERT_EQ(scene_linkage_post([wait = expired.get_future().share()] {
                  wait.wait();
                  EXPECT_EQ(rori_iot_home_security_set("0", "user"), 0);
              }),
              0);
    clock_pass(1000);
    expired.set_value();
    settle();
    EXPECT_THAT(commands(), IsEmpty());
}

TEST_F(AlarmRules, ABrokenOneHarmsNoOther) {
    put(rule("hall", {DOOR_OPENS}, {LIGHT_ON}));
    // One met condition would be enough for this rule, yet the "$sun" condition keeps it from
    // firing; the door rule beside it is not affected.
    put(rule("odd", {DOOR_OPENS, when("", "'$sun','==','up'", "'entityType':12")},
             {set("c", "{'1':true}")}, "'ruleType':4,'matchType':1"));
    EXPECT_THAT(open_door(), ElementsAre(LIT));
}

TEST_F(AlarmRules, TheCheckAtArmingListsWhatHoldsAlready) {
    const auto listed = [](const TEXTS& conditions, const char* mode = "1") {
        TEXTS all = conditions;
        all.push_back(ARMED);
        put(rule("thief", all, {LIGHT_ON}, ALARM));
        TEXTS ids;
        EXPECT_EQ(secne_linkage_parse_alarm(mode, ids), 0);
        return ids;
    };
    sf_event_dp_register_cb([](auto id, uint8_t dpid) { return id == "b" && dpid == 1; });
    for (const char* id : {"gw1", "a", "b"})
        report(id, "{'1':true,'2':false,'3':60,'4':'pir','8':'sos'}");
    EXPECT_THAT(listed({when("b", "'$dp3','>',50"), DOOR_OPENS, when("b", "'$dp4','==','pir'")}),
                ElementsAre("b", "a"));
    EXPECT_THAT(listed({DOOR_OPENS}, "2"), IsEmpty());
    // The 60 of a is not over 60, and c has reported nothing. The other conditions are met or ask
    // for no value and still do not count, among them that of gw1, that of dp 1 on b, for which
    // the callback answers true, and the one marked skipCheck.
    EXPECT_THAT(listed({when("a", "'$dp3','>',60"), when("a", "'$dp2'", "'condType':2"),
                        when("c", "'$dp1','==',false"), when("gw1", "'$dp1','==',true"),
                        when("b", "'$dp1','==',true"), when("a", "'$dp4','==','pir'"),
                        when("a", "'$dp8','==','sos'"),
                        when("a", "'$dp1','==',true", "'extraInfo':{'skipCheck':1}")}),
                IsEmpty());
    world.offline_device = "a";
    EXPECT_THAT(listed({DOOR_OPENS}), IsEmpty());
}

// Arming asks the worker, which here is the one that arms.
TEST_F(AlarmRules, ARuleArmsAndDuringAnAlarmOnlyDisarms) {
    const auto button = [](const std::string& mode) {
        put(rule("button", {when("c", "'$dp1'", "'condType':2")},
                 {act("armedState", "", "{'mode':" + mode + '}')}));
        report("c", "{'1':true}");
        pass(2000, 1000);
        return home_security_get_mode();
    };
    put(rule("thief", {DOOR_OPENS, ARMED}, {LIGHT_ON}, ALARM));
    report("a", "{'1':true}");
    arm("0");  // for its delay of 0
    EXPECT_EQ(button("1"), "1");
    EXPECT_EQ(home_security_is_ignore_device("a"), 1);
    EXPECT_EQ(home_security_is_ignore_device("b"), 0);
    // With an alarm on, the request for mode "2" leaves "1" in place, whereas "0" is carried out.
    ASSERT_EQ(home_secruity_set_alarm_status(1, SECURITY_FROM_CLOUD), 0);
    EXPECT_EQ(button("2"), "1");
    EXPECT_EQ(button("0"), "0");
}

TEST_F(AlarmRules, AScheduleArmsTheOtherGatewaysToo) {
    const std::string at_noon =
        json("{'condType':1,'entityType':6,'expr':[{'time':'12:01','loops':'1111111'}]}");
    put(rule("night", {at_noon}, {act("armedState", "", "{'mode':1}")}));
    // Goes past 12:01, one minute after the fixture's noon. The mode is a number in the action and
    // is read back as text.
    pass(80'000, 20'000);
    EXPECT_EQ(home_security_get_mode(), "1");
    EXPECT_THAT(take_after("share mode "), ElementsAre("1"));
}

}  // namespace

// --- the other gateways

int lan_security_pub_sub_init(LAN_SECURITY_CBS_S) {
    return 0;
}

int lan_security_mode_set(const LAN_SECURITY_MODE_S& mode) {
    return noted("share mode", mode.mode);
}

int lan_alarm_state_set(const LAN_SECURITY_ALARM_S&) {
    return 0;
}
