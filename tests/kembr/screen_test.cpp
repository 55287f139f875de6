// What the screen gets of a home that the test writes. The test ticks the task by hand.
#include "tools/home/screen.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "kembr/src/cloud/kembr/kembr.h"
#include "kembr/src/cloud/kembr/kembr_callbacks.h"
#include "kembr/src/cloud/kembr/net_monitor.h"
#include "kembr/src/cloud/ty_src/cloud_main.h"
#include "panel_port/tkl_cmd.h"
#include "ravlo_cxx/stTask.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "tests/kembr/fake_home_control.h"
#include "tests/temp_dir.h"

namespace {

namespace fs = std::filesystem;
using namespace app;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using TEXTS = std::vector<std::string>;

// Each product is called after its slot.
constexpr char CONFIG[] = R"({"rori":{"panel":{"products":{
    "pid_dimmer_one_id":["oneid"], "pids_wk_floor":["other",7,"floor"], "pids_wk_fresh_air":["air"],
    "pid_wk_fresh_air_b":["airb"], "pids_wk_ac":["ac"], "pids_cjkg_listed":["listed"],
    "pid_cjkg_scene_gangs":["gangs"], "pids_rename_first_entry":["first"],
    "pid_wk3_value":["value3"], "pid_wk3_enum":["enum3"], "pid_wk_ac_a":["aca"],
    "pid_wk_ac_b":["acb"]}}}})";

// Runs inside kembr_main, before the configuration is set. A test must assign it before it gets
// the Kembr instance.
std::function<void()> during_start = [] {};
// What get_gw_dev_id returns from the moment a test sets it.
std::string own_id;
// The words of the latest command only, since each run replaces them.
TEXTS ran;

// Here and in all expectations, JSON stands without its quotes.
std::string bare(std::string text) {
    std::erase(text, '"');
    return text;
}

// The members stand in the order of the JSON, as entries are compared as text. For example,
// listed("d", 7, on) gives {id:d,nm:N,type:7,attrs:{com_onoff:true},warning:false,offline:false}.
std::string listed(const std::string& id, int type, const std::string& attrs,
                   const std::string& name = "N", bool warning = false) {
    return "{id:" + id + ",nm:" + name + ",type:" + std::to_string(type) + ",attrs:{" + attrs +
           "},warning:" + (warning ? "true" : "false") + ",offline:false}";
}

// One message with one entry. A caller gets a second entry by writing "},{" between the members,
// as the offline test does.
std::string active(const std::string& members) {
    return "{cloud_rori_device_active:[{" + members + "}]}";
}

FAKE_DEVICE_S lamp(const std::string& id) {
    return {id, "dj", {dp("switch_led", false)}};
}

// Has custom DPs only. The pid decides which entries the device makes, so it has to be one of the
// names in CONFIG, unless no entry is wanted.
FAKE_DEVICE_S thermostat(const std::string& pid, std::vector<RORI_HOME_CTRL_CUSTOM_DP_S> dps,
                         const std::string& id = "d") {
    return {id, "wk", {}, pid, std::move(dps)};
}

// The level told is the place of the value between min and max in percent: 50 in 20 to 80 gives
// (50 - 20) * 100 / 60 = 50.
FAKE_DEVICE_S dimmer(int value, int min, int max, const std::string& id = "d") {
    return {
        id,
        "tgkg",
        {dp("bright_value_1", value), dp("brightness_min_1", min), dp("brightness_max_1", max)}};
}

// The fixture refers to the one home of the process and resets neither it nor the files.
// Expectations on absolute numbers, such as one open in all, therefore need a process in which no
// earlier test has opened a device.
class Screen : public testing::Test {
protected:
    void SetUp() override { fs::create_directories(SCREEN_FOLDER); }

    // The items of the messages that `act` and one run of the task bring.
    static TEXTS items(const std::function<void()>& act = [] {}) {
        // The messages go to standard output, so the capture has to begin before `act`. Captures
        // do not nest: `act` must not call items, sync, report or start itself.
        testing::internal::CaptureStdout();
        act();
        stTask_tick(10);
        size_t position = 0;
        TEXTS texts = screen_messages(testing::internal::GetCapturedStdout(), position);
        constexpr std::string_view HEAD = R"({"name":"wr","seq":111,"appid":"xxx","items_dat":[)";
        for (std::string& text : texts) {
            EXPECT_TRUE(text.starts_with(HEAD)) << text;
            // Cuts off the head and the closing "]}", which leaves the items alone.
            text = bare(text.substr(HEAD.size(), text.size() - HEAD.size() - 2));
        }
        return texts;
    }
    static TEXTS start() {
        // The task is set up before the first getInstance, and the tick in items then brings what
        // the start has queued.
        stTask_init();
        return items(Kembr::getInstance);
    }
    static TEXTS sync(uint8_t kind = TY_CTRL_INFO_DEVICES) {
        return items([=] { tamlo_rori_home_control_all_info_sync_event(kind); });
    }
    // The type of the DP picks the overload, by code or by custom id.
    TEXTS report(const auto& dp, const std::string& id = "d") {
        return items([&] { home_.report(id, dp); });
    }

    // Null if the text is not whole JSON, which the storm test uses as its check.
    static JSON_PTR list_file() {
        return JSON_PTR(cJSON_Parse(file_text(SCREEN_LISTS[0]).c_str()));
    }
    // Such as "7[a b] -1[c]": the rooms of the file, with one member of each entry.
    static std::string layout(const char* member = "id") {
        const JSON_PTR file = list_file();
        std::string text;
        // The file holds one object whose only member is the array of rooms, so the second child
        // is the first room.
        for (const cJSON* room = file->child->child; room; room = room->next) {
            text += std::to_string(json_int(room, "room_id")) + '[';
            for (auto* dev = cJSON_GetObjectItem(room, "devs")->child; dev; dev = dev->next)
                text += json_string(dev, member) + (dev->next ? " " : "");
            text += room->next ? "] " : "]";
        }
        return text;
    }
    // Tells whether a file was replaced: a new file moved into its place has another inode, while
    // writing into the old one would go unnoticed. A missing file gives 0.
    static ino_t inode(const char* path) {
        struct stat status = {};
        stat(path, &status);
        return status.st_ino;
    }

    FAKE_HOME_S& home_ = fake_home();
};

// Each case is a home of one device and the entries it must make. Several can come from one
// device: the "value3" thermostat makes _ac, _uh and _fa, each with its own name ending. None come
// from a "cjkg" whose product is not configured, from a thermostat of an unknown product or from a
// "kg" without DPs.
TEST_F(Screen, ListsEachKindOfDevice) {
    // A switch DP that is absent, or has the wrong type, is expected as off; the "ac" case with
    // the integer 1 for DP 1 shows the latter.
    const std::string on = "com_onoff:true", off = "com_onoff:false";
    // The dimmer cases cover the edges of the scale. 50 in 1 to 100 gives 49 * 100 / 99, cut to
    // 49; 10 below a minimum of 20 gives 0; with min equal to max the value 30 passes unscaled.
    // The full int32 range gives 50 and needs wider arithmetic, as does a temperature of INT32_MAX
    // times 100.
    const struct {
        // Names and modes count as well: switch_2 takes the name stored for its code,
        // percent_control the one for "control", and mode_3 set to "scene_3" keeps switch_3 out
        // while mode_4 set to "switch_4" lets its gang in.
        FAKE_DEVICE_S device;
        TEXTS entries;  // in any order
    } cases[] = {
        {{"d",
          "kg",
          {dp("switch_1", true), dp("switch_7", true), dp("switch_2", false)},
          "p",
          {},
          "N",
          {{"switch", "not a gang"}, {"switch_2", "Two"}}},
         {listed("d_switch_1", 4, on), listed("d_switch_2", 4, off, "Two")}},
        {{"d", "cjkg", {dp("switch_1", true)}}, {}},
        {{"d", "cjkg", {dp("switch_1", true)}, "listed"}, {listed("d_switch_1", 4, on)}},
        {{"d",
          "cjkg",
          {dp("switch_3", true), dp("switch_4", true), dp("mode_3", "scene_3"),
           dp("mode_4", "switch_4")},
          "gangs"},
         {listed("d_switch_4", 4, on)}},
        {{"d",
          "cl",
          {dp("percent_control", 30), dp("percent_control_2", 70)},
          "p",
          {},
          "N",
          {{"control_2", "Right"}, {"control", "Left"}}},
         {listed("d_percent_control", 8, "com_pos:30", "Left"),
          listed("d_percent_control_2", 8, "com_pos:70", "Right")}},
        {{"d", "clkg", {dp("percent_control_two", true)}},
         {listed("d_percent_control_two", 8, "com_pos:0")}},
        {dimmer(50, 20, 80), {listed("d_1", 5, off + ",com_level:50")}},
        {dimmer(50, 1, 100), {listed("d_1", 5, off + ",com_level:49")}},
        {dimmer(10, 20, 80), {listed("d_1", 5, off + ",com_level:0")}},
        {dimmer(30, 60, 60), {listed("d_1", 5, off + ",com_level:30")}},
        {dimmer(0, INT32_MIN, INT32_MAX), {listed("d_1", 5, off + ",com_level:50")}},
        {{"d",
          "tgkg",
          {dp("switch_led_2", true), dp("bright_value_2", 50), dp("countdown_2", 9)},
          "p",
          {},
          "N",
          {{"countdown_2", "no channel"}}},
         {listed("d_2", 5, on + ",com_level:50")}},
        {{"d",
          "dj",
          {dp("switch_led", true), dp("home_ctrl_light_bright", 40),
           dp("home_ctrl_light_temp", 60)},
          "p",
          {},
          "N",
          {{"switch_led", "no gang"}}},
         {listed("d", 6, on + ",com_level:40,com_color_temp:60")}},
        {{"d", "dj", {dp("switch_led", true), dp("home_ctrl_light_bright", 40)}, "oneid"},
         {listed("d", 5, on + ",com_level:40")}},
        {{"d", "tgkg", {dp("switch_led_1", true), dp("bright_value_2", 40)}, "oneid"},
         {listed("d", 5, on + ",com_level:40")}},
        {{"d", "cz", {dp("home_ctrl_socket_switch", true)}}, {listed("d", 7, on)}},
        {{"d", "mcs", {dp("switch_1", true)}}, {}},
        {{"d", "kg"}, {}},
        {thermostat("ac", {dp(1, true), dp(2, 26), dp(4, "1")}),
         {listed("d", 1, on + ",com_set_temp:2600,com_mode:hot")}},
        {thermostat("ac", {dp(16, INT32_MAX), dp(1, 1)}),
         {listed("d", 1, off + ",com_set_temp:214748364700,com_mode:")}},
        {thermostat("aca", {dp(103, "deepsleep"), dp(112, "2")}),
         {listed("d", 1, off + ",com_set_temp:0,com_mode:deepsleep", "N", true)}},
        {thermostat("acb", {dp(103, 16), dp(116, 0)}),
         {listed("d", 1, off + ",com_set_temp:0,com_mode:wet")}},
        {thermostat("floor", {dp(108, "2"), dp(103, 1)}),
         {listed("d", 2, off + ",com_set_temp:0,com_mode:eco", "N", true)}},
        {thermostat("air", {dp(103, "6"), dp(113, true)}),
         {listed("d", 3, off + ",com_wind_speed:uhigh,com_mode:pangtong")}},
        {thermostat("airb", {dp(103, "7"), dp(64, "fa")}),
         {listed("d", 3, off + ",com_wind_speed:,com_mode:fa")}},
        {thermostat("unknown", {dp(1, true)}), {}},
        {thermostat("value3", {dp(118, true), dp(103, 2), dp(106, false), dp(120, 21), dp(121, 3),
                               dp(123, 1), dp(126, 2), dp(127, 8)}),
         {listed("d_ac", 1, on + ",com_set_temp:0,com_mode:cold", "N_空调"),
          listed("d_uh", 2, off + ",com_set_temp:2100,com_mode:out", "N_地暖", true),
          listed("d_fa", 3, off + ",com_wind_speed:mid,com_mode:heat_exchange", "N_新风")}},
        {thermostat("enum3", {dp(16, 24), dp(103, "4"), dp(124, false), dp(125, true), dp(126, "3"),
                              dp(127, "low")}),
         {listed("d_ac", 1, off + ",com_set_temp:2400,com_mode:auto", "N_空调"),
          listed("d_fa", 3, on + ",com_wind_speed:low,com_mode:auto", "N_新风")}},
    };
    // Starts with an empty home; each case then arrives by a sync.
    start();
    for (const auto& c : cases)
        for (const bool reversed : {false, true}) {
            // The index of the case, as the cases have no names. Each one runs with its DPs in
            // both orders, so the result may not depend on which DP comes first.
            SCOPED_TRACE(&c - cases);
            home_.devices = {c.device};
            if (reversed) std::ranges::reverse(home_.devices[0].dps);
            if (reversed) std::ranges::reverse(home_.devices[0].custom);
            sync(TY_CTRL_INFO_ALL);
            const JSON_PTR file = list_file();
            TEXTS entries;
            // No case has rooms, so the first room is the one with id -1 that takes all entries.
            for (auto* dev = cJSON_GetObjectItem(file->child->child, "devs")->child; dev;
                 dev = dev->next)
                entries.push_back(bare(json_text(dev)));
            EXPECT_THAT(entries, testing::UnorderedElementsAreArray(c.entries));
            // One handle, whether the device makes three entries or none.
            EXPECT_THAT(home_.open_ids(), ElementsAre("d"));
        }
}

// The name holds a quote, line breaks, an escape sequence and text that looks like log output. The
// file must keep it as escaped JSON, and the message must still be found among what goes to
// standard output.
TEST_F(Screen, GetsBothListsAtTheStartAsMessagesAndFiles) {
    home_.devices = {
        {"d", "cz", {dp("home_ctrl_socket_switch", true)}, "p", {}, "a\"\n\33[34;1mdbRam:\n"}};
    home_.devices[0].online = false;
    // A room without devices stays in the list. The device is in no room and so goes to the one
    // with id -1.
    home_.rooms = {{7, "Hall", 0, {}}};
    home_.scenes = {{"s1", "Night", ""}};
    // The device list comes before the scenes. The message says offline:true, while the file below
    // has false for the same device.
    EXPECT_THAT(start(),
                ElementsAre(HasSubstr("offline:true"), "{cloud_rori_scene_list:[{s1:Night}]}"));
    EXPECT_EQ(
        json_text(list_file()),
        R"({"cloud_rori_device_list":[{"room_id":7,"room_nm":"Hall","devs":[]},)"
        R"({"room_id":-1,"room_nm":"","devs":[{"id":"d","nm":"a\"\n\u001b[34;1mdbRam:\n","type":7,)"
        R"("attrs":{"com_onoff":true},"warning":false,"offline":false}]}]})");
    // Compared as raw text with its tabs, unlike the device list, which is parsed and printed
    // again first.
    EXPECT_EQ(file_text(SCREEN_LISTS[1]),
              "{\n\t\"cloud_rori_scene_list\":\t[{\n\t\t\t\"s1\":\t\"Night\"\n\t\t}]\n}");
    EXPECT_EQ(fs::status(SCREEN_LISTS[0]).permissions(), fs::perms(0644));
}

// The cases build on each other, so their order matters. The dimmer starts at 50 in 20 to 80: 35
// gives 15 * 100 / 60 = 25, a maximum of 50 then gives 15 * 100 / 30 = 50, and a minimum of 50
// leaves no range, so 35 passes as it is. For "wk3", DP 116 back at 0 keeps the warning because DP
// 117 is still 1; only when both are 0 does it end.
TEST_F(Screen, IsToldEachReportByItsAttribute) {
    home_.devices = {lamp("lamp"),
                     dimmer(50, 20, 80, "dim"),
                     {"kg", "kg", {dp("switch_1", false)}},
                     {"cl", "cl", {dp("percent_control", 5)}},
                     thermostat("ac", {}, "ac"),
                     thermostat("value3", {}, "wk3")};
    start();
    const struct {
        const char* id;
        std::variant<RORI_HOME_CTRL_DP_S, RORI_HOME_CTRL_CUSTOM_DP_S> dp;
        // A report of the wrong type can still bring an item with empty attrs, as switch_led with
        // an integer does. Null is for reports that bring no message at all, such as a position of
        // -1 or an unlisted DP.
        const char* item;  // null: none
    } cases[] = {
        {"lamp", dp("switch_led", false), "id:lamp,attrs:{com_onoff:false},type:6"},
        {"lamp", dp("home_ctrl_light_temp", 7), "id:lamp,attrs:{com_color_temp:7},type:6"},
        {"lamp", dp("switch_led", 1), "id:lamp,attrs:{},type:6"},
        {"lamp", dp("work_mode", "white"), nullptr},
        {"dim", dp("bright_value_1", 35), "id:dim_1,attrs:{com_level:25},type:5"},
        {"dim", dp("brightness_max_1", 50), "id:dim_1,attrs:{com_level:50},type:5"},
        {"dim", dp("brightness_min_1", 50), "id:dim_1,attrs:{com_level:35},type:5"},
        {"dim", dp("child_lock_1", true), nullptr},
        {"kg", dp("switch_1", true), "id:kg_switch_1,attrs:{com_onoff:true},type:4"},
        {"kg", dp("switch", false), nullptr},
        {"cl", dp("percent_control", 66), "id:cl_percent_control,attrs:{com_pos:66},type:8"},
        {"cl", dp("percent_control", -1), nullptr},
        {"cl", dp("percent_control", true), nullptr},
        {"ac", dp(16, 22), "id:ac,attrs:{com_set_temp:2200}"},
        {"ac", dp(103, "mid"), "id:ac,attrs:{com_wind_speed:mid}"},
        {"ac", dp(2, true), "id:ac,attrs:{}"},
        {"ac", dp(77, 1), nullptr},
        {"wk3", dp(116, 4), "id:wk3_ac,attrs:{},warning:true"},
        {"wk3", dp(117, 1), "id:wk3_ac,attrs:{},warning:true"},
        {"wk3", dp(116, 0), "id:wk3_ac,attrs:{},warning:true"},
        {"wk3", dp(117, 0), "id:wk3_ac,attrs:{},warning:false"},
        {"wk3", dp(119, true), "id:wk3_uh,attrs:{com_onoff:true}"},
    };
    const std::string file = file_text(SCREEN_LISTS[0]);
    // The variant is visited because the two kinds of DP need different overloads of report.
    for (const auto& c : cases)
        EXPECT_EQ(std::visit([&](const auto& dp) { return report(dp, c.id); }, c.dp),
                  c.item ? TEXTS{active(c.item)} : TEXTS{})
            << &c - cases;
    // The reports were told one by one, so the sync finds no news and the file keeps its text from
    // before them.
    EXPECT_THAT(sync(), IsEmpty());
    EXPECT_EQ(file_text(SCREEN_LISTS[0]), file);

    // Moving devices into a room brings the whole list. By now the home itself holds -1 for "cl"
    // and no DP for "ac", so 66 and 2200 can come only from the earlier reports.
    home_.rooms = {{7, "Hall", 0, {"cl", "ac"}}};
    EXPECT_THAT(sync(TY_CTRL_INFO_ROOMS),
                ElementsAre(AllOf(HasSubstr("com_pos:66"), HasSubstr("2200"))));
}

// With DPs 106 and 129 false the "enum3" thermostat makes one entry instead of three.
TEST_F(Screen, GetsAZoneThatAReportInstalls) {
    home_.devices = {thermostat("enum3", {dp(106, false), dp(124, true), dp(129, false)})};
    start();
    EXPECT_EQ(layout(), "-1[d_uh]");
    // DP 124 was true already, so this is an ordinary report and no new list.
    EXPECT_THAT(report(dp(124, true)), ElementsAre(active("id:d_uh,attrs:{}")));
    // The zone appears, which changes the set of entries, so the list is told and written again
    // without a sync.
    EXPECT_THAT(report(dp(106, true)), testing::Contains(HasSubstr("cloud_rori_device_list")));
    EXPECT_EQ(layout(), "-1[d_ac d_uh]");
}

// Each step starts from the home that the step before has left, and the indexes into `devices`
// count on that; a new step in the middle shifts what follows. The ids $G_1 and $G_12 share a
// beginning, so matching by prefix would mix them up.
TEST_F(Screen, FollowsTheHomeFromSyncToSync) {
    auto& devices = home_.devices;
    const auto change = [](TY_CTRL_DEV_CHANGE_E kind, const char* id) {
        dev_change_cb({kind, id});
    };
    const struct {
        const char* what;
        std::function<void()> act;
        const char* layout;  // null: the same, and nothing is told or written
        // The handles after the step. "door" makes no entry but is held open while it is shown,
        // and a device that is hidden or gone must be closed.
        TEXTS open;
    } steps[] = {
        {"two at once, and one without entries",
         [&] {
             devices = {lamp("$G_12"), lamp("$G_1"), {"door", "mcs"}};
         },
         "-1[$G_12 $G_1]",
         {"$G_1", "$G_12", "door"}},
        {"nothing", [] {}, nullptr, {"$G_1", "$G_12", "door"}},
        {"a room",
         [&] {
             home_.rooms = {{7, "Hall", 0, {"$G_1", "late"}}};
         },
         "7[$G_1] -1[$G_12]",
         {"$G_1", "$G_12", "door"}},
        {"an open fails",
         [&] { devices.push_back(lamp("late")), devices[3].opens = false; },
         nullptr,
         {"$G_1", "$G_12", "door"}},
        {"and works",
         [&] { devices[3].opens = true; },
         "7[$G_1 late] -1[$G_12]",
         {"$G_1", "$G_12", "door", "late"}},
        {"hidden",
         [&] { devices[1].shown = devices[2].shown = false; },
         "7[late] -1[$G_12]",
         {"$G_12", "late"}},
        {"restored",
         [&] { devices[1].shown = true; },
         "7[$G_1 late] -1[$G_12]",
         {"$G_1", "$G_12", "late"}},
        {"deleted, then an update",
         [&] {
             devices.pop_back(), change(TY_CTRL_DEV_DEL, "late"),
                 change(TY_CTRL_DEV_UPDATE, "$G_1");
         },
         "7[$G_1] -1[$G_12]",
         {"$G_1", "$G_12"}},
        {"no list can be had", [&] { home_.list_failure = -1; }, nullptr, {"$G_1", "$G_12"}},
        {"the last room goes",
         [&] { home_.list_failure = 0, home_.rooms.clear(); },
         "-1[$G_12 $G_1]",
         {"$G_1", "$G_12"}},
        {"another product",
         [&] {
             devices[0] = thermostat("value3", {}, "$G_12");
             home_.tell("$G_12", [](const auto& cbs) { cbs.dps_update_cb(); });
         },
         "-1[$G_12_ac $G_12_uh $G_12_fa $G_1]",
         {"$G_1", "$G_12"}},
        {"the last devices go", [&] { devices.clear(); }, "-1[]", {}},
    };
    start();
    for (const auto& step : steps) {
        SCOPED_TRACE(step.what);
        // Both must stay the same in a quiet step. A refused open does not raise the count, so the
        // step "an open fails" passes although the device is tried.
        const auto before = std::pair(inode(SCREEN_LISTS[0]), home_.opens);
        step.act();
        // One message with the whole list for a change, however many devices it touches.
        EXPECT_EQ(sync().size(), step.layout ? 1u : 0u);
        if (step.layout)
            EXPECT_EQ(layout(), step.layout);
        else
            EXPECT_EQ(std::pair(inode(SCREEN_LISTS[0]), home_.opens), before);
        EXPECT_EQ(home_.open_ids(), step.open);
    }
}

// One callback is enough for the names of the whole home to be read again, whereas an online
// callback tells of its own device only.
TEST_F(Screen, IsToldOnlyTheNamesAndOnlineStatesThatChange) {
    const std::vector gangs = {dp("switch_1", true), dp("switch_2", true)};
    // Four ways to get a name: "a" uses the device's, "b" adds an ending for each zone, gang 1 of
    // "c" has a name of its own, and "d" is the product listed under pids_rename_first_entry.
    home_.devices = {lamp("a"),
                     thermostat("value3", {dp(129, false)}, "b"),
                     {"c", "kg", gangs, "p", {}, "N", {{"switch_1", "One"}}},
                     {"d", "kg", {gangs[0]}, "first", {}, "N", {{"switch_1", "One"}}}};
    start();
    for (FAKE_DEVICE_S& device : home_.devices) device.name = "X";
    // Only "a" is announced, yet all five changed entries are told. c_switch_1 is missing because
    // its own name "One" hides the device's, while d_switch_1 becomes X in spite of such a name.
    EXPECT_THAT(
        items([] {
            dev_name_update_cb({"a", "X"});
        }),
        ElementsAre(active("id:a,nm:X"), active("id:b_ac,nm:X_空调"), active("id:b_uh,nm:X_地暖"),
                    active("id:c_switch_2,nm:X"), active("id:d_switch_1,nm:X")));
    // Replaces the whole name list: gang 1 loses "One" and falls back to the device's name X, and
    // gang 2 gets "Two".
    home_.device("c").dp_names = {{"switch_2", "Two"}};
    home_.tell("c", [](const auto& cbs) { cbs.dp_name_update_cb({"c", "switch_2", "Two"}); });
    EXPECT_THAT(items(), ElementsAre(active("id:c_switch_1,nm:X"), active("id:c_switch_2,nm:Two")));
    // Names reach the file, too, not only the messages.
    EXPECT_EQ(layout("nm"), "-1[X X_空调 X_地暖 X Two X]");

    // Both devices go offline but only "c" calls back. Its two entries share one message, and "a"
    // is told at the next sync.
    home_.device("c").online = home_.device("a").online = false;
    home_.tell("c", [](const auto& cbs) { cbs.dev_online_cb({"c", false}); });
    EXPECT_THAT(items(),
                ElementsAre(active("id:c_switch_1,offline:true},{id:c_switch_2,offline:true")));
    EXPECT_THAT(sync(), ElementsAre(active("id:a,offline:true")));
}

TEST_F(Screen, KeepsItsScenesOverAFailureAndWritesWhenItCanAgain) {
    // Removes an empty folder only and throws for a full one, so no files may be left in it here.
    fs::remove(SCREEN_FOLDER);
    // Both lists are told although neither can be written.
    EXPECT_EQ(start().size(), 2u);
    fs::create_directory(SCREEN_FOLDER);
    // Nothing has changed, so nothing is told, but the file that could not be written before is
    // made up for.
    EXPECT_THAT(sync(), IsEmpty());
    EXPECT_EQ(layout(), "-1[]");

    home_.scenes = {{"s1", "Night", ""}};
    EXPECT_THAT(sync(TY_CTRL_INFO_SCENES), ElementsAre(HasSubstr("s1:Night")));
    // The same scenes again, and then a failing list, must both leave this file in place.
    const ino_t written = inode(SCREEN_LISTS[1]);
    sync(TY_CTRL_INFO_SCENES);
    home_.list_failure = -1;
    EXPECT_THAT(sync(TY_CTRL_INFO_SCENES), IsEmpty());
    EXPECT_EQ(inode(SCREEN_LISTS[1]), written);
}

// The test's own device is hidden from the brief list, yet it can be opened by its id.
TEST_F(Screen, HearsOfItsOwnDeviceOnceThatIsInTheHome) {
    start();
    own_id = "me";
    home_.devices = {{.id = "me", .category = "panel", .shown = false}};
    sync();
    sync();
    // The second sync must not open it again.
    EXPECT_EQ(home_.opens, 1u);
    // A DP name of the own device is answered with the local light names instead of a device
    // entry.
    home_.tell("me", [](const auto& cbs) { cbs.dp_name_update_cb({"me", "switch_1", "Own"}); });
    EXPECT_THAT(items(), ElementsAre("{local_device_light_name:[]}"));
    EXPECT_THAT(items([] {
                    local_dev_obj_cmd({.cid = "", .mb_id = "", .dps = {dp_make(1, PROP_BOOL, 1)}});
                }),
                IsEmpty());
}

// The callbacks and the sync come from within kembr_main, that is, before the configuration is set
// and before getInstance has returned.
TEST_F(Screen, GetsTheCodeWhileTheCoreStillStarts) {
    home_.devices = {lamp("d")};
    during_start = [&] {
        qzo_shourturl_cb("https://q.example/1");
        // Five states bring only three messages, so not each state is told.
        for (const uint8_t status : {1, 2, 3, 4, 0}) qzo_active_stat_cb(status);
        EXPECT_THAT(sync(), ElementsAre("{qr_code4bind:https://q.example/1}", "{is_binded:false}",
                                        "{is_binded:true}", "{is_binded:false}"));
        // The sync above must wait: no device is opened until the start is over.
        EXPECT_EQ(home_.opens, 0u);
    };
    // Not start(), because its capture would still be open when during_start begins one of its
    // own.
    stTask_init();
    Kembr::getInstance();
    EXPECT_EQ(file_text(SCREEN_QRCODE), "https://q.example/1");
    // The two lists that the early sync did not bring.
    EXPECT_EQ(items().size(), 2u);

    fs::remove(SCREEN_QRCODE);
    // A directory with something in it takes the file's place, so the code cannot be written. The
    // messages must come all the same.
    fs::create_directories(fs::path(SCREEN_QRCODE) / "in the way");
    EXPECT_EQ(items([] { qzo_shourturl_cb("again"); }).size(), 2u);
}

// Ticks, log lines, reports and device changes run on threads of their own while this one changes
// the rooms and a reader parses the file over and over.
TEST_F(Screen, ReadsOnlyWholeMessagesAndFilesInAStorm) {
    constexpr int DEVICES = 200, ROUNDS = 20;
    for (int i = 0; i < DEVICES; ++i) home_.devices.push_back(lamp(std::to_string(i)));
    std::vector<std::jthread> threads;
    const auto repeat = [&](std::function<void()> act) {
        // Copies `act`, as the function passed in is gone once repeat returns. What `act` itself
        // refers to has to outlive the threads.
        threads.emplace_back([act](std::stop_token stop) {
            for (; !stop.stop_requested();
                 std::this_thread::sleep_for(std::chrono::microseconds(500)))
                act();
        });
    };
    during_start = [&] {
        repeat([] { stTask_tick(10); });
        repeat([] { PR_ERR("a line of the log"); });
        repeat([&] { home_.report("7", dp("switch_led", true)); });
        repeat([] { dev_change_cb({}); });
        // The file may be missing at first, but once it exists each read must give whole JSON; a
        // file written in place could be caught half done.
        repeat([] { EXPECT_TRUE(!fs::exists(SCREEN_LISTS[0]) || list_file()); });
    };
    // Comes before the threads, which log as soon as they run.
    ASSERT_EQ(rori_base_utilities_init(), 0);
    stTask_init();
    const TEXTS told = items([&] {
        Kembr& kembr = Kembr::getInstance();
        for (int round = 1; round <= ROUNDS; ++round) {
            // The rooms are replaced under the mutex because the ticking thread reads them.
            std::unique_lock lock(home_.mtx);
            home_.rooms = {{round, "Hall", 0, {"7"}}};
            // Has to be released before the wait, or the task could not read the new rooms and the
            // loop below would not end.
            lock.unlock();
            // The room id is the number of the round, so each round is seen in the list before the
            // next one replaces it.
            while (json_int(kembr.get_dev_list_json()->child, "room_id") != round) {
            }
        }
        // Destroying a jthread asks it to stop and joins it. This must happen before items ends
        // the capture and reads the output.
        threads.clear();
    });
    // Each round changes the list, so there are at least that many messages with the last device
    // in them; log lines must not break them up.
    EXPECT_THAT(told, testing::Contains(HasSubstr("id:199,")).Times(testing::Ge(ROUNDS)));
    // The constant stream of changes must not open a device twice.
    EXPECT_EQ(home_.open_ids().size(), size_t{DEVICES});
}

// A command names an entry, which has to be traced back to its device and DP. Levels are scaled
// the other way here: 25 percent of 20 to 80 is 20 + 25 * 60 / 100 = 35, while "free_2" has no
// limits and sends 25 as it is.
TEST_F(Screen, CommandsReachTheDpOfTheirEntry) {
    // The ids are chosen to mislead a split at an underscore or at a zone's ending: one contains
    // "_ac_" and another below ends in "_ac".
    const std::string SHORT(16, 's'), LONG = "an_id_ac_of_25_characters";
    home_.devices = {{SHORT, "kg", {dp("switch_2", true)}},
                     dimmer(1, 20, 80, LONG),
                     {"free", "tgkg", {dp("bright_value_2", 1)}},
                     lamp("lamp"),
                     {"one", "dj", {dp("switch_led", true)}, "oneid"},
                     {"cl", "cl", {dp("percent_control_2", 1)}},
                     {"cz", "cz", {dp("home_ctrl_socket_switch", true)}},
                     thermostat("floor", {}, "wk"),
                     thermostat("enum3", {}, "x_ac")};
    home_.scenes = {{"s1", "Night", ""}};
    const struct {
        std::string id;
        const char* item;
        // The line that the home records: device, code, type and value. For a gang the member's
        // name does not matter, and 5 is sent as true.
        std::string set;
        // -2 is for an item that the entry cannot take, such as a text for com_onoff or an empty
        // object, and -6 for an unknown entry; "lam" must not match "lamp".
        int ret = 0;
    } cases[] = {
        {SHORT + "_switch_2", R"({"any":5})", SHORT + " switch_2 0 1"},
        {LONG + "_1", R"({"com_onoff":true})", LONG + " switch_led_1 0 1"},
        {LONG + "_1", R"({"com_level":25})", LONG + " bright_value_1 1 35"},
        {"free_2", R"({"com_level":25})", "free bright_value_2 1 25"},
        {"one", R"({"com_level":25})", "one home_ctrl_light_bright 1 25"},
        {"one", R"({"com_onoff":0})", "one switch_led 0 0"},
        {"lamp", R"({"com_color_temp":9})", "lamp home_ctrl_light_temp 1 9"},
        {"cl_percent_control_2", R"({"com_pos":70})", "cl percent_control_2 1 70"},
        {"cz", R"({"com_onoff":false})", "cz home_ctrl_socket_switch 0 0"},
        {"wk", R"({"com_onoff":true})", "wk switch 0 1"},
        {"wk", R"({"com_set_temp":2600})", "wk temp_set 1 2600"},
        {"x_ac_uh", R"({"com_onoff":true})", "x_ac Heart_power_set 0 1"},
        {"wk", R"({"com_mode":1})", "", -2},
        {"lamp", R"({"com_onoff":"on"})", "", -2},
        {"lamp", "{}", "", -2},
        {"lam", R"({"com_onoff":true})", "", -6},
    };
    start();
    Kembr& kembr = Kembr::getInstance();
    // The task runs on this thread while the commands come from the test's own. It is stopped and
    // joined at the end of the test.
    const std::jthread ticks([](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::yield()) stTask_tick(10);
    });
    const auto set = [&](const std::string& id, const char* item) {
        return kembr.s4_set_subDev_dp_ui2ty(id, JSON_PTR(cJSON_Parse(item)).get());
    };
    for (const auto& c : cases) {
        EXPECT_EQ(set(c.id, c.item), c.ret) << c.id << c.item;
        // Empties the record as it reads it, so each case sees its own set alone. A refused
        // command must not reach the device at all.
        EXPECT_EQ(std::exchange(home_.sets, {}), c.ret ? TEXTS{} : TEXTS{c.set});
    }
    // The device's own failure comes back to the caller unchanged.
    home_.set_result = -4;
    EXPECT_EQ(set("lamp", R"({"com_onoff":true})"), -4);
    // A brief with a device id finds the entry of its gang. The thermostat "x_ac" is not found
    // this way, although its entries take commands.
    EXPECT_EQ(kembr.find_dev_by_brief({SHORT, "", "kg", ""}).value().id, SHORT + "_switch_2");
    EXPECT_FALSE(kembr.find_dev_by_brief({"x_ac", "", "wk", ""}));
    EXPECT_EQ(kembr.get_scene_by_sceneID("s1").value().second, "Night");
    EXPECT_EQ(kembr.qzo_triggle_scene_2ty("s2"), -1);
}

// A failure sets the count back at once: 0110 gives 0, 1, 1, 0, and of the next four successes the
// third is the first to give 2.
TEST(NetMonitor, IsUpAfterThreeSuccessesInARow) {
    NetMonitor monitor;
    std::string states;
    for (const char reached : std::string("0110111100"))
        states += std::to_string(monitor.step(reached == '1'));
    EXPECT_EQ(states, "0110112200");

    // The address starts with a dash on purpose. It must stay one word behind "--", which ends
    // ping's options, so that it is neither taken for an option nor split.
    EXPECT_FALSE(net_ping("-f; reboot"));
    EXPECT_THAT(ran, ElementsAre("/bin/ping", "-c", "1", "-W", "3", "--", "-f; reboot"));
}

}  // namespace

// Calls the test's hook first, so what the hook does meets a core that has no configuration yet.
// The result is that of setting CONFIG.
int kembr_main() {
    during_start();
    return rori_set_config(JSON_PTR(cJSON_Parse(CONFIG)).get());
}

std::string get_gw_dev_id() {
    return own_id;
}

// Runs nothing: it keeps the words for the test and reports a failed ping. `output` must not be
// null, and the size limit is ignored.
int tkl_cmd_run_words(std::span<const std::string> words, std::string* output, size_t) {
    ran.assign(words.begin(), words.end());
    *output = "100% packet loss";
    return -1;
}
