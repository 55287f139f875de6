// What outlives a start. Each life is a process of its own.
#include <filesystem>
#include <fstream>

#include "components/scene_linkage/rule_world.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "runtime/uni_time.h"
#include "scene_linkage/run/offline_control.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/scene_linkage_engr.h"
#include "scene_linkage/store/rule_storage.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

using testing::AnyOf;
using testing::HasSubstr;

const std::string HALL = rule("hall", {DOOR_OPENS}, {LIGHT_ON});

// Reporting false first makes the following true a change. A rule whose condition already held
// would otherwise stay quiet, and the result would look as if no rule were loaded.
TEXTS open_door() {
    report("a", "{'1':false}");
    report("a", "{'1':true}");
    return commands();
}

// A failed ASSERT leaves this helper but not the calling test.
void store(const std::map<std::string, std::string>& rules, int type = LINKAGE_OWN) {
    for (const auto& [id, text] : rules) ASSERT_EQ(scene_linkage_storage_write(type, id, text), 0);
    ASSERT_EQ(scene_linkage_storage_save(type), 0);
}

// The folder is what one life hands to the next; whatever a life changes in memory is gone with
// its process. A test must therefore save before a life ends if a later one is to find the data.
class RuleStore : public testing::Test {
protected:
    // Expects the life to reach its end, unlike cut_everywhere, where being cut off is the normal
    // outcome.
    void live(const std::function<void()>& work, bool first_sync = false) {
        EXPECT_TRUE(one_life([&] {
            boot(dir.path(), first_sync);
            work();
        }));
    }

    // Gives `work` a copy of the folder, and cuts the power at each change of the disk in turn.
    void cut_everywhere(const std::function<void(const std::string& folder, int nth)>& work,
                        const std::function<void(const std::string& folder)>& check) {
        int nth = 1;
        // The loop ends with the first round in which `work` finishes before its nth change. If
        // the work made five changes, rounds 1 to 5 would be cut and round 6 would run whole;
        // `check` follows in that round as well. A failure also ends the loop.
        for (bool is_whole = false; !is_whole && !HasFailure(); ++nth) {
            SCOPED_TRACE(nth);
            // A fresh copy per round makes each cut start from the same state, and leaves `dir`
            // itself untouched for the rest of the test.
            const TempDir copy;
            std::filesystem::copy(dir.path(), copy.path(),
                                  std::filesystem::copy_options::recursive);
            is_whole = one_life([&] { work(copy.path(), nth); });
            one_life([&] { check(copy.path()); });
        }
        // After the loop nth is one more than the number of the whole round. A value above 4 thus
        // proves at least three cuts; if no fault had struck, nth would be 2.
        EXPECT_GT(nth, 4);
    }

    TempDir dir;
};

TEST_F(RuleStore, AStartNeedsNoCloudAndSkipsWhatIsBad) {
    live([] {
        // Two of the four must be skipped at the next start: b-cut is truncated JSON, and c-odd
        // has an unknown matchType. A disabled rule is still listed, and a rule wrapped in an
        // array is taken like a bare one.
        store({{"a-off", rule("a-off", {DOOR_OPENS}, {LIGHT_ON}, "'enabled':false,'name':'Off'")},
               {"b-cut", "{\"id\":"},
               {"c-odd", rule("c-odd", {}, {LIGHT_ON}, "'matchType':9")},
               {"hall", '[' + HALL + ']'}});
    });
    live([] {
        EXPECT_THAT(open_door(), ElementsAre(LIT));
        SCENE_LINKAGE_ALL_RULE_INFO_S rules;
        ASSERT_EQ(scene_linkage_rule_get_all(LINKAGE_OWN, rules), 0);
        EXPECT_THAT(rules, ElementsAre(testing::FieldsAre("a-off", "Off", true, false),
                                       testing::FieldsAre("hall", "", true, true)));
        ASSERT_EQ(scene_linkage_storage_save(LINKAGE_OWN), 0);
    });
    one_life([&] {
        open_stores(dir.path());
        // Set after the stores are open, so that their own opening does not count. The count of 0
        // below means that a start that finds nothing new changes nothing on the disk.
        store_fault_set(0, STORE_FAULT_E::fail);
        boot(dir.path());
        ASSERT_EQ(rcd_db_save_all(), 0);
        EXPECT_EQ(store_fault_count(), 0);
    });
}

TEST_F(RuleStore, AfterAPowerCutARuleIsOldOrNewAndAsTheCloudWasTold) {
    live([] { store({{"hall", HALL}}); });
    // The new version switches c instead of b and is one millisecond younger, so the command alone
    // tells which version survived.
    const std::string newer =
        rule("hall", {DOOR_OPENS}, {set("c", "{'1':true}")}, "'gmtModified':1750000000001");
    cut_everywhere(
        [&](const std::string& folder, int nth) {
            boot(folder);
            world.rules[LINKAGE_OWN]["hall"] = newer;
            // The empty file marks that the cloud was told. It has to be a file, because the life
            // that checks it is another process.
            world.answers["rule.takeover.single"] = [&](ANSWER_S usual) {
                std::ofstream(folder + "told");
                return usual;
            };
            // Armed after the boot, so that counting starts with the changes that the notice
            // causes.
            store_fault_set(nth, STORE_FAULT_E::exit);
            deliver(49, "{'noticeType':0,'ruleId':'hall'}");
            pass(2000, 1000);
            EXPECT_TRUE(std::filesystem::exists(folder + "told"));
        },
        [&](const std::string& folder) {
            boot(folder);
            const bool was_told = std::filesystem::exists(folder + "told");
            const char* now = R"(c {"1":true})";
            // Before the cloud was told, either version will do. Once it was told, both
            // alternatives are `now`, so the old rule no longer passes.
            EXPECT_THAT(open_door(), ElementsAre(AnyOf(now, was_told ? now : LIT)));
        });

    // The first sync tells the cloud, also when it has nothing to fetch.
    live(
        [] {
            test_cloud().connected = true;
            // The cuts worked on copies, so `dir` still holds this very rule with the same time
            // and there is nothing to fetch.
            world.rules[LINKAGE_OWN]["hall"] = HALL;
            pass(320'000, 10'000);
            EXPECT_THAT(take_after("rule.takeover.all"), ElementsAre(HasSubstr("hall")));
        },
        true);
}

class OldRuleStore : public RuleStore {
protected:
    // Twenty characters, the longest id that the parser accepts.
    static constexpr char LONG_ID[] = "12345678901234567890";

    void SetUp() override {
        one_life([&] {
            open_stores(dir.path());
            // The second entry is no rule, yet the third must still be found, so the takeover may
            // not stop at the first bad text.
            const std::pair<const char*, std::string> keys[] = {
                {"sclnk_1", HALL},
                {"sclnk_2", "no rule"},
                {"sclnk_3", rule(LONG_ID, {}, {LIGHT_ON})},
                {"scn_lnk_ttl_cnt", "3"},
                {"sl_modify_time", "1234"},
                {"lan_lnk_1", rule("shared", {}, {LIGHT_ON})},
                {"lanlnk_ttl_cnt", "1"},
            };
            for (const auto& [key, text] : keys) ASSERT_EQ(wd_common_write(key, with_nul(text)), 0);
            ASSERT_EQ(rcd_db_save_all(), 0);
        });
    }

    // One key from each of the two old sets serves as the sign that something was left behind.
    static bool has_old_keys() {
        std::string value;
        int index = 1;
        return wd_common_fuzzy_read("sclnk_", index, value) == 0 ||
               wd_common_read("lanlnk_ttl_cnt", value) == 0;
    }

    // Mode 1 must be set before the init, since without it the old rules are dropped. The fault is
    // armed after the stores are open, so nth counts the steps of the migration. The result of the
    // init is ignored, because it may fail here on purpose.
    static void migrate(const std::string& folder, int nth, STORE_FAULT_E fault) {
        open_stores(folder);
        scene_linkage_storage_set_mode(1);
        store_fault_set(nth, fault);
        (void)scene_linkage_storage_init();
    }

    // The mode is set again because this is a new process, and the boot has to complete what the
    // interrupted one left. The time 1234 comes from the old sl_modify_time, and a comparison of 0
    // means equal.
    static void expect_all_rules(const std::string& folder) {
        scene_linkage_storage_set_mode(1);
        boot(folder);
        EXPECT_THAT(stored_ids(), ElementsAre(LONG_ID, "hall"));
        EXPECT_THAT(stored_ids(LINKAGE_CLUSTER), ElementsAre("shared"));
        EXPECT_EQ(scene_linkage_engr_modify_time_cmp(LINKAGE_OWN, 1234), 0);
        EXPECT_FALSE(has_old_keys());
    }
};

TEST_F(OldRuleStore, IsDroppedUnlessItIsWanted) {
    live([] {
        EXPECT_THAT(stored_ids(), IsEmpty());
        EXPECT_FALSE(has_old_keys());
    });
}

TEST_F(OldRuleStore, MovesWholeWhateverTheDiskDoes) {
    cut_everywhere(
        [](const std::string& folder, int nth) { migrate(folder, nth, STORE_FAULT_E::exit); },
        expect_all_rules);
    cut_everywhere(
        [](const std::string& folder, int nth) {
            migrate(folder, nth, STORE_FAULT_E::fail);
            // With a failing write the process lives on and would count as whole, which would end
            // the loop at once. Leaving with the fault's own exit code once the nth change was
            // reached makes cut_everywhere try the next one.
            if (store_fault_count() >= nth) _exit(STORE_FAULT_EXIT);
        },
        [](const std::string& folder) {
            scene_linkage_storage_set_mode(1);
            boot(folder);
            EXPECT_THAT(stored_ids(), ElementsAre(LONG_ID, "hall"));
        });
}

TEST_F(RuleStore, AClearingWorksBeforeTheInitAndEndsRunningRules) {
    const auto fill = [] {
        store({{"hall", HALL}});
        store({{"shared", rule("shared", {}, {LIGHT_ON})}}, LINKAGE_CLUSTER);
    };
    const auto expect_none = [] {
        EXPECT_THAT(open_door(), IsEmpty());
        EXPECT_THAT(stored_ids(), IsEmpty());
        EXPECT_THAT(stored_ids(LINKAGE_CLUSTER), IsEmpty());
    };
    live(fill);
    // Only the stores are open here, without a boot, so the clearing has to work with no rules
    // loaded.
    one_life([&] {
        open_stores(dir.path());
        EXPECT_EQ(scene_linkage_rule_storage_clear_all(), 0);
    });
    live(expect_none);
    live(fill);
    // This time the rules are already running. The door must do nothing in the same life, so
    // emptying the store is not enough.
    live([&] {
        EXPECT_EQ(scene_linkage_rule_storage_clear_all(), 0);
        expect_none();
    });
}

TEST_F(RuleStore, AnInstallerReplacesTheSet) {
    constexpr int64_t TIME = 1750000000000;
    const auto update = [](int type, const std::string& rules) {
        const JSON_PTR message(cJSON_Parse(json("{'rules':[" + rules + "]}").c_str()));
        return scene_linkage_engr_update(type, 1, TIME, message.get());
    };
    gw_base_attr_set(0, 0);
    live([&] {
        // Returns 1 while no time is stored, and 0 once the stored time equals the given one.
        EXPECT_EQ(scene_linkage_engr_modify_time_cmp(LINKAGE_OWN, TIME), 1);
        EXPECT_EQ(update(2, HALL), -2);
        EXPECT_EQ(update(LINKAGE_OWN, "{}"), -9);
        EXPECT_EQ(update(LINKAGE_OWN, "{'id':'last_time'}"), RULE_STORAGE_FAILED);
        EXPECT_EQ(update(LINKAGE_OWN, HALL), 0);
        // The update by itself is followed by this reload and settle, which bring the new rules
        // into effect before a DP is reported.
        scene_linkage_engr_rule_reload(LINKAGE_OWN);
        settle();
        EXPECT_EQ(scene_linkage_dp_detect_cmd("a", R"({"1":true})", "", LINKAGE_OWN), 0);
        settle();
        EXPECT_THAT(commands(), ElementsAre(LIT));
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    live([&] {
        EXPECT_EQ(scene_linkage_engr_modify_time_cmp(LINKAGE_OWN, TIME), 0);
        scene_linkage_engr_rule_clear(LINKAGE_OWN);
        EXPECT_THAT(open_door(), IsEmpty());
        // An empty set is accepted. The clearing after it must then forget the stored time too, as
        // the comparison with 1 shows.
        EXPECT_EQ(update(LINKAGE_OWN, ""), 0);
        scene_linkage_engr_rule_clear(LINKAGE_OWN);
        EXPECT_EQ(scene_linkage_engr_modify_time_cmp(LINKAGE_OWN, TIME), 1);
    });
}

// --- the allowance for running without the cloud

using OfflineControl = RuleStore;

constexpr int64_t HOUR_MS = 3'600'000;
constexpr char RUNS[] = R"({"reqType": "linkageOfflineCntlStatusRep","isStop": false})";
constexpr char STOPPED[] = R"({"reqType": "linkageOfflineCntlStatusRep","isStop": true})";

int allow(const std::string& members) {
    return deliver_request("{'reqType':'linkageOfflineCntlSet'," + members + '}');
}

// Returns what was sent on the connection, which is empty when the cloud already knows the state.
TEXTS connect() {
    test_cloud().connected = true;
    ty_publish_event("mqtt.con");
    return take_after("mq 65 ");
}

TEST_F(OfflineControl, StopsWhileTheCloudIsAwayAndSaysSoLater) {
    live([] {
        store({{"hall", HALL}});
        EXPECT_THAT(connect(), ElementsAre(RUNS));
        for (const char* bad :
             {"'isEnable':1", "'isEnable':true", "'isEnable':true,'secFromNow':-1"})
            EXPECT_EQ(allow(bad), -8) << bad;
        EXPECT_EQ(allow("'isEnable':true,'secFromNow':10000"), 0);
        EXPECT_THAT(take_after("mq 65 "), ElementsAre(HasSubstr(R"("secFromNow":10000)")));
        uni_time_set(SUNDAY_NOON, true);  // the deadline was not known, and is none
        pass(2 * HOUR_MS + 2000, HOUR_MS);
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    live([] {
        // Of the 7202 seconds in the first life, 7200 carry over. That leaves 10000 - 7200 = 2800
        // seconds, so rules still run after 2799 and stop one second later.
        pass(2'799'000, HOUR_MS);
        EXPECT_THAT(open_door(), ElementsAre(LIT));
        pass(1000, 1000);
        EXPECT_THAT(open_door(), IsEmpty());
        EXPECT_THAT(connect(), ElementsAre(STOPPED));
        EXPECT_THAT(connect(), IsEmpty());
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    // Set outside, so that the next life starts connected. The stop outlives the restart and is
    // told again without a call to connect().
    test_cloud().connected = true;
    live([] {
        EXPECT_THAT(take_after("mq 65 "), ElementsAre(STOPPED));
        put(rule("s", {}, {LIGHT_ON}));
        // The stop also covers scenes that are started by hand, not just rules with a condition.
        run("s");
        EXPECT_THAT(commands(), IsEmpty());
        EXPECT_EQ(allow("'isEnable':false"), 0);
        EXPECT_THAT(take_after("mq 65 "), ElementsAre(HasSubstr("isEnable"), RUNS));
        EXPECT_THAT(open_door(), ElementsAre(LIT));
    });
}

TEST_F(OfflineControl, TheDeadlineCountsTheTimeWithoutPower) {
    live([] {
        uni_time_set(SUNDAY_NOON, true);
        EXPECT_EQ(allow("'isEnable':true,'secFromNow':50000"), 0);
        // The clock jumps over the whole allowance, while just one hour is then passed. An hour is
        // 3600 of 50000 seconds, so the stop can come from the deadline alone.
        uni_time_set(SUNDAY_NOON + 50000, true);
        pass(HOUR_MS, HOUR_MS);
        EXPECT_EQ(scene_linkage_offline_exe_cntl_is_stop(), 1);
        ASSERT_EQ(rcd_db_save_all(), 0);
        // A reset withdraws the allowance. The save after it lets the next life, which must not be
        // stopped, see that.
        reset_tell(GW_RESET_LOCAL_UNACTIVE);
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    live([] { EXPECT_EQ(scene_linkage_offline_exe_cntl_is_stop(), 0); });
}

TEST_F(OfflineControl, TakesOverTheOldTableAlsoWhenItIsOverdrawn) {
    one_life([&] {
        open_stores(dir.path());
        ASSERT_EQ(rcd_db_create("lkgOlExeCntl", 1024), 0);
        // 3600 seconds used out of 100 leave -3500. The remainder must count as used up and must
        // not wrap to a large positive number.
        for (const auto& [key, text] :
             {std::pair("is_enable", "1"), {"offline_dura", "100"}, {"cur_dura", "3600"}})
            ASSERT_EQ(rcd_entry_kv_write("lkgOlExeCntl", key, with_nul(text)), 0);
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    live([] {
        pass(1);
        EXPECT_EQ(scene_linkage_offline_exe_cntl_is_stop(), 1);
        // Starts as true, so that a call that left it unset would fail the test.
        bool exists = true;
        EXPECT_EQ(rcd_db_is_exist("lkgOlExeCntl", exists), 0);
        EXPECT_FALSE(exists);
    });
}

}  // namespace
