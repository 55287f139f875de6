// The second half of a scene comes exactly once.
#include <gmock/gmock.h>

#include "components/panel_scenes/scene_world.h"
#include "one_life.h"
#include "panel_scenes/scene_trigger.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const std::string OFF = turned("heater", false);

std::string night(int seconds) {
    return rule("night",
                {turn("a1", "heater", true), delay("a2", seconds), turn("a3", "heater", false)});
}

void run_night() {
    RORI_SCENE_STATUS_E status;
    ASSERT_EQ(rori_scene_triggle("night", status), 0);
    EXPECT_THAT(take(world().sent), ElementsAre(turned("heater", true)));
}

TEXTS sent_within(int64_t ms) {
    world_pass(ms);
    return take(world().sent);
}

// Ends without saving anything, as a power cut does.
void live(const TempDir& dir, const std::function<void()>& work) {
    one_life([&] {
        world().rules["night"] = night(90);
        world_start(dir.path());
        work();
    });
}

void begin_night() {
    world_connect();
    run_night();
}

TEST(Delays, OutlastReconnectsAndAJumpOfTheTimeOfDay) {
    const TempDir dir;
    world().rules["night"] = night(5);
    world_start(dir.path());
    begin_night();
    EXPECT_EQ(
        world_record("tm_sto_data", "night"),
        R"({"max_timer_num":5,"data":[{"time":1700000005,"tm_msg":{"id":"night","act_id":["a2","a1"]}}]})");
    for (const uint32_t time : {WORLD_TIME + 1, WORLD_TIME + 9000, WORLD_TIME - 9000})
        world_connect(time);
    EXPECT_THAT(sent_within(1999), IsEmpty());
    EXPECT_THAT(sent_within(1), ElementsAre(OFF));
    EXPECT_THAT(sent_within(100'000), IsEmpty());
    EXPECT_EQ(world_record("tm_sto_data", "night"), R"({"max_timer_num":5,"data":[]})");
}

TEST(Delays, ASixthDropsTheEarliest) {
    const TempDir dir;
    world().rules["night"] = night(10);
    world_start(dir.path());
    world_connect();
    for (int i = 0; i < 6; ++i) {
        run_night();
        world_pass(1000);
    }
    EXPECT_THAT(sent_within(4999), IsEmpty());
    for (int i = 0; i < 5; ++i) EXPECT_THAT(sent_within(1000), ElementsAre(OFF));
    EXPECT_THAT(sent_within(100'000), IsEmpty());
}

TEST(Delays, GoOnInTheRuleAsItIsThen) {
    const std::string on = turn("a1", "heater", true);
    const std::string group =
        action("a1", "deviceGroupDpIssue", "9", "{}", R"("parentDevId":"x,y",)");
    const struct {
        const char* what;
        TEXTS actions, sent;
    } cases[] = {
        {"one more before it",
         {turn("a0", "x", true), on, delay("a2", 1), turn("a4", "y", true)},
         {turned("y", true)}},
        {"no delay any more", {group, turn("a3", "heater", false)}, {OFF}},
        {"all new", {turn("b1", "x", true), turn("b2", "y", true)}, {}},
    };
    const TempDir dir;
    world_start(dir.path());
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        world().rules["night"] = night(5);
        begin_night();
        world().rules["night"] = rule("night", c.actions);
        ASSERT_EQ(world_notice("update", "UPD", "night"), 0);
        EXPECT_EQ(sent_within(5000), c.sent);
    }

    for (const bool by_reset : {false, true}) {
        world().rules["night"] = night(5);
        begin_night();
        by_reset ? reset_tell(GW_RESET_REMOTE_UNACTIVE) : void(world_notice("del", "DEL", "night"));
        EXPECT_EQ(world_record("tm_sto_data", "night"), "none");
        ASSERT_EQ(world_notice("add", "ADD", "night"), 0);
        EXPECT_THAT(sent_within(100'000), IsEmpty());
    }
}

TEST(Delays, ComeBackOnceAfterAPowerCut) {
    for (const int later_s : {30, 90'000}) {
        SCOPED_TRACE(later_s);
        const TempDir dir;
        live(dir, begin_night);
        live(dir, [] { EXPECT_THAT(sent_within(200'000), IsEmpty()); });  // nobody tells the time
        live(dir, [&] {
            world_connect(WORLD_TIME + later_s);
            if (later_s < 90) {
                EXPECT_THAT(sent_within(59'999), IsEmpty());
            }
            EXPECT_THAT(sent_within(1), ElementsAre(OFF));
        });
        live(dir, [&] {
            world_connect(WORLD_TIME + later_s + 100);
            EXPECT_THAT(sent_within(200'000), IsEmpty());
        });
    }
}

TEST(Delays, OpenNoDoorLate) {
    const auto live_on = [](const TempDir& dir, const std::function<void()>& work) {
        one_life([&] {
            world().shown = {{"door", "ms"}, {"lamp", "dj"}};
            world().rules["home"] =
                rule("home", {turn("a1", "lamp", true), delay("a2", 90), turn("a3", "door", true),
                              turn("a4", "lamp", false), delay("a5", 90), turn("a6", "door", false),
                              turn("a7", "lamp", true)});
            world_start(dir.path());
            work();
        });
    };
    const TEXTS door_and_off = {turned("door", true), turned("lamp", false)};
    const TEXTS door_and_on = {turned("door", false), turned("lamp", true)};
    for (const int late_s : {29, 31}) {
        SCOPED_TRACE(late_s);
        const bool is_late = late_s > 30;
        const TempDir dir;
        live_on(dir, [] {
            world_connect();
            RORI_SCENE_STATUS_E status;
            ASSERT_EQ(rori_scene_triggle("home", status), 0);
        });
        live_on(dir, [&] {
            world_connect(WORLD_TIME + 90 + uint32_t(late_s));
            EXPECT_EQ(sent_within(1), is_late ? TEXTS{turned("lamp", false)} : door_and_off);
        });
        live_on(dir, [&] {
            world_connect(WORLD_TIME + 150);
            EXPECT_EQ(sent_within(62'000), is_late ? TEXTS{turned("lamp", true)} : door_and_on);
        });
    }
}

TEST(Delays, OfBeforeTheLoadJoinTheStoredOnes) {
    const TempDir dir;
    live(dir, [] {
        begin_night();
        rcd_entry_kv_write("tm_sto_data", "gone", world_record("tm_sto_data", "night"));
        rcd_db_save_all();
    });
    live(dir, [] {
        run_night();
        world_connect(0);
        for (int i = 0; i < 10; ++i) world_pass(5000);
        uni_time_set(WORLD_TIME + 70, true);
        world_pass(5000);
        EXPECT_EQ(world_record("tm_sto_data", "gone"), "none");
        EXPECT_THAT(sent_within(15'000), ElementsAre(OFF));
    });
    live(dir, [] {
        world_connect(WORLD_TIME + 200);
        EXPECT_THAT(sent_within(1), ElementsAre(OFF));
    });
}

TEST(Delays, PassOverDamagedRecords) {
    const std::string sound = R"({"time":5,"tm_msg":{"id":"night","act_id":[7,"a2"]}})";
    const std::pair<std::string, size_t> cases[] = {
        {"{\"max_timer", 0},
        {R"({"max_timer_num":5,"data":{}})", 0},
        {R"({"max_timer_num":5,"data":[7,{"time":1e300,"tm_msg":{}},{"time":5},{"time":5,"tm_msg":{}},)" +
             sound + "]}",
         1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.first);
        const TempDir dir;
        live(dir, [&] {
            ASSERT_EQ(world_notice("add", "ADD", "night"), 0);
            rcd_entry_kv_write("tm_sto_data", "night", c.first);
            world_connect();
            EXPECT_EQ(sent_within(1), TEXTS(c.second, OFF));
        });
    }
}

}  // namespace
