/*
 * Puts rules as JSON text, feeds them device reports and checks which commands come out, and when.
 * The first tests ask when a condition counts as news, as a state or as unknown, for devices of
 * this gateway and of others; the later ones ask how runs are spaced, put off, held and retried.
 * Time moves by pass(), and commands() takes what has come out since its last call, so the order
 * of report, pass and commands decides to which step a command is reckoned. Device values outlast
 * a rule, so a case can depend on the reports before it.
 */
#include "components/scene_linkage/rule_world.h"
#include "runtime/plat_clock.h"
#include "scene_linkage/run/dp_detect.h"
#include "scene_linkage/run/rule_manager.h"
#include "scene_linkage/run/status_conditions.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_reliable.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_sync.h"

namespace {

using RuleConditions = Rules;

// With it a condition runs its rule at each report in which it holds; without it, a switch that
// stays on has to go off before it can run the rule again.
constexpr char REPEAT[] = "'trigger':1";
// One condition that holds is enough; a rule without a matchType needs all of them.
constexpr char ANY[] = "'matchType':1";

// Gives the fields for the last argument of rule(). With match_type 1 one condition that holds is
// enough, even if another is unknown.
std::string status(const TEXTS& conditions, int match_type = 2) {
    std::string list;
    for (const std::string& one : conditions) list += (list.empty() ? "" : ",") + one;
    return "'subMatchType':" + std::to_string(match_type) + ",'statusConditions':[" + list + ']';
}

void report_from(const char* gw_id, const char* dev_id, const std::string& dps) {
    EXPECT_EQ(scene_linkage_dp_detect_match(dev_id, json(dps), gw_id, LINKAGE_CLUSTER, false), 0);
    settle();
}

TEST_F(RuleConditions, ReportsRunRules) {
    struct STEP_S {
        const char* dev_id;
        const char* dps;
        size_t runs;
        // 0 is a report of the device's own accord; 1 and 2 are answers, which tell the state but
        // as a rule run nothing. The alarm of DP 11 is the exception: its first answer runs the
        // rule.
        uint8_t form = 0;
    };
    const std::string c_is_on = when("c", "'$dp1','==',true");
    const std::string c_was_on = when("c", "'$dp2','==',true");
    const std::string b_unlocks = when("b", "'$dp2','==',true");
    // In the range case 35 meets only the lower bound and 15 only the upper, 20 is not above 20,
    // and 29 meets both. Judging one bound by an older value would run the rule too early.
    const struct {
        const char* what;
        TEXTS conditions;
        std::vector<STEP_S> steps;
        std::string more = "";
    } cases[] = {
        {"a value from before the rule counts, but runs nothing",
         {DOOR_OPENS, c_was_on},
         {{"c", "{'2':true}", 0}, {"a", "{'1':true}", 1}}},
        {"also in an expression",
         {DOOR_OPENS, c_was_on},
         {{"c", "{'2':true}", 0}, {"a", "{'1':true}", 1}},
         "'matchType':3,'expr':'c1 && c2'"},
        {"it runs the rule when it comes anew",
         {c_was_on},
         {{"c", "{'2':true}", 0}, {"c", "{'2':false}", 0}, {"c", "{'2':true}", 1}}},
        {"edge",
         {DOOR_OPENS},
         {{"a", "{'2':true,'1':true}", 1},
          {"a", "{'1':true}", 0},
          {"c", "{'1':false}", 0},
          {"a", "{'2':false}", 0},
          {"a", "{'1':false}", 0},
          {"a", "{'1':true}", 1}}},
        {"repeat",
         {when("a", "'$dp1','==',true", REPEAT)},
         {{"a", "{'1':true}", 1}, {"a", "{'1':true}", 1}}},
        {"a range is judged by the new value at both ends",
         {when("a", "'$dp3','>',20", REPEAT), when("a", "'$dp3','<',30", REPEAT)},
         {{"a", "{'3':35}", 0}, {"a", "{'3':15}", 0}, {"a", "{'3':20}", 0}, {"a", "{'3':29}", 1}}},
        {"a number that differs is news, although it held before",
         {when("a", "'$dp3','>',20")},
         {{"a", "{'3':29}", 0}, {"a", "{'3':30}", 1}}},
        {"so are two DPs of one report",
         {DOOR_OPENS, when("a", "'$dp2','==',true")},
         {{"a", "{'1':true,'2':false}", 0},
          {"a", "{'1':false,'2':true}", 0},
          {"a", "{'1':true,'2':true}", 1}}},
        {"two causes in one report are one run",
         {when("a", "'$dp3','>=',5"), when("a", "'$dp6','<=',3")},
         {{"a", "{'3':5,'6':3}", 1}, {"a", "{'3':-5,'6':4}", 0}, {"a", "{'3':4,'6':0}", 1}},
         ANY},
        {"enum and string",
         {when("a", "'$dp4','==','far'"), when("c", "'$dp5','==','home'")},
         {{"a", "{'4':'far'}", 0}, {"c", "{'5':'homer'}", 0}, {"c", "{'5':'home'}", 1}}},
        {"an operand of another kind, or an order without numbers",
         {when("a", "'$dp1','==',1"), when("a", "'$dp1','>=',true")},
         {{"a", "{'1':true}", 0}},
         ANY},
        {"judge only",
         {DOOR_OPENS, when("c", "'$dp1','==',true", "'extraInfo':{'condStrategy':1}")},
         {{"c", "{'1':false}", 0},
          {"a", "{'1':true}", 0},
          {"c", "{'1':true}", 0},
          {"a", "{'1':false}", 0},
          {"a", "{'1':true}", 1}}},
        {"an answer tells the state",
         {DOOR_OPENS},
         {{"a", "{'1':true}", 0, 1},
          {"a", "{'1':true}", 0},
          {"a", "{'1':false}", 0, 2},
          {"a", "{'1':true}", 0, 2},
          {"a", "{'1':false}", 0, 1},
          {"a", "{'1':true}", 1}}},
        {"but smoke may have begun while the gateway was off",
         {when("a", "'$dp11','==','alarm'", REPEAT), when("a", "'$dp4','==','alarm'"), DOOR_OPENS},
         {{"a", "{'4':'alarm'}", 0, 1},
          {"a", "{'11':'alarm'}", 1, 1},
          {"a", "{'11':'alarm'}", 0, 1},
          {"a", "{'1':true}", 0, 1},
          {"a", "{'11':'normal'}", 0},
          {"a", "{'11':'alarm'}", 1}},
         ANY},
        {"an event is news each time, but no answer is one",
         {b_unlocks},
         {{"b", "{'2':true}", 1},
          {"b", "{'2':true}", 0, 1},
          {"b", "{'2':true}", 0, 2},
          {"b", "{'2':true}", 1}}},
        {"it holds for its own report alone",
         {b_unlocks, DOOR_OPENS},
         {{"a", "{'1':false}", 0},
          {"b", "{'2':true}", 0},
          {"a", "{'1':true}", 0},
          {"b", "{'2':true}", 1},
          {"b", "{'2':true}", 1}}},
        {"so does a press",
         {when("c", "'$dp9','==','single_click'"), DOOR_OPENS},
         {{"c", "{'9':'single_click'}", 0},
          {"a", "{'1':true}", 0},
          {"c", "{'9':'single_click'}", 1},
          {"c", "{'9':'single_click'}", 1}}},
        {"how a device is set to work is no press",
         {when("c", "'$dp10','==','click'"), DOOR_OPENS},
         {{"c", "{'10':'click'}", 0}, {"a", "{'1':true}", 1}}},
        {"also when it counts only after a while",
         {when("c", "'$dp8','==','sos'", "'entityType':13,'extraInfo':{'timeWindow':1}"),
          DOOR_OPENS},
         {{"c", "{'8':'sos'}", 0}, {"a", "{'1':true}", 0}, {"c", "{'8':'sos'}", 1}}},
        {"any report",
         {when("a", "'$dp3'", "'condType':2")},
         {{"a", "{'3':1}", 1}, {"a", "{'3':1}", 1}, {"a", "{'1':true}", 0}}},
        {"somebody is there",
         {when("a", "'$dp4','==','none'", "'entityType':7,'extraInfo':{'delayTime':'0'}")},
         {{"a", "{'4':'far'}", 0}, {"a", "{'4':'pir'}", 1}}},
        {"the gateway's own",
         {when("", "'$dp1','==',true", "'entityId':'gw1'")},
         {{"gw1", "{'1':true}", 1}}},
        {"in an expression only what is new holds",
         {DOOR_OPENS, c_is_on},
         {{"c", "{'1':false}", 0},
          {"a", "{'1':true}", 0},
          {"c", "{'1':true}", 1},
          {"c", "{'1':false}", 0},
          {"c", "{'1':true}", 0}},
         "'matchType':3,'expr':'c1 && c2'"},
        {"a status condition holds a run back and starts none",
         {DOOR_OPENS},
         {{"c", "{'1':false}", 0},
          {"a", "{'1':true}", 0},
          {"c", "{'1':true}", 0},
          {"a", "{'1':true}", 1}},
         status({c_is_on})},
        {"also one that names this gateway",
         {when("a", "'$dp1','==',true", REPEAT)},
         {{"a", "{'1':true}", 1}, {"c", "{'1':false}", 0}, {"a", "{'1':true}", 0}},
         status({when("c", "'$dp1','==',true", "'parentDevId':'gw1'")})},
        {"any status condition, of which one is unknown",
         {DOOR_OPENS},
         {{"a", "{'1':true}", 0}, {"c", "{'1':true}", 0}, {"a", "{'1':true}", 1}},
         status({when("gone", "'$dp1','==',false"), c_is_on}, 1)},
    };
    // Makes DP 2 of b an event, whose value holds for its own report alone, while the same DP of c
    // stays a lasting state.
    sf_event_dp_register_cb([](auto id, uint8_t dpid) { return id == "b" && dpid == 2; });
    for (const char* id : {"b", "c"}) report(id, "{'2':true}");
    for (const auto& c : cases) {
        // Only DP 1 of a is set back; other values carry over, so the order of the table counts.
        // The case on a number that differs starts with 29 because the range case left 29 behind:
        // the same value runs nothing, 30 does.
        report("a", "{'1':false}");
        const std::string id = "r" + std::to_string(&c - cases);
        put(rule(id, c.conditions, {LIGHT_ON}, c.more));
        for (size_t i = 0; i < c.steps.size(); ++i) {
            report(c.steps[i].dev_id, c.steps[i].dps, c.steps[i].form);
            // Longer than the second that must lie between two runs, so a run is reckoned to its
            // own step and does not put off that of the next.
            pass(2000, 1000);
            EXPECT_EQ(commands().size(), c.steps[i].runs) << c.what << ", report " << i;
        }
        ASSERT_EQ(scene_linkage_rule_delete_single(id, LINKAGE_OWN), 0);
    }
}

TEST_F(RuleConditions, ADoubledReportRunsEachRuleOnceTheNewestFirst) {
    put(rule("old", {DOOR_OPENS}, {LIGHT_ON}));
    put(rule("gone", {DOOR_OPENS}, {set("c", "{'2':true}")}));
    put(rule("new", {DOOR_OPENS}, {act("toggle", "c", "{'1':0}")}));
    // The rule between the other two goes, and the rest must still run newest first: the toggle of
    // c before the light.
    ASSERT_EQ(scene_linkage_rule_delete_single("gone", LINKAGE_OWN), 0);
    report_only("a", "{'1':true}");
    report("a", "{'1':true}");
    pass(3000, 1000);
    EXPECT_THAT(commands(), ElementsAre(R"(c {"1":true})", LIT));
}

TEST_F(RuleConditions, WhatADeviceHasMissedComesWithTheNextReportThatFindsThemTrue) {
    ASSERT_EQ(
        sf_reg_subdev_ops({[](auto&) {}, [](auto) { return true; }, [](auto) { return 1000; },
                           [](auto) { return true; }, [](auto) { return APPLIANCE_E::none; }}),
        0);
    // The wait comes before the report, so that its run is not put off by the one before.
    const auto measure = [](int degrees) {
        pass(2000, 1000);
        report("a", "{'3':" + std::to_string(degrees) + '}');
        return commands();
    };
    put(rule("cool", {when("a", "'$dp3','>',25")},
             {set("b", "{'1':false}"), set("c", "{'1':true}")}));
    report("b", "{'1':true}");
    EXPECT_EQ(measure(26).size(), 2u);
    EXPECT_THAT(measure(27), IsEmpty());
    {
        // Marks the command to b as missed under the device's mutex, which the block frees before
        // measure() sets the rules to work on b again. Then 28 must repeat the command to b but
        // not the one to c; 20 does not meet the condition and repeats nothing.
        const auto heater = get_dev_cntl("b");
        const std::lock_guard lock(heater->mtx);
        heater->find(1)->state = LAST_CMD_E::missed;  // the last command, which was "off"
    }
    EXPECT_THAT(measure(28), ElementsAre(DARK));
    EXPECT_THAT(measure(20), IsEmpty());
}

TEST_F(RuleConditions, AnOutdatedValueFromTheCloudReachesNoRule) {
    put(rule("r", {DOOR_OPENS}, {LIGHT_ON}));
    report("a", "{'1':true}");
    // DP 1 of a is known already, so only_unknown must keep this value out. Were it taken, the
    // next true would be a new edge and give a second command.
    const OBJ_DP_S shut = dp_make(1, PROP_BOOL, 0);
    (void)ty_dp_report({.dev_id = "a", .dps = &shut, .cnt = 1, .form = 1}, {.only_unknown = true});
    pass(2000, 1000);
    report("a", "{'1':true}");
    EXPECT_THAT(commands(), ElementsAre(LIT));
}

TEST_F(RuleConditions, TheClusterBringsOtherGatewaysDevices) {
    const std::string far = "'parentDevId':'gw2','trigger':1";
    const std::string warm = status({when("y", "'$dp3','>',20", far)});
    put(rule("r", {when("x", "'$dp1','==',true", far)}, {LIGHT_ON}, warm), LINKAGE_CLUSTER);
    put(rule("other", {}, {LIGHT_ON}, warm), LINKAGE_CLUSTER);
    EXPECT_THAT(take_after("forward "), testing::IsSupersetOf({"gw2/x", "gw2/y"}));
    // Two rules have the status condition on y, yet its value is asked for once. The value of x is
    // not asked for, as x only starts the rule.
    EXPECT_THAT(take_after("asked "), ElementsAre("gw2/y 3"));
    const auto runs = [](const char* gw_id) {
        pass(2000, 1000);
        report_from(gw_id, "x", "{'1':true}");
        return commands().size();
    };
    EXPECT_EQ(runs("gw2"), 0u);  // the value is not known yet
    // The answer with an array must be passed over without harm to the proper one after it. Then
    // 21 meets the condition, but an x reported by gw3 is not the x of gw2 and runs nothing.
    scene_linkage_sta_cond_sync_rsp("gw2", json("{'cid':'y','dps':[21]}"));
    scene_linkage_sta_cond_sync_rsp("gw2", json("{'cid':'y','dps':{'3':21}}"));
    EXPECT_EQ(runs("gw3"), 0u);
    EXPECT_EQ(runs("gw2"), 1u);

    // The deleted rule shares the condition on y, whose value must stay for the rule that is left.
    // Later the text '21' arrives, which is no number, and the condition no longer holds.
    ASSERT_EQ(scene_linkage_rule_delete_single("other", LINKAGE_CLUSTER), 0);
    EXPECT_EQ(runs("gw2"), 1u);
    report_from("gw2", "y", "{'3':'21'}");
    EXPECT_EQ(runs("gw2"), 0u);
    EXPECT_EQ(scene_linkage_dp_detect_match("x", "[1]", "gw2", LINKAGE_CLUSTER, false), -8);

    put(rule("own", {}, {LIGHT_ON}, status({when("c", "'$dp2','==',true")})));
    EXPECT_THAT(take_after("asked "), ElementsAre("/c 2"));
}

// --- flow control

using RuleFlow = Rules;

// Reports so often, and gives the seconds at which the rule has run.
std::vector<int> runs_at(int every_s, int for_s, int then_s = 0, const char* dps = "{'1':true}") {
    std::vector<int> seconds;
    // After for_s seconds of reports come then_s seconds of silence, in which a run put off
    // earlier can still show. Commands are taken before the clock moves, so what comes out during
    // a pass counts for the next second, and the last pass is not counted.
    for (int s = 0; s < for_s + then_s; ++s) {
        if (s < for_s && s % every_s == 0) report("a", dps);
        if (!commands().empty()) seconds.push_back(s);
        pass(1000, 1000);
    }
    return seconds;
}

// Builds the expected seconds: every(4, 64, {80, 92}) gives 0, 4, 8 and so on up to 64, then 80
// and 92. Counting down and inserting in front keeps them in ascending order.
std::vector<int> every(int step, int last, std::vector<int> then) {
    for (int s = last; s >= 0; s -= step) then.insert(then.begin(), s);
    return then;
}

TEST_F(RuleFlow, RunsAreASecondApart) {
    for (const bool is_event : {false, true}) {
        sf_event_dp_register_cb([is_event](auto, auto) { return is_event; });
        put(rule("r", {when("a", "'$dp1','==',true", is_event ? "" : REPEAT)}, {LIGHT_ON}));
        report("a", "{'1':true}");
        pass(300);
        report("a", "{'1':true}");
        report("a", "{'1':true}");
        // At 900 ms there is still the first run alone; at 1000 ms the second comes. Both reports
        // made at 300 ms share it, so the three seconds after that bring none.
        pass(600);
        EXPECT_EQ(commands().size(), 1u);
        pass(100);
        EXPECT_EQ(commands().size(), 1u);
        pass(3000, 1000);
        EXPECT_THAT(commands(), IsEmpty());
    }
}

TEST_F(RuleFlow, ARunThatWasPutOffIsDroppedWhenSomethingElseWasWantedSince) {
    put(rule("r", {when("a", "'$dp1','==',true", REPEAT)}, {LIGHT_ON, wait(60), LIGHT_OFF}));
    // If on was wanted meanwhile, the run put off goes ahead and gives one command; if off was
    // wanted, it is dropped and gives none, hence size_t(wanted).
    for (const int wanted : {1, 0}) {
        for (int i = 0; i < 2; ++i) report("a", "{'1':true}");
        EXPECT_THAT(commands(), ElementsAre(LIT));
        pass(500);
        const auto light = get_dev_cntl("b");
        const OBJ_DP_S value = dp_make(1, PROP_BOOL, wanted);
        std::unique_lock lock(light->mtx);
        dp_reliable_mark(*light, *light->find(1), value, false, plat_now_ms());
        // Freed before the clock moves on, as the run put off deals with the same device.
        lock.unlock();
        pass(500);
        EXPECT_EQ(commands().size(), size_t(wanted));
        pass(2000);
    }
}

TEST_F(RuleFlow, ARuleThatNeverStopsIsHeldRetriedAndRests) {
    const std::string chatty = rule("r", {when("a", "'$dp1','==',true", REPEAT)}, {LIGHT_ON});
    put(chatty);
    // A report each second gives 22 runs, at 0 to 21; then the rule is held, and runs again at 32
    // and 42. Putting it anew starts the count afresh. With a report every four seconds it is held
    // after the run at 64, the 17th.
    EXPECT_EQ(runs_at(1, 44), every(1, 21, {32, 42, 43}));
    put(chatty);
    EXPECT_EQ(runs_at(4, 93), every(4, 64, {80, 92}));  // the next wait is 12 s
}

TEST_F(RuleFlow, OnlyWhatNoRuleCanCauseIsMadeGoodAfterTheRest) {
    put(rule("r", {when("a", "'$dp1','==',true", REPEAT)}, {LIGHT_ON}));
    // Reports end at second 33, and what was held back after the run at 32 is let go: the 30 quiet
    // seconds bring nothing. With DP 7 the reports end at 35, and the run at 44, well into the
    // silence, makes good what was held back.
    EXPECT_EQ(runs_at(1, 34, 30), every(1, 21, {32}));
    put(rule("r", {when("a", "'$dp7','==',true", REPEAT)}, {LIGHT_ON}));
    EXPECT_EQ(runs_at(1, 36, 30, "{'7':true}"), every(1, 21, {34, 44}));  // the wait is 12 s
}

TEST_F(RuleFlow, ARetryThatFindsNothingLeavesNoRestBehind) {
    put(rule("r", {when("a", "'$dp1','==',true", REPEAT)}, {LIGHT_ON}));
    // The report at second 22 is held back. DP 1 is false before its retry comes, which thus finds
    // nothing to do; an hour later the rule must run at once on both new reports, at 0 and at 2.
    EXPECT_EQ(runs_at(1, 23), every(1, 21, {}));
    report("a", "{'1':false}");
    pass(3'600'000, 600'000);
    EXPECT_THAT(runs_at(2, 3), ElementsAre(0, 2));
}

}  // namespace
