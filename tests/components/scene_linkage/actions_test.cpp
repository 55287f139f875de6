/*
 * Runs the action lists of rules on a clock that the tests move and compares what goes out: device
 * and group commands, scenes, pauses, hook calls and log lines. A test stores rules with put,
 * starts them with run, a report or a delivered message, lets time go by with pass and reads the
 * result. commands() hands over what has been sent since it was last asked, so each check covers
 * the stretch before it, and a bare call throws that stretch away.
 */
#include "components/scene_linkage/rule_world.h"
#include "group_scene/group_scene.h"
#include "lan/lan_frame_types.h"
#include "runtime/tal_log.h"
#include "scene_linkage/run/lan_hooks.h"
#include "scene_linkage/run/rule_manager.h"
#include "scene_linkage/run/rule_set.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_report.h"
#include "subdev/subdev_base.h"
#include "svc_rori_cloud/cloud_log.h"

namespace {

using RuleActions = Rules;

// Overwrites rule "s" and runs it at once. The result holds what was sent before any time has
// passed, so whatever stands behind a wait is missing from it and has to be fetched with pass and
// commands.
TEXTS run_actions(const TEXTS& actions) {
    put(rule("s", {}, actions));
    run("s");
    return commands();
}

// `more` is pasted in directly behind the id, so it has to bring its own leading comma, as in
// ",'parentDevId':'gw1'"; local_scene takes it the same way.
std::string trigger(const std::string& id, const std::string& more = "") {
    return act("ruleTrigger", "", "{}", "'entityId':'" + id + "'" + more);
}

std::string local_scene(const std::string& gid, const std::string& more = "") {
    return act("dpIssue", "b", "{}", "'extraProperty':{'gid':'" + gid + "','sid':'2'}" + more);
}

TEST_F(RuleActions, GoInOrderAlsoAcrossADelay) {
    const std::string group =
        act("deviceGroupDpIssue", "", "{'cid':'c','ctype':2,'mbid':'7','dps':{'1':false}}");
    put(rule("s", {}, {LIGHT_ON, "{}", local_scene("7"), local_scene("07"), wait(5), group}));
    run("s");
    EXPECT_THAT(take_notes(), ElementsAre(R"(cmd b {"1":true})", "pause 30", "scene 7 2",
                                          "pause 30", "pause 30"));
    pass(4900);
    EXPECT_THAT(commands(), IsEmpty());
    pass(100);
    EXPECT_THAT(commands(), ElementsAre(R"(c {"1":false} to 7)"));
}

TEST_F(RuleActions, AChangedRuleStillEndsWhatItHasBegun) {
    // The run is in its wait when the rule changes. Of the command that follows, the switch-off of
    // b stays, since the run has switched b on, while '3':7 is cut out of it and the scene is not
    // run.
    const TEXTS bath = {LIGHT_ON, wait(5), set("b", "{'1':false,'3':7}"), local_scene("7"),
                        set("c", "{'1':true}")};
    const std::function<void()> changes[] = {
        [&] { put(rule("s", {}, bath, "'name':'bath'")); },
        [] { EXPECT_EQ(scene_linkage_rule_delete_single("s", LINKAGE_OWN), 0); },
        [] { EXPECT_EQ(scene_linkage_rule_type_clear(LINKAGE_OWN), 0); },
    };
    for (const auto& change : changes) {
        EXPECT_THAT(run_actions(bath), ElementsAre(LIT));
        change();
        pass(4900);
        EXPECT_THAT(commands(), IsEmpty());
        pass(10'000, 1000);
        EXPECT_THAT(take_notes(), testing::Contains(std::string("cmd ") + DARK).Times(1));
        EXPECT_THAT(take_notes("scene"), IsEmpty());
    }
    run_actions(bath);
    // Clearing the whole storage goes further than the three changes above: even the pending
    // switch-off is dropped.
    ASSERT_EQ(scene_linkage_rule_storage_clear_all(), 0);
    pass(10'000, 1000);
    EXPECT_THAT(commands(), IsEmpty());
}

TEST_F(RuleActions, AChangedRuleStillSwitchesOffWhatAHandHasSwitchedOn) {
    // `from` is the state before and `to` the one that sets the rule off. The rule then waits and
    // sets b back to `from`; during that wait it is replaced by one that differs in its delay, 9
    // seconds for 5.
    const auto change_while_waiting = [](const std::string& from, const std::string& to,
                                         const std::string& then = "{}") {
        const auto back_after = [&](int seconds) {
            put(rule("s", {when("b", "'$dp1','=='," + to)},
                     {wait(seconds), set("b", "{'1':" + from + '}'), wait(1), then}));
        };
        report("b", "{'1':" + from + '}');
        back_after(5);
        report("b", "{'1':" + to + '}');
        back_after(9);
        pass(20'000, 1000);
        return commands();
    };
    EXPECT_THAT(change_while_waiting("false", "true"), ElementsAre(DARK));
    EXPECT_THAT(change_while_waiting("true", "false"), IsEmpty()) << "a heater stays off";
    EXPECT_THAT(change_while_waiting("false", "true", LIGHT_ON), IsEmpty()) << "a freezer thaws";
}

TEST_F(RuleActions, ALaterRunOfTheRuleDecidesWhenItEnds) {
    const std::string toggle = act("toggle", "b", "{'1':0}");
    const struct {
        const char* what;
        TEXTS actions;
        // Runs start at 0 and 3 s, so the first ends at 5 and the second at 8. With an on and an
        // off, the count at 5 is 0 and at 8 it is 1: the lamp stays on for the full time of the
        // later run.
        size_t first_end, second_end;  // their commands
    } cases[] = {
        {"a value is left to it", {LIGHT_ON, wait(5), LIGHT_OFF}, 0, 1},
        {"a toggle is not", {toggle, wait(5), toggle}, 1, 1},
        {"nor what was not begun", {wait(5), LIGHT_ON}, 1, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        run_actions(c.actions);
        pass(3000, 1000);
        run("s");
        commands();
        pass(2000, 1000);
        EXPECT_EQ(commands().size(), c.first_end);
        pass(3000, 1000);
        EXPECT_EQ(commands().size(), c.second_end);
    }
}

TEST_F(RuleActions, AGroupHearsItsCommandAlsoWhenTheNamedMemberHasLeft) {
    ASSERT_EQ(group_scene_serve_init(dir.path()) + group_add_store("7", true, "c"), 0);
    EXPECT_THAT(run_actions({act("deviceGroupDpIssue", "",
                                 "{'cid':'gone','ctype':2,'mbid':'7','dps':{'1':true}}")}),
                ElementsAre(R"(c {"1":true} to 7)"));
}

// "a" and "b" are the two halves of a door.
TEST_F(RuleActions, ADoorThatARuleHasOpenedOpensNoOther) {
    sf_event_dp_register_cb([](auto id, uint8_t dpid) { return id != "c" && dpid == 1; });
    const std::string lamp = set("c", "{'1':true}");
    put(rule("there", {DOOR_OPENS}, {LIGHT_ON}));
    put(rule("later", {}, {wait(1), set("a", "{'1':true}")}));
    // Together with "there" this closes a circle: a opens b, and b opens a, both directly and one
    // second later through "later".
    put(rule("back", {when("b", "'$dp1','==',true")},
             {set("a", "{'1':true,'2':true}"), trigger("later"), lamp}));
    put(rule("tap", {}, {LIGHT_ON}));
    const auto opens = [](const char* id) {
        report(id, "{'1':true}");
        pass(2000, 1000);
        return commands();
    };
    const auto both = ElementsAre(R"(a {"1":true,"2":true})", R"(c {"1":true})", R"(a {"1":true})");
    for (int i = 0; i < 2; ++i) {
        EXPECT_THAT(opens("a"), ElementsAre(LIT));
        // Here b has been opened by the rule, not by a person. "back" still runs, but loses what
        // would open a: dp 1 is cut from its first command, and the command of "later" is missing
        // altogether.
        EXPECT_THAT(opens("b"), ElementsAre(R"(a {"2":true})", R"(c {"1":true})"));
    }
    // Somebody opens the other half: by phone, with a scene, and long after.
    (void)dp_recv_filtered(1, DP_CMD_LAN, "b");
    EXPECT_THAT(opens("b"), both);
    (void)dp_recv_filtered(1, DP_CMD_LAN, "a");
    EXPECT_THAT(opens("a"), ElementsAre(LIT));
    run("tap");
    EXPECT_THAT(commands(), ElementsAre(LIT));
    EXPECT_THAT(opens("b"), both);
    pass(20'000, 10'000);
    EXPECT_THAT(opens("a"), ElementsAre(LIT));
    pass(20'000, 10'000);
    EXPECT_THAT(opens("b"), both);
}

// They may be the passwords of a lock.
TEST_F(RuleActions, TheLogHidesTheirTexts) {
    static std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, tkl_log_output);
    tal_log_add_output_term("test", [](const auto& line) { log += line; });
    put(rule(
        "s", {when("a", "'$dp5','==','x'")},
        {set("b", "{'5':'open sesame'}"),
         act("deviceGroupDpIssue", "", "{'cid':'c','ctype':2,'mbid':'7','dps':{'5':'sesame'}}")}));
    report("a", "{'5':'sesame, please'}");
    report("a", "{'5':'x'}");
    EXPECT_EQ(commands().size(), 2u);
    tal_log_del_output_term("test");
    // Proves that the commands were logged at all; the next check alone would also hold for an
    // empty log.
    EXPECT_THAT(log, testing::HasSubstr(R"("5":"***")"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("sesame")));
}

TEST_F(RuleActions, RulesTriggerEachOtherButNotInACircle) {
    put(rule("ping", {}, {LIGHT_ON, trigger("pong"), trigger("pong"), trigger("shut")}));
    // pong is entered twice from ping and switches c each time, but its triggers of ping and of
    // itself are ignored, as both are already in the chain. shut, which has a condition of its
    // own, adds no command.
    put(rule("pong", {}, {trigger("ping"), trigger("pong"), set("c", "{'1':true}")}));
    put(rule("shut", {DOOR_OPENS}, {LIGHT_ON}));
    run("ping");
    EXPECT_THAT(commands(), ElementsAre(LIT, R"(c {"1":true})", R"(c {"1":true})"));

    // A wait ends the chain, so a rule may trigger itself behind one: runs at 0, 1, 2 and 3 s make
    // four commands.
    put(rule("blink", {}, {LIGHT_ON, wait(1), trigger("blink")}));
    run("blink");
    pass(3000, 1000);
    EXPECT_EQ(commands().size(), 4u);
}

TEST_F(RuleActions, AtMostAThousandDelaysWait) {
    put(rule("soon", {}, {wait(60), LIGHT_ON}));
    put(rule("later", {}, {wait(120), LIGHT_ON}));
    put(rule("half", {}, TEXTS(600, trigger("soon"))));
    put(rule("flood", {}, TEXTS(600, trigger("later"))));
    // 1200 delays are asked for and 1000 accepted: the 600 of soon and 400 of later, which makes
    // 1000 commands after 120 s. The single run of soon further down shows that expired delays
    // free their places.
    run("half");
    run("flood");
    pass(120'000, 60'000);
    EXPECT_EQ(commands().size(), 1000u);
    run("soon");
    pass(60'000, 60'000);
    EXPECT_THAT(commands(), ElementsAre(LIT));
}

TEST_F(RuleActions, AToggleTurnsTheValueThatIsOnItsWay) {
    const TEXTS toggle = {act("toggle", "b", "{'1':0}"), act("toggle", "b", "{'3':0}"),
                          act("toggle", "gone", "{'1':0}")};
    EXPECT_THAT(run_actions(toggle), ElementsAre(LIT));
    report("b", "{'1':true}");
    EXPECT_THAT(run_actions(toggle), ElementsAre(R"(b {"1":false})"));
    {
        const auto lamp = get_dev_cntl("b");
        const std::lock_guard lock(lamp->mtx);
        // Plants a false that is still being repeated while the last report says true. The toggle
        // turns the pending value, so it sends true; going by the report it would send false.
        lamp->find(1)->set_prop.prop_bool.value = 0;
        lamp->find(1)->state = LAST_CMD_E::repeated;
    }
    EXPECT_THAT(run_actions(toggle), ElementsAre(LIT));
}

TEST_F(RuleActions, AStepIsAShareOfTheMaximumAndStaysInItsRange) {
    // A step of 10 is 10 percent of the maximum: from 500 with a maximum of 1000 it goes down by
    // 100 to 400. At -90 with a maximum of 200 it is 20, and -110 is held at the minimum of -100.
    // In the last case maximum times step exceeds 32 bits and must still end at the maximum.
    const struct {
        const char* before;
        const char* step;
        int after;
    } cases[] = {
        {nullptr, "'min':-100,'max':300,'step':10,'type':'high'", 130},
        {"500", "'min':0,'max':1000,'step':10,'type':'low'", 400},
        {"-90", "'min':-100,'max':200,'step':10,'type':'low'", -100},
        {"-90", "'min':-100,'max':200,'step':10,'type':'high'", -70},
        {"190", "'min':-100,'max':200,'step':10,'type':'high'", 200},
        {"1", "'min':0,'max':2000000000,'step':2000000000,'type':'high'", 2000000000},
    };
    for (const auto& c : cases) {
        if (c.before) report("b", "{'3':" + std::string(c.before) + '}');
        EXPECT_THAT(run_actions({act("dpStep", "b", "{'dpId':3," + std::string(c.step) + '}')}),
                    ElementsAre(R"(b {"3":)" + std::to_string(c.after) + '}'));
    }
}

TEST_F(RuleActions, CheckDropsOnlyWhatChangesNothing) {
    const TEXTS dim = {
        act("dpIssue", "b", "{'1':true,'3':500}", "'strategyProperty':{'check':true}")};
    report("b", "{'1':true,'3':100}");
    EXPECT_THAT(run_actions(dim), ElementsAre(R"(b {"1":true,"3":500})"));
    report("b", "{'3':500}");
    EXPECT_THAT(run_actions(dim), IsEmpty());
}

// Switches are named like "a1": device and DP.
void keep_in_step(const std::string& id, const TEXTS& switches) {
    TEXTS conditions;
    TEXTS actions;
    for (const std::string& name : switches) {
        const std::string dp = name.substr(1);
        // Each switch is a condition that asks for no value, so both on and off reports count, and
        // it is a target too. With matchType 1 one of the conditions is enough.
        conditions.push_back(when(name.substr(0, 1), "'$dp" + dp + "'", "'condType':2"));
        actions.push_back(act("multiContrilGroup", name.substr(0, 1), "{}", "'dpId':" + dp));
    }
    put(rule(id, conditions, actions, "'matchType':1"));
}

TEST_F(RuleActions, SwitchesStayInStepAndEchoesEnd) {
    keep_in_step("stair", {"a1", "b1", "c4"});
    report("a", "{'1':true}");
    // The reporting switch gets the command too. For the switch with texts, on becomes "pir" and
    // off becomes "none"; the report of "far" further down counts as on, so it is an echo.
    EXPECT_THAT(commands(), ElementsAre(R"(a {"1":true})", LIT, R"(c {"4":"pir"})"));
    EXPECT_THAT(take_after("pause "), ElementsAre("30", "30", "30", "200"));
    report("b", "{'1':true}");
    report("c", "{'4':'far'}");
    pass(3000, 1000);
    EXPECT_THAT(commands(), IsEmpty());
    report("c", "{'4':'none'}");
    EXPECT_THAT(commands(),
                ElementsAre(R"(a {"1":false})", R"(b {"1":false})", R"(c {"4":"none"})"));

    // One that was out of reach repeats its old state.
    pass(2000, 1000);
    // b still tells the true from before the switch-off, and a confirms its false. Neither may
    // start a new round, while a's next true does.
    report("b", "{'1':true}");
    report("a", "{'1':false}");
    EXPECT_THAT(commands(), IsEmpty());
    report("a", "{'1':true}");
    EXPECT_EQ(commands().size(), 3u);
    keep_in_step("hall", {"a1", "b2"});
    report("a", "{'1':true}");
    EXPECT_THAT(commands(), IsEmpty());

    keep_in_step("numbers", {"a3", "b4"});
    report("a", "{'3':7}");  // the enum has no such place
    EXPECT_THAT(commands(), ElementsAre(R"(a {"3":7})"));

    keep_in_step("texts", {"a5", "b5"});
    keep_in_step("twin", {"a5", "c5"});  // the newer one takes the report
    // The quotes inside the text have to stay escaped in the commands, or its tail would be read
    // as a second value for dp 1.
    report("a", R"({'5':'x\',\'1\':true'})");
    EXPECT_THAT(commands(),
                ElementsAre(R"(a {"5":"x\",\"1\":true"})", R"(c {"5":"x\",\"1\":true"})"));

    keep_in_step("removed", {"x6", "b6", "c6"});
    report("b", "{'6':5}");
    EXPECT_THAT(commands(), ElementsAre(R"(b {"6":5})", R"(c {"6":5})"));

    keep_in_step("remote", {"b2", "c9"});  // each press tells the same
    for (const char* press : {"first", "second"}) {
        report("b", "{'2':true}");
        pass(2000, 1000);
        commands();
        report("c", "{'9':'single_click'}");
        EXPECT_EQ(commands().size(), 2u) << press;
        report("b", "{'2':false}");
        pass(2000, 1000);
    }
}

TEST_F(RuleActions, OtherGatewaysGetTheirActionsThroughTheHooks) {
    const auto hook = [](const char* name) {
        return [name](const ACTION_S& action, bool& run_here) {
            note("lan " + action.parent_id + ' ' + name);
            run_here = action.parent_id == "gw1";
            return 0;
        };
    };
    scene_linkage_rule_reg_lan_toggle_cb(hook("toggle"));
    scene_linkage_rule_reg_lan_rule_trigger_cb(hook("rule"));
    scene_linkage_rule_reg_lan_scene_cb(hook("scene"));
    scene_linkage_rule_reg_lan_dpstep_cb(hook("step"));
    scene_linkage_rule_reg_lan_group_cb(hook("group"));
    scene_linkage_rule_reg_lan_dpissue_cb(
        [](std::string_view gw_id, std::string_view cmd, bool, bool& run_here) {
            note("lan " + std::string(gw_id) + ' ' + std::string(cmd));
            run_here = true;
            return -1;
        });
    const std::string far = "'parentDevId':'gw2'";
    put(rule("shared", {}, {LIGHT_ON}), LINKAGE_CLUSTER);
    EXPECT_THAT(run_actions({
                    act("dpIssue", "x", "{'1':true}", far),
                    act("toggle", "b", "{'1':0}", far),
                    act("dpStep", "b", "{'dpId':3,'min':0,'max':9,'step':1,'type':'low'}", far),
                    act("deviceGroupDpIssue", "", "{'cid':'c','ctype':2,'mbid':'7','dps':{}}", far),
                    local_scene("7", ',' + far),
                    local_scene("7", ',' + far),
                    trigger("shared", ',' + far),
                    trigger("shared"),
                    trigger("shared", ",'parentDevId':'gw1'"),
                }),
                ElementsAre(LIT));
    // The two equal scenes arrive as one, and the trigger that names no gateway does not pass
    // through a hook.
    EXPECT_THAT(take_after("lan "),
                ElementsAre(R"(gw2 {"cid":"x","dps":{"1":true}})", "gw2 toggle", "gw2 step",
                            "gw2 group", "gw2 scene", "gw2 rule", "gw1 rule"));
    EXPECT_THAT(take_after("scene "), IsEmpty());
}

TEST_F(RuleActions, CloudAndPhonesRunScenes) {
    put(rule("12345678901234567890", {}, {LIGHT_ON}));
    GW_SUBDEV_MGR_CBS_S radio;
    radio.gw_dev_scene_cb = [](auto...) { return 0; };
    ASSERT_EQ(gw_subdev_reg_mgr_cbs(radio), 0);

    EXPECT_EQ(deliver(403, "{'sceneId':'12345678901234567890'}"), 0);
    // 21 digits instead of 20: the message is accepted but runs no rule. The two LIT below thus
    // come from the cloud message before it and the first LAN frame.
    EXPECT_EQ(deliver(403, "{'sceneId':'123456789012345678901'}"), 0);
    EXPECT_EQ(deliver(403, "{'sceneId':7}"), -1);
    const struct {
        uint32_t type;
        const char* text;
        int ret;
        const char* error;
    } frames[] = {
        {LAN_TYPE_SCENE_BY_ID, "{'sceneId':'12345678901234567890'}", 0, ""},
        {LAN_TYPE_SCENE_BY_ID, "{'sceneId':null}", -8, "data format error"},
        {LAN_TYPE_SCENE_BY_ID, "{'scene", -8, "data format error"},
        {LAN_TYPE_SCENE, "{'gid':'7','sid':'2'}", 0, ""},
        {LAN_TYPE_SCENE, "{'gid':'7','sid':2}", -8, "data format error"},
        {LAN_TYPE_SCENE, "{'gid':'0','sid':'2'}", -1, "scene execute error"},
    };
    for (const auto& frame : frames) {
        std::string error;
        EXPECT_EQ(deliver_lan(frame.type, frame.text, error), frame.ret) << frame.text;
        EXPECT_EQ(error, frame.error) << frame.text;
    }
    settle();
    EXPECT_THAT(commands(), ElementsAre(LIT, LIT));
    // The frame with a numeric sid was refused for its format and reaches no scene, while gid 0 is
    // passed on and its failure comes back as an error.
    EXPECT_THAT(take_after("scene "), ElementsAre("7 2", "0 2"));
}

TEST_F(RuleActions, TheLogIsWrittenOnceForAllThatHasHappened) {
    ASSERT_EQ(log_seq_set_max_cnt(1000), 0);
    const std::string path = dir.path() + "log_seq_linkage_info";
    put(rule("s", {}, {LIGHT_ON}));
    put(rule("r", {when("c", "'$dp1','==',true"), DOOR_OPENS}, {LIGHT_ON}, "'matchType':1"));
    run("nobody");
    pass(9000, 1000);
    for (int i = 0; i < 70; ++i) run("s");
    report("a", "{'1':true}");
    // Entries are gathered: nine seconds after the first one the file is still empty, at ten all
    // of them are there, from the unknown "nobody" to the report that set off "r".
    EXPECT_EQ(file_text(path), "");
    pass(1000, 1000);
    const std::string text = file_text(path);
    EXPECT_THAT(text, testing::StartsWith("0 4 nobody\n36 1 13058\n37 1 2\n"
                                          "38 4 not found exe scene\n39 1 1\n2 3 "));
    EXPECT_THAT(text, testing::HasSubstr("\n1 1 -1\n4 2 0\n0 4 s\n5 1 0\n9 1 63\n"));
    EXPECT_THAT(text, testing::EndsWith("\n1 1 1\n4 2 0\n0 4 r\n9 1 64\n"));
}

}  // namespace
