// What a tap sends, and by which road.
#include <gmock/gmock.h>

#include <future>

#include "components/panel_scenes/scene_world.h"
#include "eventually.h"
#include "panel_scenes/scene_lists.h"
#include "panel_scenes/scene_trigger.h"
#include "temp_dir.h"
#include "test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const std::string ON = R"({"1":true})";
// Ends in a comma, as `members` has to.
const std::string VIA_GW = R"("parentDevId":"gw",)";
const std::string ASKED = R"(trigger {"ruleId":"s"})";

class Trigger : public testing::Test {
protected:
    void SetUp() override {
        // "sub" and "tv" hang on "gw", and "fan" on "box". A remote's frame to "gw" names the node
        // by the part of "a002-v-1" before "-v-1".
        world().behind = {
            {"sub", {"gw", "a001"}}, {"tv", {"gw", "a002-v-1"}}, {"fan", {"box", "r1"}}};
        world_start(dir_.path());
    }

    // Drops the request that fetched the scene, so that what a test finds in `requests` later
    // comes from its taps.
    static void put(const TEXTS& actions, const std::string& id = "s") {
        world().rules[id] = rule(id, actions);
        ASSERT_EQ(world_notice("add", "ADD", id), 0);
        take(world().requests);
    }

    static uint16_t runs(const std::string& id = "s") {
        RORI_SCENE_INFO_S info;
        EXPECT_EQ(rori_iot_scene_get_info(id, info), 0);
        return info.frequency;
    }

    // Returns when the run is counted.
    RORI_SCENE_STATUS_E tap() {
        const uint16_t before = runs();
        const int ret = rori_scene_triggle("s", status_);
        EXPECT_EQ(ret, status_ == RORI_SCENE_CANNOT_RUN ? -1 : 0);
        // Waits for one more run after success and for none after failure. Checks on `sent` can
        // follow at once, because a run is counted when its sending is done.
        EXPECT_TRUE(eventually([&] { return runs() == before + (ret == 0); }));
        return status_;
    }

    // Counts since the last take() and removes nothing. The lock is needed because jobs add
    // requests meanwhile.
    static bool is_asked(size_t times) {
        return eventually([&] {
            const std::lock_guard lock(world().mtx);
            return world().requests.size() >= times;
        });
    }

    TempDir dir_;
    RORI_SCENE_STATUS_E status_{};
};

TEST_F(Trigger, SendsEachKindOfActionInItsForm) {
    // A rule may still name "dead" as the gateway of "sub"; the frame has to go to "gw", where
    // `behind` has the device now.
    world().not_local = {"dead"};
    const auto gw_scene = [](const char* gw, const char* sid) {
        return action("a", "dpIssue", "sub", ON,
                      std::string(R"("parentDevId":")") + gw +
                          R"(","extraProperty":{"gid":"7","sid":")" + sid + "\"},");
    };
    // The devices of a group stand in parentDevId, separated by commas; an empty part after the
    // last comma makes no frame.
    const auto group = [](const std::string& ids) {
        return action("a", "deviceGroupDpIssue", "9", ON, R"("parentDevId":")" + ids + "\",");
    };
    const TEXTS three = {turned("x", true), turned("y", true), turned("z", true)};
    // A toggle goes by the present state, not by the value in the rule: DP 1 is on and becomes
    // false, DP 2 is off and becomes true. Of four gateway scenes three are sent, as the second
    // equals the first. In the last case DP 3 is a number, DP 4 is unknown and "lost" is behind no
    // gateway, yet "y" still gets its frame.
    const struct {
        const char* what;
        TEXTS actions, sent;
    } cases[] = {
        {"device", {turn("a", "x", true)}, {turned("x", true)}},
        {"sub-device",
         {action("a", "dpIssue", "sub", ON, VIA_GW)},
         {R"(gw {"dps":{"1":true},"cid":"a001"})"}},
        {"sub-device whose gateway was replaced",
         {action("a", "dpIssue", "sub", ON, R"("parentDevId":"dead",)")},
         {R"(gw {"dps":{"1":true},"cid":"a001"})"}},
        {"mesh",
         {action("a", "dpIssue", "x", ON, R"("parentDevId":"me01",)")},
         {turned("x", true)}},
        {"toggle", {action("a", "toggle", "x", ON)}, {turned("x", false)}},
        {"toggle of a sub-device",
         {action("a", "toggle", "sub", R"({"2":0})", VIA_GW)},
         {R"(gw {"dps":{"2":true},"cid":"a001"})"}},
        {"group", {group("x,y,z")}, three},
        {"group with a last comma", {group("x,y,z,")}, three},
        {"gateway's group",
         {action("a", "deviceGroupDpIssue", "9", R"({"mbid":"7","dps":{}})", VIA_GW)},
         {R"(gw {"mbid":"7","dps":{}})"}},
        {"gateways' scenes",
         {gw_scene("gw", "1"), gw_scene("gw", "1"), gw_scene("gw", "2"), gw_scene("gw2", "1")},
         {"gw scene 7/1", "gw scene 7/2", "gw2 scene 7/1"}},
        {"remote of a Zigbee blaster",
         {action("a", "irIssueVii", "tv", ON)},
         {R"(gw {"cid":"a002","dps":{"1":true}} once)"}},
        {"remote of a Wi-Fi blaster",
         {action("a", "irIssueVii", "fan", ON)},
         {R"(box {"devId":"box","dps":{"1":true}} once)"}},
        {"unknown remote",
         {action("a", "irIssueVii", "new", ON, R"("extraProperty":{"gwId":"b"},)")},
         {R"(b {"devId":"b","dps":{"1":true}} once)"}},
        {"quote in an id",
         {turn("a", R"(x\"y)", true)},
         {R"(x"y {"dps":{"1":true},"devId":"x\"y"})"}},
        {"failures stop nothing",
         {action("a", "toggle", "x", R"({"3":0})"), action("b", "toggle", "x", R"({"4":0})"),
          action("c", "dpIssue", "lost", ON, VIA_GW), turn("d", "y", true)},
         {turned("y", true)}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        put(c.actions);
        EXPECT_EQ(tap(), RORI_SCENE_ALL_ONLINE);
        EXPECT_EQ(take(world().sent), c.sent);
        // Even the failed actions do not send the tap to the cloud.
        EXPECT_THAT(take(world().requests), IsEmpty());
    }
}

TEST_F(Trigger, LeavesToTheCloudWhatItCannotDoWhole) {
    const auto pause = [](const char* property) { return action("b", "delay", "delay", property); };
    // Each of these is either a kind that is not done here or lacks something: a gateway, a text
    // where a number stands, the seconds, a DP to toggle, an id of fitting length.
    for (const std::string& second : {
             action("b", "ruleEnable", "other", "{}"),
             action("b", "appPushTrigger", "phone", "{}"),
             action("b", "deviceGroupDpIssue", "9", ON),
             action("b", "irIssueVii", "new", ON),
             action("b", "dpIssue", "y", "7"),
             action("b", "toggle", "y", "{}"),
             turn("b", std::string(26, 'y'), true),
             pause(R"({"minutes":0,"seconds":5})"),
             pause(R"({"minutes":"0","seconds":"-5"})"),
             pause(R"({"minutes":"0"})"),
             std::string(
                 R"({"id":7,"actionExecutor":"dpIssue","entityId":"y","executorProperty":{}})"),
             std::string("7"),
         }) {
        SCOPED_TRACE(second);
        // The first action could run here alone. It must not, since the cloud runs the whole scene
        // and "x" would be switched twice.
        put({turn("a", "x", true), second});
        EXPECT_EQ(tap(), RORI_SCENE_ALL_ONLINE);
        EXPECT_THAT(take(world().sent), IsEmpty());
        EXPECT_THAT(take(world().requests), ElementsAre(ASKED));
    }
}

TEST_F(Trigger, ChoosesTheRoadByDevicesAndNetwork) {
    enum ROAD_E { NONE, LAN, CLOUD };
    // "x" is reached directly and "sub" through "gw", so making "gw" not local puts just one of
    // the two out of reach.
    const TEXTS two = {turn("a", "x", true), action("b", "dpIssue", "sub", ON, VIA_GW)};
    const TEXTS of_rules = {action("a", "ruleEnable", "other", "{}"), turn("b", "x", true)};
    // An offline device does not force the cloud road: with "sub" off and its gateway far, the
    // status is 1 and both frames still go out. An online one that is far sends the whole scene to
    // the cloud or, with net_stat 1, stops it with 0. A ruleEnable action gives 3 and needs the
    // cloud.
    const struct {
        const char* what;
        TEXTS actions;
        std::set<std::string> offline, not_local;
        int net_stat, status;
        ROAD_E road;
    } cases[] = {
        {"all near", two, {}, {}, 2, 2, LAN},
        {"no network", two, {}, {}, 0, 2, LAN},
        {"the far one is off", two, {"sub"}, {"gw"}, 1, 1, LAN},
        {"one is far", two, {}, {"gw"}, 2, 2, CLOUD},
        {"one is far, no cloud", two, {}, {"gw"}, 1, 0, NONE},
        {"all off", two, {"x", "sub"}, {}, 2, 0, NONE},
        {"no action", {}, {}, {}, 2, 0, NONE},
        {"rules only", of_rules, {}, {}, 2, 3, CLOUD},
        {"rules only, no cloud", of_rules, {}, {}, 1, 0, NONE},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        put(c.actions);
        // Set after put(), which has settled, so no job reads these while they change.
        world().offline = c.offline;
        world().not_local = c.not_local;
        world().net_stat = c.net_stat;
        EXPECT_EQ(tap(), c.status);
        EXPECT_EQ(take(world().sent).size(), c.road == LAN ? 2u : 0u);
        EXPECT_EQ(take(world().requests).size(), c.road == CLOUD ? 1u : 0u);
    }
    EXPECT_EQ(rori_scene_triggle("unknown", status_), -1);
    EXPECT_EQ(rori_scene_triggle("", status_), -2);
}

TEST_F(Trigger, AsksTheCloudForEachTapButNotLongAfterIt) {
    // Puts "x" out of local reach, so that both scenes have to go through the cloud.
    world().not_local = {"x"};
    put({turn("a", "x", true)});
    put({turn("a", "x", false)}, "t");
    // Sets answer and hook under one lock, so that no request sees the new one with the old other.
    const auto set_cloud = [](const char* answer, std::function<void(std::string_view)> hook) {
        const std::lock_guard lock(world().mtx);
        world().answers["rori.device.screen.linkage.trigger"] = answer;
        world().on_request = std::move(hook);
    };

    std::promise<void> slow;
    // A shared future, because std::function needs a copyable hook and each of the three requests
    // waits on it.
    set_cloud("true", [go = slow.get_future().share()](auto) { go.wait(); });
    // The taps return while the first request still hangs. None may be merged or lost, though "s"
    // comes twice.
    for (const char* id : {"s", "t", "s"}) ASSERT_EQ(rori_scene_triggle(id, status_), 0);
    slow.set_value();
    ASSERT_TRUE(eventually([] { return runs("s") == 2 && runs("t") == 1; }));
    EXPECT_EQ(take(world().requests).size(), 3u);

    // Taps are sent in their order: once a later one has been, all before it are done.
    const auto tap_another = [&](size_t requests) {
        // Lets just this tap succeed and then makes the cloud fail again, so that the next try of
        // "s" fails as well.
        set_cloud("true", nullptr);
        const uint16_t before = runs("t");
        ASSERT_EQ(rori_scene_triggle("t", status_), 0);
        ASSERT_TRUE(is_asked(requests + 1) && eventually([&] { return runs("t") > before; }));
        set_cloud("", nullptr);
    };
    set_cloud("", nullptr);
    ASSERT_EQ(rori_scene_triggle("s", status_), 0);
    // Before each try of "s" there are 0, 2 and 4 requests, so it is seen at 1, 3 and 5, and the
    // tap of "t" after it makes 2, 4 and 6. That tap also makes sure the failed try is over before
    // the clock moves on.
    for (size_t attempt = 1; attempt <= 3; ++attempt) {
        ASSERT_TRUE(is_asked(2 * attempt - 1));
        tap_another(2 * attempt - 1);
        clock_pass(10'000);
    }
    // The last 10 seconds would have let a fourth try in. The seventh request is that of "t", and
    // "s" stays at three.
    tap_another(6);
    EXPECT_EQ(std::ranges::count(take(world().requests), ASKED), 3);

    ASSERT_TRUE(rori_scene_triggle("s", status_) == 0 && is_asked(1));
    tap_another(1);
    // Now a retry would succeed, so its lateness alone can keep it from being sent.
    set_cloud("true", nullptr);
    clock_pass(31'000);  // the cloud is back, but late
    tap_another(2);
    EXPECT_EQ(std::ranges::count(take(world().requests), ASKED), 1);
    // The two runs are those from the slow cloud; taps that failed are not counted.
    EXPECT_EQ(runs("s"), 2);
}

}  // namespace
