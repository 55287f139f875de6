// Handles, reports and registries over the real mirror.
#include <gmock/gmock.h>

#include "components/svc_ctrl_center/small_mirror.h"
#include "home_control/dev_dp.h"
#include "home_control/event_registry.h"
#include "panel_scenes/scene_switch.h"
#include "panel_scenes/scene_trigger.h"
#include "panel_services/broadcast_proxy.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/dev_messages.h"
#include "temp_dir.h"

namespace {

using HANDLE = RORI_HOME_CTRL_DEV_DES_S;
using DP = RORI_HOME_CTRL_DP_S;
using VALUE = RORI_HOME_CTRL_VALUE;
using SCALED = RORI_HOME_CTRL_INT_SCALE_S;
using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::string_literals;

constexpr auto BRIGHT = RORI_HOME_CTRL_LIGHT_BRIGHT;
constexpr auto COLOUR = RORI_HOME_CTRL_LIGHT_COLOUR;

std::vector<std::string> scenes_run;
RORI_SCENE_STATUS_E scene_status = RORI_SCENE_CLOUD_ONLY;
const SCENE_SWITCH_RULE_S EVENING = {"scene_1", 1, 1, "rule1", "Evening"};

std::string text_of_value(const VALUE& value) {
    if (const auto* on = std::get_if<bool>(&value)) return *on ? "on" : "off";
    if (const auto* number = std::get_if<int32_t>(&value)) return std::to_string(*number);
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* raw = std::get_if<RORI_HOME_CTRL_RAW>(&value))
        return {raw->begin(), raw->end()};
    if (const auto* c = std::get_if<RORI_HOME_CTRL_COLOUR_S>(&value))
        return std::to_string(c->h) + "/" + std::to_string(c->s) + "/" + std::to_string(c->v);
    return "?";
}

// Its value, or the code of the failure.
std::string read(HANDLE handle, const char* code) {
    DP dp;
    const int ret = rori_home_ctrl_dev_get_dp_value(handle, code, dp);
    return ret == 0 ? text_of_value(dp.value) : std::to_string(ret);
}

std::string list(HANDLE handle) {
    std::vector<DP> dps;
    if (const int ret = rori_home_ctrl_dev_get_all_dp(handle, dps)) return std::to_string(ret);
    std::vector<std::string> codes;
    for (const DP& dp : dps) codes.push_back(dp.dp_code + ":" + std::to_string(dp.dp_type));
    return uni_join(codes, ' ');
}

template <class RECORD>
void publish(const char* event, const RECORD& record) {
    rori_ctrl_publish(event, &record);
}

class HomeControl : public testing::Test {
protected:
    void SetUp() override {
        mirror_start(dir_.path());
        mirror_on_send = [this](const std::string& dps) { return sent_ = dps, 0; };
        mirror_lamp_product();
        mirror_device("lamp1", "lamp");
        EXPECT_EQ(rori_home_ctrl_dev_close({1}), -23);
        ASSERT_EQ(rori_home_ctrl_dev_init(), 0);
        ASSERT_EQ(rori_home_ctrl_event_init(), 0);
    }

    // All that it is told goes to `told_`, behind `who`.
    HANDLE open(const char* id = "lamp1", const std::string& who = "",
                const void* owner = nullptr) {
        const auto note = [this, who](const std::string& what) { told_.push_back(who + what); };
        return rori_home_ctrl_dev_open(
            id,
            {.owner = owner,
             .report_cb = [=](const DP& dp) { note(dp.dp_code + "=" + text_of_value(dp.value)); },
             .dp_name_update_cb = [=](const auto& dp) { note("dp " + dp.name); },
             .dev_name_update_cb = [=](const auto& dev) { note("name " + dev.name); },
             .report_custom_cb = [=](const auto& dp) { note("#" + std::to_string(dp.dp_id)); },
             .rule_info_notify_cb = [=](const auto& info) { note(info.items.at(0).rule_name); },
             .dps_update_cb = [=] { note("rebuilt"); },
             .icon_path_update_cb = [=](const auto& icon) { note(icon.icon_path); }});
    }

    std::string told() { return uni_join(std::exchange(told_, {}), ' '); }

    // What was sent, or the code of the failure.
    std::string outcome(int ret) {
        return ret == 0 ? std::exchange(sent_, {}) : std::to_string(ret);
    }

    TempDir dir_;
    std::string sent_;
    std::vector<std::string> told_;
};

TEST_F(HomeControl, SetsInAUsersTermsAndReadsWhatIsReported) {
    const HANDLE lamp = open();
    EXPECT_EQ(list(lamp),
              "switch_led:0 home_ctrl_light_bright:1 home_ctrl_light_colour:101 "
              "home_ctrl_light_scene:102 music:255 blink:3 power:1");
    const struct {
        const char* code;
        TY_CTRL_PROP_TP type;
        VALUE value;
        const char* outcome;
    } cases[] = {
        {"switch_led", 0, 10, R"({"1":true})"},
        {"switch_led", 1, 1, "-2"},
        {"switch_led", 0, {}, "-2"},
        {"switch_led", 103, SCALED{1, 0}, "-2"},
        {"switch_led", 51, RORI_HOME_CTRL_RAW{1}, "-2"},
        {BRIGHT, 1, 50, R"({"3":500})"},
        {BRIGHT, 103, SCALED{509, 1}, R"({"3":500})"},
        {"bright_value_v2", 1, 50, "-6"},
        {COLOUR, 101, RORI_HOME_CTRL_COLOUR_S{116, 924, 85}, R"({"5":"0074039c0352"})"},
        {RORI_HOME_CTRL_LIGHT_SCENE, 102, RORI_HOME_CTRL_SCENE_S{3},
         R"({"6":"030d0e0000000000000001f403e8"})"},
        {"music", 51, RORI_HOME_CTRL_RAW{1, 2, 3}, R"({"7":"AQID"})"},
        {"music", 51, RORI_HOME_CTRL_RAW{}, "-2"},
        {"power", 1, 50, "-4"},
        {"blink", 3, "b"s, R"({"9":"b"})"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(outcome(rori_home_ctrl_dev_set_dp_value(lamp, c.code, c.type, c.value)),
                  c.outcome)
            << "row " << &c - cases;

    EXPECT_EQ(read(lamp, BRIGHT), "1");
    mirror_report("lamp1", R"({"3":500,"7":"YWJj","8":12})");
    EXPECT_EQ(told(), "home_ctrl_light_bright=50 power=12 music=abc #3 #8");
    EXPECT_EQ(read(lamp, BRIGHT), "50");
    EXPECT_EQ(read(lamp, "power"), "12");
    EXPECT_EQ(read(lamp, "blink"), "-4");
    EXPECT_EQ(read(lamp, "unheard_of"), "-6");
}

TEST_F(HomeControl, WorksTheDevicesOwnDpsAndScalesTheirNumbers) {
    const HANDLE lamp = open();
    const struct {
        uint32_t id;
        TY_CTRL_PROP_TP type;
        VALUE value;
        const char* outcome;
    } cases[] = {
        {3, 1, 5000, R"({"3":5000})"},
        {3, 103, SCALED{23, 0}, R"({"3":230})"},
        {3, 103, SCALED{-2359, 2}, R"({"3":-235})"},
        {3, 103, SCALED{INT32_MAX, 65535}, R"({"3":0})"},
        {3, 103, SCALED{429496730, 0}, "-2"},
        {3, 103, 5, "-2"},
        {3, 0, true, "-2"},
        {5, 2, 1, "-2"},
        {5, 2, "x"s, R"({"5":"x"})"},
        {8, 1, 1, "-4"},
        {2, 1, 1, "-6"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(outcome(rori_home_ctrl_dev_set_custom_dp_value(lamp, c.id, c.type, c.value)),
                  c.outcome)
            << "row " << &c - cases;

    mirror_report("lamp1", R"({"3":235})");
    RORI_HOME_CTRL_CUSTOM_DP_S dp;
    ASSERT_EQ(rori_home_ctrl_dev_get_custom_dp(lamp, 3, dp), 0);
    EXPECT_EQ(dp.value, TY_CTRL_DP_VALUE(235));
    EXPECT_EQ(rori_home_ctrl_dev_get_custom_dp(lamp, 9, dp), -4);
    EXPECT_EQ(rori_home_ctrl_dev_get_custom_dp(lamp, 7, dp), -6);
}

TEST_F(HomeControl, TellsEachOwnerOnceAndNeverUsesAHandleAgain) {
    const int owner = 0;
    const HANDLE first = open("lamp1", "a:", &owner);
    const HANDLE again = open("lamp1", "b:", &owner);
    const HANDLE other = open("lamp1", "c:");
    EXPECT_EQ(rori_home_ctrl_dev_close(first), 0);
    mirror_report("lamp1", R"({"1":false})");
    EXPECT_EQ(told(), "c:switch_led=off a:switch_led=off c:#1 a:#1");

    EXPECT_EQ(rori_home_ctrl_dev_close(again), 0);
    EXPECT_EQ(rori_home_ctrl_dev_close(other), 0);
    mirror_report("lamp1", R"({"1":true})");
    EXPECT_EQ(told(), "");
    const HANDLE fresh = open();
    EXPECT_EQ(read(fresh, "switch_led"), "on");
    for (const HANDLE closed : {first, again, other, HANDLE()}) {
        EXPECT_EQ(read(closed, "switch_led"), "-2");
        EXPECT_EQ(rori_home_ctrl_dev_close(closed), -2);
    }

    EXPECT_FALSE(open("stranger"));
    for (size_t i = 1; i < RORI_HOME_CTRL_HANDLES_MAX; ++i) ASSERT_TRUE(open("lamp1", "", &owner));
    EXPECT_FALSE(open());
    EXPECT_EQ(rori_home_ctrl_dev_close(fresh), 0);
    EXPECT_TRUE(open());
}

TEST_F(HomeControl, FollowsADeviceThatLeavesAndReturnsAsAnother) {
    const HANDLE lamp = open();
    ASSERT_EQ(ctrl_dev_erase("lamp1"), 0);
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_DEL, "lamp1");
    std::vector<RORI_HOME_CTRL_CUSTOM_DP_S> custom;
    EXPECT_EQ(list(lamp), "-6");
    EXPECT_EQ(rori_home_ctrl_dev_set_dp_value(lamp, BRIGHT, PROP_VALUE, 5), -6);
    EXPECT_EQ(rori_home_ctrl_dev_get_all_custom_dp(lamp, custom), -6);
    EXPECT_FALSE(open());

    mirror_product("socket", "cz", {{1, "switch"}, {2, "switch_1"}}, false);
    mirror_device("lamp1", "socket");
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_ADD, "lamp1");
    EXPECT_EQ(told(), "rebuilt");
    const HANDLE fresh = open();
    EXPECT_EQ(read(fresh, RORI_HOME_CTRL_SOCKET_SWITCH), "off");
    EXPECT_EQ(read(lamp, RORI_HOME_CTRL_SOCKET_SWITCH), "-1");
    EXPECT_EQ(rori_home_ctrl_dev_set_dp_value(lamp, RORI_HOME_CTRL_SOCKET_SWITCH, 0, true), -1);
    EXPECT_EQ(list(lamp), "home_ctrl_socket_switch:0 home_ctrl_socket_switch:0");
    EXPECT_EQ(outcome(rori_home_ctrl_dev_set_dp_value(lamp, RORI_HOME_CTRL_SOCKET_SWITCH, 0, true)),
              R"({"1":true})");
    EXPECT_EQ(rori_home_ctrl_dev_get_all_custom_dp(lamp, custom), 0);
    EXPECT_THAT(custom, IsEmpty());

    mirror_product("socket", "cz", {});
    rori_ctrl_publish(TY_EVENT_CC_DP_SYNC);
    EXPECT_EQ(list(lamp), "-952");
    EXPECT_EQ(read(lamp, "switch"), "-952");
    EXPECT_EQ(rori_home_ctrl_dev_close(lamp), 0);
}

TEST_F(HomeControl, SkipsOnlyTheUnknownDpsOfAReport) {
    open();
    publish(TY_EVENT_CC_DP, TY_CTRL_DP_EVENT_S{"lamp1",
                                               {{"power", 1, 1},
                                                {"new", 1, 2},
                                                {"power", 0, true},
                                                {"blink", 3, 4},
                                                {"blink", 3, "a"s}}});
    publish(TY_EVENT_CC_CST_DP,
            TY_CTRL_CST_DP_EVENT_S{"lamp1", {{1, 0, true}, {2, 0, true}, {3, 0, true}, {8, 1, 5}}});
    publish(TY_EVENT_CC_RAW_DP,
            TY_CTRL_RAW_DP_EVENT_S{"lamp1", {{"new", "YQ=="}, {"music", "*"}, {"music", "Yg=="}}});
    EXPECT_EQ(told(), "power=1 blink=a #1 #8 music=b");
}

TEST_F(HomeControl, TellsWhatAnotherPanelBroadcasts) {
    LAN_COM_DATA_CB receive;
    rori_lan_dev_intf_register({.reg_com_data_recv_cb = [&](auto cb) { return receive = cb, 0; }});
    ASSERT_EQ(rori_cc_bsct_proxy_init(), 0);
    ASSERT_EQ(rori_ctrl_ir_air_bcst_init(), 0);
    rori_ctrl_publish("gw.base.run");
    open();
    receive(R"({"protocol":4,"t":1700000000,"data":{"dps":{"1":true}},"gwId":"lamp1"})");
    mirror_report("lamp1", R"({"8":1})");  // waits behind it
    EXPECT_EQ(told(), "switch_led=on #1 power=1 #8");
}

TEST_F(HomeControl, TellsJustWhatASyncHasChanged) {
    mirror_device("lamp2", "lamp");
    open();
    open("lamp2", "2:");
    rori_ctrl_publish(TY_EVENT_CC_DP_SYNC);
    EXPECT_EQ(told(), "");

    mirror_values("lamp1", R"({"1":false,"5":"0074039c0352"})");
    mirror_values("lamp2", R"({"1":true})");
    publish(TY_EVENT_CC_DP_SYNC, "lamp2"s);
    EXPECT_EQ(told(), "2:switch_led=on 2:#1");
    rori_ctrl_dev_update("lamp2", [](RORI_DEV_DATA_S& dev) { dev.name = "Desk"; });
    rori_ctrl_publish(TY_EVENT_CC_DP_SYNC);
    EXPECT_EQ(told(), "home_ctrl_light_colour=116/924/85 #5 2:name Desk");
    publish(TY_EVENT_DEV_NAME_UPDATE, TY_CTRL_DEV_NAME_EVENT_S{"lamp2", "Desk"});
    EXPECT_EQ(told(), "");
}

TEST_F(HomeControl, TellsAColourOfTwoDpsOnce) {
    mirror_product("matter", "dj",
                   {{5, "colour_data_v2", "String", "rw", "zm_matter_hs_color_set_alg"},
                    {3, "colour_data_v2", "Integer", "rw", "zm_matter_hsv_bright_alg"}});
    mirror_device("matter1", "matter");
    const HANDLE lamp = open("matter1");
    EXPECT_EQ(outcome(rori_home_ctrl_dev_set_dp_value(lamp, COLOUR, 101,
                                                      RORI_HOME_CTRL_COLOUR_S{116, 924, 85})),
              R"({"5":"52eb","3":216})");
    mirror_report("matter1", R"({"5":"52eb","3":216})");
    EXPECT_EQ(told(), "home_ctrl_light_colour=116/925/85 #5 #3");
    mirror_report("matter1", R"({"3":254})");
    rori_ctrl_publish(TY_EVENT_CC_DP_SYNC);
    EXPECT_EQ(told(), "home_ctrl_light_colour=116/925/100 #3");
}

TEST_F(HomeControl, AsksTheMirrorForNamesAndPassesTheirEventsOn) {
    const HANDLE lamp = open();
    std::vector<RORI_HOME_CTRL_DP_NAME_S> names;
    EXPECT_EQ(rori_home_ctrl_get_dp_name_list(lamp, names), -952);
    rori_ctrl_dev_update("lamp1", [](RORI_DEV_DATA_S& dev) {
        dev.find_dp(3)->name = "Glow";
        dev.name = "Desk";
        dev.icon_path = "/icon";
        dev.online = true;
    });
    EXPECT_EQ(rori_home_ctrl_get_dp_name_list(lamp, names), 0);
    EXPECT_THAT(names, ElementsAre(RORI_HOME_CTRL_DP_NAME_S{"bright_value_v2", "Glow"}));
    RORI_HOME_CTRL_DEV_BRIEF_S brief;
    ASSERT_EQ(rori_home_ctrl_get_dev_brief(lamp, brief), 0);
    EXPECT_THAT(brief,
                testing::FieldsAre("lamp1", "lamp", "Desk", "dj", true, "/icon", testing::_));

    rori_home_ctrl_dev_open("lamp1", {.dev_online_cb = [&](auto&) { told_.push_back("online"); }});
    publish(TY_EVENT_DEV_ONLINE_UPDATE, TY_CTRL_ONLINE_EVENT_S{"lamp1", true});
    publish(TY_EVENT_DEV_DP_NAME_UPDATE, TY_CTRL_DP_NAME_EVENT_S{"lamp1", "power", "Watts"});
    publish(TY_EVENT_DEV_NAME_UPDATE, TY_CTRL_DEV_NAME_EVENT_S{"lamp1", "Desk"});
    publish(TY_EVENT_DEV_ICON_PATH_UPDATE, TY_CTRL_ICON_EVENT_S{"lamp1", "/icon"});
    publish(TY_EVENT_DEV_ICON_PATH_UPDATE, TY_CTRL_ICON_EVENT_S{"other", "/other"});
    publish(RORI_SCENE_SWITCH_MGR_RULE_INFO_ASYNC,
            SCENE_SWITCH_RULE_NOTIFY_S{"lamp1", {{{}, EVENING}}});
    EXPECT_EQ(told(), "online dp Watts name Desk /icon Evening");
}

TEST_F(HomeControl, LetsCallbacksCallBackIn) {
    HANDLE own;
    open("lamp1", "other:");
    const auto on_report = [&](const DP&) {
        told_.push_back(read(own, "power"));
        told_.push_back(outcome(rori_home_ctrl_dev_set_dp_value(own, "switch_led", 0, false)));
        EXPECT_EQ(rori_home_ctrl_dev_close(open()), 0);
        EXPECT_EQ(rori_home_ctrl_dev_close(own), 0);
    };
    own = rori_home_ctrl_dev_open("lamp1", {.report_cb = on_report});
    mirror_report("lamp1", R"({"1":true,"8":12})");
    EXPECT_EQ(told(), R"(12 {"1":false} other:switch_led=on other:power=12 other:#1 other:#8)");

    // What a callback has captured may close a handle when it ends.
    auto closer = std::shared_ptr<void>(
        nullptr, [kept = open("lamp1", "kept:")](void*) { rori_home_ctrl_dev_close(kept); });
    own = rori_home_ctrl_dev_open("lamp1", {.dps_update_cb = [closer = std::move(closer)] {}});
    EXPECT_EQ(rori_home_ctrl_dev_close(own), 0);
    mirror_report("lamp1", R"({"8":13})");
    EXPECT_EQ(told(), "other:power=13 other:#8");
}

TEST_F(HomeControl, TellsTheRegistriesAfterTheHandles) {
    const HANDLE lamp = open();
    RORI_HOME_CTRL_CB<TY_CTRL_DPS_CHANGE_S> once = [&](const auto&) {
        told_.push_back(list(lamp));
        EXPECT_EQ(rori_home_ctrl_unsubscribe_dev_dps_update(once), 0);
    };
    EXPECT_EQ(rori_home_ctrl_subscribe_dev_dps_update(nullptr), -2);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(rori_home_ctrl_subscribe_dev_dps_update(once), 0);
    mirror_product("lamp", "kg", {{1, "switch"}});
    publish(TY_EVENT_CC_DPS_CHANGE, TY_CTRL_DPS_CHANGE_S{"lamp1"});
    publish(TY_EVENT_CC_IR_CODE_GET, TY_CTRL_DPS_CHANGE_S{"lamp1"});
    EXPECT_EQ(told(), "rebuilt switch:0 rebuilt");
    EXPECT_EQ(rori_home_ctrl_unsubscribe_dev_dps_update(once), -6);
}

template <class RECORD, class ARGUMENT>
void expect_feeds(const char* event, int (*subscribe)(const std::function<void(ARGUMENT)>&),
                  int (*unsubscribe)(const std::function<void(ARGUMENT)>&)) {
    int calls = 0;
    const auto count = [&](ARGUMENT) { ++calls; };
    EXPECT_EQ(subscribe(count), 0);
    publish(event, RECORD());
    EXPECT_EQ(unsubscribe(count), 0);
    publish(event, RECORD());
    EXPECT_EQ(calls, 1) << event;
}

#define EXPECT_FEEDS(event, RECORD, name) \
    expect_feeds<RECORD>(event, rori_home_ctrl_subscribe_##name, rori_home_ctrl_unsubscribe_##name)

TEST_F(HomeControl, FeedsEachRegistryFromItsEvent) {
    EXPECT_FEEDS("dev_online_update", TY_CTRL_ONLINE_EVENT_S, dev_online);
    EXPECT_FEEDS("dev_shortcut_report", TY_CTRL_SHORTCUT_EVENT_S, dev_shortcut);
    EXPECT_FEEDS("dev_dp_name_update", TY_CTRL_DP_NAME_EVENT_S, dp_name_update);
    EXPECT_FEEDS("cc_dev_change", TY_CTRL_DEV_CHANGE_S, dev_change);
    EXPECT_FEEDS("dev_icon_path_update", TY_CTRL_ICON_EVENT_S, dev_icon_update);
    EXPECT_FEEDS("dev_name_update", TY_CTRL_DEV_NAME_EVENT_S, dev_name_update);
    EXPECT_FEEDS("cc_ir_code_get", TY_CTRL_DPS_CHANGE_S, dev_dps_update);
    EXPECT_FEEDS("cc_room_change", TY_CTRL_ROOM_CHANGE_S, room_change);
    EXPECT_FEEDS("scene_change", TY_SCENE_CHANGE_S, scene_change);
    EXPECT_FEEDS("scene_icon_path_update", TY_SCENE_ICON_EVENT_S, scene_icon_update);
    EXPECT_FEEDS("scene_name_update", TY_SCENE_NAME_EVENT_S, scene_name_update);
    EXPECT_FEEDS("scene_room_change", int32_t, scene_room_change);
    EXPECT_FEEDS("scene_switch_mgr_rule_info_async", SCENE_SWITCH_RULE_NOTIFY_S,
                 scene_switch_info_notify);
    EXPECT_FEEDS("time.sync", int, time_sync);
}

TEST_F(HomeControl, RunsTheSceneOfABoundButton) {
    mirror_product("buttons", "cjkg", {{1, "scene_1", "Enum"}, {2, "scene_2", "Enum"}});
    for (const char* id : {"bound", "free"}) mirror_device(id, "buttons");
    const HANDLE bound = open("bound");
    EXPECT_EQ(outcome(rori_home_ctrl_dev_set_dp_value(bound, "scene_1", 50)), "");
    EXPECT_EQ(outcome(rori_home_ctrl_dev_set_dp_value(bound, "scene_2", 3, "a"s)), R"({"2":"a"})");
    EXPECT_THAT(scenes_run, ElementsAre("rule1"));
    scene_status = RORI_SCENE_CANNOT_RUN;
    EXPECT_EQ(rori_home_ctrl_dev_set_dp_value(bound, "scene_1", 3, "a"s), -1);

    RORI_HOME_CTRL_SCENE_SWITCH_INFO_S info;
    EXPECT_EQ(rori_home_ctrl_dev_get_scene_switch_info(bound, info), 0);
    EXPECT_THAT(info.items, ElementsAre(RORI_HOME_CTRL_SCENE_SWITCH_ITEM_S{"scene_1", "Evening"}));
    EXPECT_EQ(rori_home_ctrl_dev_get_scene_switch_info(open("free"), info), 0);
    EXPECT_THAT(info.items, IsEmpty());
    EXPECT_EQ(rori_home_ctrl_dev_get_scene_switch_info(open(), info), -6);
}

TEST_F(HomeControl, WaitsNeitherForASendNorInAClose) {
    const HANDLE lamp = open();
    mirror_on_send = [](const std::string&) {
        mirror_report("lamp1", R"({"8":12})");  // in another thread, before the send returns
        return 0;
    };
    EXPECT_EQ(rori_home_ctrl_dev_set_dp_value(lamp, "switch_led", 0, true), 0);
    EXPECT_EQ(told(), "power=12 #8");

    std::promise<void> is_called, is_closed;
    const auto wait = [&](const DP&) {
        is_called.set_value();
        is_closed.get_future().wait();
    };
    const HANDLE slow = rori_home_ctrl_dev_open("lamp1", {.report_cb = wait});
    const std::jthread device([] { mirror_report("lamp1", R"({"1":true,"8":13})"); });
    is_called.get_future().wait();
    EXPECT_EQ(rori_home_ctrl_dev_close(slow), 0);
    is_closed.set_value();
}

TEST_F(HomeControl, NeverTellsAnOlderValueAfterANewerOne) {
    constexpr int REPORTS = 200;
    int last = 0;
    const auto follow = [&](const DP& dp) {
        EXPECT_GE(std::get<int32_t>(dp.value), last);
        last = std::get<int32_t>(dp.value);
    };
    const HANDLE lamp = rori_home_ctrl_dev_open("lamp1", {.report_cb = follow});
    mirror_device("lamp2", "lamp");
    HANDLE latest;  // of a device whose entry comes and goes
    {
        const std::jthread syncs([](std::stop_token stop) {
            while (!stop.stop_requested()) rori_ctrl_publish(TY_EVENT_CC_DP_SYNC);
        });
        const std::jthread screens([&](std::stop_token stop) {
            do {
                if (latest) rori_home_ctrl_dev_close(latest);
                latest = rori_home_ctrl_dev_open("lamp2");
            } while (!stop.stop_requested());
        });
        for (int value = 1; value <= REPORTS; ++value)
            for (const char* id : {"lamp1", "lamp2"})
                mirror_report(id, R"({"8":)" + std::to_string(value) + "}");
    }
    EXPECT_EQ(last, REPORTS);
    EXPECT_EQ(read(lamp, "power"), std::to_string(REPORTS));
    EXPECT_EQ(read(latest, "power"), std::to_string(REPORTS));
}

}  // namespace

int rori_scene_switch_mgr_get_rule_list_by_devid(std::string_view dev_id,
                                                 std::vector<SCENE_SWITCH_RULE_S>& rules) {
    if (dev_id != "bound") return -6;
    rules = {EVENING};
    return 0;
}

int rori_scene_switch_mgr_get_rule_data_by_std_dp_code(std::string_view dev_id,
                                                       std::string_view code,
                                                       SCENE_SWITCH_RULE_S& rule) {
    rule = EVENING;
    return dev_id == "bound" && code == rule.std_code ? 0 : -6;
}

int rori_scene_triggle(std::string_view id, RORI_SCENE_STATUS_E& status) {
    scenes_run.emplace_back(id);
    status = scene_status;
    return 0;
}
