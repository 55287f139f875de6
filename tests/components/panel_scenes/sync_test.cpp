// The scenes follow the cloud, and the lists show them.
#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "components/panel_scenes/scene_world.h"
#include "one_life.h"
#include "panel_scenes/scene_images.h"
#include "panel_scenes/scene_store.h"
#include "panel_scenes/scene_trigger.h"
#include "runtime/event_bus.h"
#include "storage/rcd_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The shown and the hidden list are both asked for under this name, so one answer set for it
// serves both requests.
constexpr char ALL[] = "thing.screen.linkage.rule.all";
constexpr char ONE[] = "thing.screen.linkage.rule";

// Changes the cloud's side alone; the scenes learn of it through a sync or a notice. An id that is
// already there gets the new rule. No lock is taken, so call it while no job runs.
void add(const std::string& id, const std::string& members = "", bool hidden = false) {
    (hidden ? world().hidden_rules : world().rules)[id] =
        rule(id, {turn("a", "lamp", true), delay("b", 1)}, members);
}

std::string ids(const RORI_SCENE_LIST& list) {
    std::string text;
    for (const RORI_SCENE_INFO_S& info : list) text += (text.empty() ? "" : " ") + info.id;
    return text;
}

// "SHOWN|HIDDEN"
std::string lists() {
    RORI_SCENE_LIST shown, hidden;
    EXPECT_EQ(rori_iot_scene_get_show_and_hide_list(shown, hidden), 0);
    return ids(shown) + '|' + ids(hidden);
}

RORI_SCENE_INFO_S info_of(const std::string& id) {
    RORI_SCENE_INFO_S info;
    EXPECT_EQ(rori_iot_scene_get_info(id, info), 0);
    return info;
}

// The result is dropped on purpose, because a scene may be deleted by another thread just as it is
// tapped.
void tap(const std::string& id) {
    RORI_SCENE_STATUS_E status;
    (void)rori_scene_triggle(id, status);
}

class Sync : public testing::Test {
protected:
    void SetUp() override { world_start(dir_.path()); }
    TempDir dir_;
};

TEST_F(Sync, ListsInTheScreensOrder) {
    // The text ends in a comma because rule() puts its own members right behind it.
    const auto light = [](int room, int kind, int sort) {
        return R"("resourceType":5,"parentRegionId":")" + std::to_string(room) +
               R"(","sceneType":)" + std::to_string(kind) + R"(,"sort":)" + std::to_string(sort) +
               ',';
    };
    add("old", R"("gmtCreate":1700000000000,"parentRegionId":"2",)");
    // The name has 33 bytes, as "ü" takes two in UTF-8. The check below wants the 31 letters back,
    // without half a character at the end.
    add("young", R"("gmtCreate":1700000000001,"name":")" + std::string(31, 'n') + "ü\",");
    add("l1", light(2, 2, 0));
    add("l2", light(1, 0, 2));
    add("l3", light(1, 0, 1));
    add("l4", light(1, 1, 9));
    add("l5", light(1, 2, 9));
    add("h1", light(1, 2, 0), true);
    add("h2", R"("resourceType":4,)", true);
    // Hidden and without a resourceType, so it is missing from the hidden list below.
    add("h3", "", true);
    world_connect();
    EXPECT_THAT(take(world().requests), ElementsAre(R"(all {"isShow":true,"lang":"zh"})",
                                                    R"(all {"isShow":false,"lang":"zh"})"));
    EXPECT_THAT(take(world().events), ElementsAre("lists 3", "change 6 "));
    // Plain scenes come first, the newest in front. Lights follow by room, then by sceneType from
    // 2 down, then by sort: in room 1 that is l5 (2), l4 (1), then l3 and l2 (both 0, sorts 1 and
    // 2), and l1 of room 2 is last.
    EXPECT_EQ(lists(), "young old l5 l4 l3 l2 l1|h2 h1");
    EXPECT_EQ(info_of("young").name, std::string(31, 'n'));

    ASSERT_EQ(world_notice("del", "HIDE", "l4"), 0);
    RORI_SCENE_LIST shown, hidden;
    // The plain list leaves out the lights, which the calls by room and by type do return.
    rori_iot_scene_get_list(shown);
    EXPECT_EQ(ids(shown), "young old");
    rori_iot_scene_get_list_by_room(2, shown, hidden);
    EXPECT_EQ(ids(shown) + '|' + ids(hidden), "old l1|");
    rori_iot_scene_get_list_by_type(RORI_SCENE_LIGHT, shown, hidden);
    EXPECT_EQ(ids(shown) + '|' + ids(hidden), "l5 l3 l2 l1|l4 h1");
    // A hidden scene stays in the lists but gives no info.
    EXPECT_EQ(rori_iot_scene_get_info("l4", shown.front()), -6);

    // The first list is to be shown, the second hidden. What is already so is not posted: "old" is
    // shown and l4 hidden, which leaves h1 for one request and l1,l2 for the other.
    EXPECT_EQ(rori_iot_scene_set_hide_stat(TEXTS{"old", "h1"}, TEXTS{"l4", "l1", "l2"}), 0);
    EXPECT_THAT(take(world().requests), ElementsAre("rori.device.screen.restore.resource 4 h1",
                                                    "rori.device.screen.hide.resource 4 l1,l2"));
    world().post_result = -1;
    // Succeeds although posting would fail, because l4 is hidden already and nothing is posted.
    // Showing it does post, and returns the failure.
    EXPECT_EQ(rori_iot_scene_set_hide_stat({}, TEXTS{"l4"}), 0);
    EXPECT_EQ(rori_iot_scene_set_hide_stat(TEXTS{"l4"}, {}), -1);
}

TEST_F(Sync, DeletesOnlyWhatAWholeAnswerLacks) {
    add("a");
    add("b");
    add("c");
    world_connect();
    take(world().events);
    // A failure, an object and null are not lists, so they must not be read as "the cloud has no
    // scenes".
    for (const char* answer : {"", "{}", "null"}) {
        world().answers[ALL] = answer;
        world_connect();
        EXPECT_EQ(lists(), "a b c|");
        EXPECT_THAT(take(world().events), IsEmpty());
    }
    // One bad entry does not spoil the answer: the number and the id of 21 characters are passed
    // over, "a" stays because it is named, and "d" is new. "b" and "c" are missing and go, along
    // with both their records.
    world().answers[ALL] = R"([7,{"id":"a","actions":[]},)" + rule(std::string(21, 'x'), {}) + ',' +
                           rule("d", {}) + ']';
    world_connect();
    EXPECT_EQ(lists(), "a d|");
    EXPECT_EQ(world_record("scene_sto", "b") + world_record("scene_data", "b"), "nonenone");

    ASSERT_EQ(rcd_db_save_all(), 0);
    // The count tells whether the store was written to. It stays 0 after a sync with the same
    // answer, and the rise at the end of the test shows that it does move.
    store_fault_set(0, STORE_FAULT_E::fail);
    world_connect();
    ASSERT_EQ(rcd_db_save_all(), 0);
    EXPECT_EQ(store_fault_count(), 0) << "nothing has changed";

    take(world().events);
    // An empty list, unlike "{}", is a whole answer, so every scene goes.
    world().answers[ALL] = "[]";
    world_connect();
    EXPECT_EQ(lists(), "|");
    EXPECT_THAT(take(world().events), ElementsAre("lists 3", "change 6 "));
    ASSERT_EQ(rcd_db_save_all(), 0);
    EXPECT_GT(store_fault_count(), 0);
}

TEST_F(Sync, TakesEachNoticeAndTellsOfIt) {
    add("a");
    const auto rename = [] { add("a", R"("name":"New",)"); };
    const auto fail = [] { world().answers[ONE] = ""; };
    // An answer that carries another id than the one asked for must change nothing.
    const auto foreign = [] { world().answers[ONE] = rule("other", {}); };
    // The steps form one story, each starting from the scenes that the last one left. The number
    // after "change" follows the source: ADD 1, DEL 2, UPD 3, HIDE 4, RESTORE 5, an unknown one 0.
    // Adding "b", which the cloud does not have, is told as 2, like a deletion.
    const struct {
        const char *type, *source, *id;
        int ret;
        const char* lists;
        TEXTS events;
        std::function<void()> before = [] {};
    } steps[] = {
        {"add", "ADD", "a", 0, "a|", {"lists 3", "change 1 a"}},
        {"add", "UPD", "a", 0, "a|", {"lists 3", "change 3 a"}},
        {"update", "UPD", "a", 0, "a|", {"name a New", "lists 3", "change 3 a"}, rename},
        {"update", "UPD", "a", 0, "a|", {}, fail},
        {"add", "ADD", "a", 0, "a|", {}, foreign},
        {"add", "ADD", "b", 0, "a|", {"change 2 b"}},
        {"update", "ADD", "b", 0, "a|", {}},
        {"del", "HIDE", "a", 0, "|a", {"lists 3", "change 4 a"}},
        {"update", "UPD", "a", 0, "|a", {"lists 3", "change 3 a"}},
        {"add", "RESTORE", "a", 0, "a|", {"lists 3", "change 5 a"}},
        {"del", "WHY", "a", 0, "a|", {"change 0 a"}},
        {"all", "WHY", "", 0, "a|", {}},
        {"move", "ADD", "a", -1, "a|", {}},
        {"del", "DEL", "", -2, "a|", {}},
        {"del", "DEL", "a", 0, "|", {"lists 3", "change 2 a"}},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        world().answers.clear();
        // Runs after the clearing, so that a set answer holds for one step. The renamed rule is
        // not an answer and lasts through the later steps.
        step.before();
        EXPECT_EQ(world_notice(step.type, step.source, step.id), step.ret);
        EXPECT_EQ(lists(), step.lists);
        EXPECT_EQ(take(world().events), step.events);
    }
}

TEST_F(Sync, MakesUpForASceneThatCouldNotBeFetched) {
    add("a");
    // The single fetch and the lists both fail, so neither way can bring the scene yet. The notice
    // still returns 0, since the fetch is not part of its result.
    world().answers = {{ONE, ""}, {ALL, ""}};
    ASSERT_EQ(world_notice("add", "ADD", "a"), 0);
    world_pass(2000);
    EXPECT_EQ(lists(), "|");
    world().answers.clear();
    // No new notice or connection comes in between: the scenes have to ask again by themselves
    // within this time.
    world_pass(120'000);
    EXPECT_EQ(lists(), "a|");
}

TEST_F(Sync, BeginsASecondAfterEachOfItsReasons) {
    const auto light = [](const std::string& body) {
        return world_message(
            903, R"({"type":"update","data":{"type":"screen_light","body":)" + body + "}}");
    };
    const std::function<int()> reasons[] = {
        [] { return ty_publish_event("family_init_ok"); },
        [] { return ty_publish_event("cc_lang_change"); },
        [] { return world_notice("all", "ALL", ""); },
        [&] { return light(R"({"light_event_type":"SORT"})"); },
    };
    for (const auto& reason : reasons) {
        // The reason comes again at 999 ms, and the sync must still start at 1000. It must not add
        // a sync of its own either: that would fall at 1999, where the next round expects no
        // requests.
        EXPECT_EQ(reason(), 0);
        world_pass(999);
        EXPECT_EQ(reason(), 0);  // puts nothing off
        EXPECT_THAT(take(world().requests), IsEmpty());
        world_pass(1);
        // One request for the shown list and one for the hidden.
        EXPECT_EQ(take(world().requests).size(), 2u);
    }
    EXPECT_EQ(light(R"({"ruleId":7,"light_event_type":"UPD"})"), -2);
    EXPECT_EQ(light(R"({"ruleId":"a"})"), -2);
    // Another kind of 903 message is not for the scenes and is no failure, unlike the malformed
    // ones around it.
    EXPECT_EQ(world_message(903, R"({"data":{"type":"screen"}})"), 0);
    EXPECT_EQ(world_message(401, R"({"type":"add","data":7})"), -6);
}

TEST_F(Sync, BringsNothingBackThatWentWhileItWaited) {
    const std::function<void()> ways[] = {
        [] { world_message(401, R"({"type":"del","data":{"id":"a","source":"DEL"}})"); },
        [] { reset_tell(GW_RESET_CLOUD_FACTORY); },
    };
    for (const auto& remove : ways) {
        add("a");
        world_connect();
        std::promise<void> asked, go;
        world().on_request = [&](auto) {
            // Holds the first request alone; a second set_value() on the promise would throw.
            world().on_request = nullptr;
            asked.set_value();
            go.get_future().wait();
        };
        ty_publish_event("mqtt.con");
        // Moves the clock without settling, because the sync is about to block in the hook.
        clock_pass(1000);
        // From here on the answer that still has "a" is made but not yet taken in, so the removal
        // falls right between the two.
        asked.get_future().wait();
        remove();
        go.set_value();
        world_settle();
        EXPECT_EQ(lists(), "|");
        EXPECT_EQ(world_record("scene_sto", "a"), "none");
    }
}

// Uses no fixture, because each life calls world_start() itself on the same directory.
TEST(SceneStore, KeepsIconsCountsAndHidingOverARestart) {
    const TempDir dir;
    const std::string long_url = "https://i/" + std::string(200, 'u');
    const RORI_IMG_FILE_S files[] = {{"u1", dir / "1.png"}, {long_url, dir / "2.png"}};
    // Only the first file is put on disk. After the restart "a" keeps its path, while the path of
    // "c" comes back empty.
    put_file(files[0].path, "png");
    one_life([&] {
        world_start(dir.path());
        add("a", R"("coverIcon":"u1","icon":"no",)");
        add("b", R"("resourceType":5,"coverIcon":"u1",)");
        // A scene of resourceType 5 takes "icon" before "coverIcon"; "b" has no "icon" and falls
        // back to its cover, while the plain "a" uses the cover although it has both.
        add("c", R"("resourceType":5,"coverIcon":"no","icon":")" + long_url + "\",");
        add("d");
        add("e");
        add("f");
        // Six scenes come for five places, so "f" is left out.
        rori_iot_scene_set_storage_limit(5);
        rori_scene_img_sync_delay_set(500);
        world_connect();
        EXPECT_THAT(take(world().image_urls), IsEmpty());
        world_pass(500);
        EXPECT_THAT(take(world().image_urls), ElementsAre("u1 u1 " + long_url));
        take(world().events);
        world().deliver_images(files);
        // The same paths again: the lists are told of, but no icon has changed.
        world().deliver_images(files);
        EXPECT_THAT(take(world().events),
                    ElementsAre("icon a", "icon b", "icon c", "lists 3", "lists 3"));
        tap("a");
        world_connect();
        world_notice("del", "HIDE", "d");
        // Compared to the byte, with the space before the brace and the NUL at the end. The sync
        // after the tap has not reset the count.
        EXPECT_EQ(world_record("scene_data", "a"), R"({"id":"a","frequency":1,"icon_path":")" +
                                                       files[0].path + R"(","is_hide":false })" +
                                                       '\0');
        // Spoils the store past the scene code. The cut rule must vanish, "e" must stay shown
        // because its record is broken as a whole, and "b" must live on without its record.
        rcd_entry_kv_write("scene_sto", "cut", R"({"id":"cut","na)");
        rcd_entry_kv_write("scene_data", "e", R"({"is_hide":true,"icon_path":7})");
        rcd_entry_kv_delete("scene_data", "b");
        rcd_db_save_all();
    });
    one_life([&] {
        world_start(dir.path());
        // "d" was hidden and has no resourceType, so neither list names it.
        EXPECT_EQ(lists(), "a e b c|");
        EXPECT_EQ(info_of("a"), (RORI_SCENE_INFO_S{"a", "Name", files[0].path, 1}));
        EXPECT_EQ(info_of("c").icon_path, "");
    });
}

TEST_F(Sync, LosesNoTapToSyncsNoticesAndImages) {
    constexpr int TAPS = 100;
    add("a", R"("coverIcon":"u",)");
    add("b");
    world_connect();
    // Declared before the thread, which is therefore joined before the flag goes away.
    std::atomic<bool> done = false;
    std::jthread taps([&] {
        for (int i = 0; i < TAPS; ++i) {
            tap("a");
            tap("b");
            lists();
        }
        done = true;
    });
    // "b" goes with each notice and comes back with the next sync, as the cloud still has it. Each
    // image path is a new one, so that "a" is rewritten while its taps are being counted.
    for (int i = 0; !done; ++i) {
        world_connect();
        world_notice("del", "DEL", "b");
        world_notice("update", "UPD", "a");
        const RORI_IMG_FILE_S file = {"u", std::to_string(i)};
        world().deliver_images({&file, 1});
    }
    EXPECT_EQ(info_of("a").frequency, TAPS);
}

}  // namespace
