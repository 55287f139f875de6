/*
 * Plays the cloud against the rule sync: a test changes the cloud's rules, sends a notice or asks
 * for a full sync, lets time pass, and reads the requests made. A notice leads to a detail request
 * and a single takeover report, while a full sync asks for the list, fetches what is new and
 * reports the whole set. Scenes carry their modify time in the command they send, so running one
 * reveals which version is active. Hooks in world.answers make requests fail or let something
 * happen while an answer is on its way.
 */
#include "scene_linkage/cloud/rule_sync.h"

#include <filesystem>

#include "components/scene_linkage/rule_world.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "scene_linkage/cloud/rule_commands.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/store/rule_storage.h"
#include "storage/store_file.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

// An empty body with code -1, whatever the cloud would usually have answered.
constexpr ANSWER_S (*FAILS)(ANSWER_S) = [](ANSWER_S) { return ANSWER_S{"", -1}; };

class RuleSync : public Rules {
protected:
    void SetUp() override {
        Rules::SetUp();
        test_cloud().connected = true;
    }

    // A scene that sets DP 3 of the lamp to its modify time.
    static std::string scene(const std::string& id, int time, const std::string& more = "") {
        // The time is used twice: scene("s", 2) is dated 2 and sends {"3":2}, from which
        // version_of reads the 2 back.
        const std::string number = std::to_string(time);
        return rule(id, {}, {set("b", "{'3':" + number + '}')}, "'gmtModified':" + number + more);
    }

    // Runs the scene as a side effect and uses up the commands sent so far. The number after the
    // first colon is parsed, and std::stoi stops at the closing brace.
    static int version_of(const std::string& id) {  // that runs; 0: none
        run(id);
        const TEXTS sent = commands();
        return sent.empty() ? 0 : std::stoi(sent.front().substr(sent.front().find(':') + 1));
    }

    // The cloud counts linkage types from 1, the code from 0, which is why update() adds 1. Kind 0
    // announces a changed rule, 1 a deletion and 6 a full sync.
    static void notice(int kind, const std::string& id, int cloud_type = 1) {
        EXPECT_EQ(deliver(49, "{'noticeType':" + std::to_string(kind) + ",'ruleId':'" + id +
                                  "','linkageType':" + std::to_string(cloud_type) + '}'),
                  0);
    }

    // The code that the cloud is told.
    static std::string update(const std::string& id, const std::string& text, int type = 0) {
        world.rules[type][id] = text;
        notice(0, id, type + 1);
        // A notice is held back for two seconds before the rule is fetched, so a shorter pass
        // would find no report. Anything but exactly one report yields an empty code.
        pass(2000, 1000);
        const TEXTS told = take_after("rule.takeover.single ");
        if (told.size() != 1) return "";
        const JSON_PTR body(cJSON_Parse(told[0].c_str()));
        const cJSON* result = cJSON_GetObjectItem(body.get(), "result");
        const std::string code = json_string(result, "code");
        EXPECT_EQ(bool(cJSON_IsTrue(cJSON_GetObjectItem(result, "success"))), code == "200");
        return code;
    }

    static void sync(int type = LINKAGE_OWN) {
        ASSERT_EQ(scene_linkage_update_from_server(type, 1), 0);
        pass(3, 1);
    }

    // Changing this map alone reaches nobody; the gateway learns of it through a notice or a sync.
    std::map<std::string, std::string>& cloud = world.rules[LINKAGE_OWN];
};

TEST_F(RuleSync, ANoticeBringsOneRule) {
    cloud["hall"] = rule("hall", {DOOR_OPENS}, {LIGHT_ON});
    notice(0, "hall");
    pass(1900);
    EXPECT_THAT(take_after("rule."), IsEmpty());
    pass(100);
    EXPECT_THAT(
        take_after("rule."),
        ElementsAre(R"(detail {"devId":"gw1","linkageType":1,"ruleIds":["hall"]})",
                    R"(takeover.single {"devId":"gw1","linkageType":1,"result":{"ruleId":"hall",)"
                    R"("gmtModified":1750000000000,"success":true,"code":"200"}})"));
    report("a", "{'1':true}");
    EXPECT_THAT(commands(), ElementsAre(LIT));

    EXPECT_EQ(update("s", scene("s", 1)), "200");
    report("a", "{'1':true}");  // the other rule remembers that it has run
    EXPECT_THAT(commands(), IsEmpty());
    EXPECT_EQ(update("s", scene("s", 2)), "200");
    EXPECT_EQ(version_of("s"), 2);
    // Being disabled is no failure: the cloud gets 200 and the rule stays in the store, but it
    // does not run.
    EXPECT_EQ(update("s", scene("s", 3, ",'enabled':false")), "200");
    EXPECT_EQ(version_of("s"), 0);
    EXPECT_THAT(stored_ids(), ElementsAre("hall", "s"));
    // A deletion takes effect at once, without the two seconds of a change.
    notice(1, "hall");
    EXPECT_THAT(stored_ids(), ElementsAre("s"));
}

TEST_F(RuleSync, TheCloudLearnsWhyARuleDoesNotRunHere) {
    EXPECT_EQ(update("s", scene("s", 1)), "200");
    // The refused version also ends the one before it: version_of gives 0, not 1.
    EXPECT_EQ(update("s", scene("s", 2, ",'matchType':9")), "F2003");
    EXPECT_EQ(version_of("s"), 0);
    EXPECT_EQ(update("s", scene("s", 3,
                                ",'preConditions':[{'condType':'timeCheck',"
                                "'expr':{'timeInterval':'night'}}]")),
              "F2004");
    // "cnt" is an id that the store does not take, which the cloud sees as F2001. Rules that
    // cannot be parsed give F2003 or F2004 instead.
    EXPECT_EQ(update("cnt", scene("cnt", 1)), "F2001");
    EXPECT_EQ(
        update("far",
               rule("far", {when("x", "'$dp1','==',true", "'parentDevId':'gw4'")}, {LIGHT_ON}),
               LINKAGE_CLUSTER),
        "F2003");

    pass(20'000, 1000);  // so that no other write is due
    // Arming the fault inside the answer makes the next change on the disk, the one that would
    // keep the fetched rule, the one that fails.
    world.answers["rule.detail"] = [](ANSWER_S usual) {
        store_fault_set(1, STORE_FAULT_E::fail);
        return usual;
    };
    EXPECT_EQ(update("s", scene("s", 4)), "F2001");
    EXPECT_EQ(version_of("s"), 0);
    EXPECT_THAT(stored_ids(), IsEmpty());
}

TEST_F(RuleSync, ARuleThatAFullDiskHasHalfTakenIsFetchedAgain) {
    const std::string records = dir.path() + "/rcdDb", away = dir.path() + "/away";
    pass(20'000, 1000);  // so that no other write is due
    world.answers["rule.detail"] = [&](ANSWER_S usual) {
        std::filesystem::rename(records, away);  // open files grow, but no new one fits
        return usual;
    };
    EXPECT_EQ(update("s", scene("s", 1)), "F2001");
    EXPECT_EQ(version_of("s"), 0);
    world.answers.clear();
    std::filesystem::rename(away, records);
    // The list still shows the same time 1, so the rule is fetched again only if the half-written
    // attempt does not count as present.
    sync();
    EXPECT_THAT(take_after("rule.takeover.all "), ElementsAre(HasSubstr(R"("ruleId":"s")")));
    EXPECT_EQ(version_of("s"), 1);
}

TEST_F(RuleSync, BadNoticesChangeNothing) {
    // An unknown kind is ignored with 0, while a missing or wrongly typed member gives -9. Type
    // 257 must not be cut to a byte, as 257 - 256 = 1 would pass for an own rule.
    const std::pair<const char*, int> cases[] = {
        {"{'ruleId':'s'}", -9},
        {"{'noticeType':'0','ruleId':'s'}", -9},
        {"{'noticeType':0,'ruleId':7}", -9},
        {"{'noticeType':6}", -9},
        {"{'noticeType':7,'ruleId':'s'}", 0},
        {"{'noticeType':0,'ruleId':'s','linkageType':0}", -2},
        {"{'noticeType':0,'ruleId':'s','linkageType':257}", -2},
    };
    for (const auto& [text, code] : cases) {
        const JSON_PTR data(cJSON_Parse(json(text).c_str()));
        EXPECT_EQ(scene_linkage_rule_update_notify(data.get()), code) << text;
    }
    // A notice for another linkage type is passed on as an event. That this is the sole note shows
    // that no request went to the cloud.
    ty_subscribe_event(LINKAGE_EVT_NOTICE, "test", [](void*) { return note("event "), 0; });
    notice(0, "s", 7);
    pass(5000, 1000);
    EXPECT_THAT(take_notes(), ElementsAre("event "));
}

TEST_F(RuleSync, AFullSyncFollowsTheList) {
    // With cnt and odd the list has 14 rules, fetched in two requests. The 12 sound ones are kept,
    // and the two others do not spoil the sync.
    for (int i = 1; i <= 12; ++i)
        cloud['r' + std::to_string(i)] = scene('r' + std::to_string(i), 1);
    cloud["cnt"] = scene("cnt", 1);
    cloud["odd"] = scene("odd", 1, ",'matchType':9");
    sync();
    EXPECT_THAT(take_after("rule.detail"), SizeIs(2));
    EXPECT_THAT(stored_ids(), SizeIs(12));
    EXPECT_THAT(take_after("rule.takeover.all "),
                ElementsAre(AllOf(HasSubstr(R"({"ruleId":"r12","gmtModified":1})"),
                                  Not(HasSubstr("odd")), Not(HasSubstr("failList")))));

    cloud.erase("cnt");
    cloud.erase("odd");
    cloud.erase("r1");
    take_after("rule.");
    // The list alone is enough to drop r1, so nothing is fetched or reported.
    sync();
    EXPECT_THAT(take_after("rule."), ElementsAre(R"(list {"devId":"gw1","linkageType":1})"));
    EXPECT_EQ(version_of("r1"), 0);
    cloud["r10"] = scene("r10", 2);
    sync();
    EXPECT_THAT(take_after("rule.detail"), ElementsAre(HasSubstr(R"(["r10"])")));
    EXPECT_EQ(version_of("r10"), 2);

    // A list with one bad entry is rejected as a whole. Following its sound part would keep r2 and
    // delete the rest of the 11 rules that remain after r1 went.
    for (const char* list : {"[{'ruleId':'r2','gmtModified':1},{'ruleId':3}]", "{}", ""}) {
        world.answers["rule.list"] = [list](ANSWER_S) { return ANSWER_S{list}; };
        sync();
        EXPECT_THAT(stored_ids(), SizeIs(11)) << list;
    }
    world.answers.clear();
    // A valid but empty list is different from a bad one: it deletes everything, and the cloud is
    // told so with an empty successList.
    cloud.clear();
    take_after("rule.");
    sync();
    EXPECT_EQ(version_of("r2"), 0);
    EXPECT_THAT(take_after("rule.takeover.all "), ElementsAre(HasSubstr(R"("successList":[])")));
}

// Up to four waiting notices are fetched one by one, the newest first. The fifth turns them into
// one request for the list, which is empty here, so no detail follows.
TEST_F(RuleSync, FiveNoticesAreAFullSync) {
    for (const char* id : {"1", "2", "3", "4"}) notice(0, id);
    pass(2500);
    EXPECT_THAT(take_after("rule."), ElementsAre(HasSubstr(R"(["4"])"), HasSubstr(R"(["3"])"),
                                                 HasSubstr(R"(["2"])"), HasSubstr(R"(["1"])")));
    for (const char* id : {"1", "2", "3", "4", "5"}) notice(0, id);
    pass(2500);
    EXPECT_THAT(take_after("rule.detail"), IsEmpty());
    EXPECT_THAT(take_after("rule.list"), SizeIs(1));
}

TEST_F(RuleSync, AnAnswerOnItsWayUndoesNoDeletionAndNoClearing) {
    const std::function<void()> meanwhile[] = {
        [] { notice(1, "s"); },
        [] { EXPECT_EQ(scene_linkage_rule_storage_clear_all(), 0); },
    };
    for (const auto& interrupt : meanwhile) {
        // `usual` already contains the rule when the cloud loses it and the interruption comes, so
        // the answer is outdated on arrival. The hook stays in place for the full sync below,
        // which is interrupted in the same way.
        world.answers["rule.detail"] = [&](ANSWER_S usual) {
            cloud.clear();
            interrupt();
            return usual;
        };
        update("s", scene("s", 1));
        pass(2, 1);
        EXPECT_EQ(version_of("s"), 0);
        cloud["s"] = scene("s", 1);
        sync();
        EXPECT_EQ(version_of("s"), 0);
        EXPECT_THAT(stored_ids(), IsEmpty());
    }
}

TEST_F(RuleSync, ATakeoverIsRepeatedWithTheNewestList) {
    // The failed report for s is not repeated word for word. The later one is built from the set
    // of that moment, so it includes t, which was reported successfully in between.
    world.answers["rule.takeover.single"] = FAILS;
    world.answers["rule.takeover.all"] = FAILS;
    update("s", scene("s", 1));
    pass(1000);
    world.answers.clear();
    EXPECT_EQ(update("t", scene("t", 1)), "200");
    take_after("rule.");
    pass(70'000, 10'000);
    EXPECT_THAT(take_after("rule."),
                ElementsAre(R"(takeover.all {"devId":"gw1","linkageType":1,"successList":[)"
                            R"({"ruleId":"s","gmtModified":1},{"ruleId":"t","gmtModified":1}]})"));
}

TEST_F(RuleSync, RetriesPause) {
    world.answers["rule.list"] = FAILS;
    world.answers["ability"] = [](ANSWER_S) { return ANSWER_S(); };
    sync();
    pass(120'000, 1000);
    // The first request and its repeats make four in two minutes, so a failing cloud is not asked
    // without a pause.
    EXPECT_THAT(take_after("rule.list"), SizeIs(4));
    const TEXTS abilities = take_after("ability ");
    ASSERT_THAT(abilities, SizeIs(3));
    const JSON_PTR body(cJSON_Parse(abilities[0].c_str()));
    EXPECT_EQ(json_int(cJSON_GetObjectItem(body.get(), "abilityProperty"), "offlineDelayTime"),
              180);

    world.answers.clear();
    cloud["s"] = scene("s", 1);
    pass(600'000, 10'000);
    EXPECT_EQ(version_of("s"), 1);
    // After three failures the ability is not sent again by itself, although the list is still
    // retried; it takes a new sync to send it.
    EXPECT_THAT(take_after("ability "), IsEmpty());
    sync();
    pass(2000, 1000);
    EXPECT_THAT(take_after("ability "), SizeIs(1));
}

TEST_F(RuleSync, ASyncIsPutOffOnlyByTheCloudsAbsenceOrARestore) {
    notice(6, "");
    // The notice has already scheduled a sync of the own rules, and a later call with a longer
    // delay must not push it back. The cluster has its own timer and follows after its 60 seconds.
    ASSERT_EQ(scene_linkage_update_from_server(LINKAGE_OWN, 180'000), 0);
    ASSERT_EQ(scene_linkage_update_from_server(LINKAGE_CLUSTER, 60'000), 0);
    pass(1500);
    EXPECT_THAT(take_after("rule.list"), ElementsAre(HasSubstr(R"("linkageType":1)")));
    pass(60'000, 10'000);
    EXPECT_THAT(take_after("rule.list"), ElementsAre(HasSubstr(R"("linkageType":2)")));
    EXPECT_THAT(take_after("ability"), SizeIs(1));

    test_cloud().connected = false;
    sync();
    EXPECT_THAT(take_after("rule.list"), IsEmpty());
    test_cloud().connected = true;
    pass(60'000, 10'000);
    EXPECT_THAT(take_after("rule.list"), SizeIs(1));

    set_gw_ext_stat(GW_EXT_RESTORE);
    sync();
    EXPECT_THAT(take_after("rule.list"), IsEmpty());
    set_gw_ext_stat(GW_EXT_NORMAL);
    // During a restore the sync waits far longer than the minute that suffices after a lost
    // connection; 11,000 seconds are a little over three hours.
    pass(11'000'000, 1'000'000);
    pass(1, 1);
    EXPECT_THAT(take_after("rule.list"), SizeIs(2));
}

TEST_F(RuleSync, RulesOfTheClusterAreLoadedWhenTheyAreNeeded) {
    // Written straight to the store, so nothing has loaded it yet. It starts to run when the first
    // update for the cluster brings in that set.
    ASSERT_EQ(scene_linkage_storage_write(LINKAGE_CLUSTER, "old", scene("old", 1)), 0);
    EXPECT_EQ(update("moved", scene("moved", 1)), "200");
    EXPECT_EQ(version_of("old"), 0);
    // The same id now arrives as a cluster rule and must leave the own set; otherwise the scene
    // would exist twice.
    EXPECT_EQ(update("moved", scene("moved", 2), LINKAGE_CLUSTER), "200");
    EXPECT_EQ(version_of("old"), 1);
    EXPECT_EQ(version_of("moved"), 2);
    EXPECT_THAT(stored_ids(LINKAGE_OWN), IsEmpty());

    ASSERT_EQ(scene_linkage_rule_type_clear(LINKAGE_CLUSTER), 0);
    ASSERT_EQ(scene_linkage_storage_write(LINKAGE_CLUSTER, "old", scene("old", 3)), 0);
    // Loading is deferred, so the rule written above runs only after settle().
    scene_linkage_rule_parse_later(LINKAGE_CLUSTER);
    settle();
    EXPECT_EQ(version_of("old"), 3);
}

}  // namespace
