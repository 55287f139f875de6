// A panel works the devices behind a gateway in a user's terms, and has their icons.
#include "runtime/uni_codec.h"
#include "tests/home/home_fixture.h"
#include "tests/home/test_panel.h"

namespace {

using testing::HasSubstr;

class HomeControl : public HomeTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_BRIDGED) && start() && join());
        for (const char* line : {"pair bulb", "pair door"}) ASSERT_EQ(type(line).status, 0) << line;
        Machine* machine = home_.add_panel();
        ASSERT_TRUE(machine);
        panel_.emplace(*machine);
    }

    Program& on_panel() { return panel_->machine.program; }
    std::string node_of(const char* device) { return radio_.state(device)->id; }
    bool has_synced() { return on_panel().wait_log("event sync type: sensor_sync_tp_history_log"); }

    testing::AssertionResult shows(const std::string& command, const std::string& text) {
        std::string shown;
        if (eventually([&] { return (shown = panel_->ask(command).text).starts_with(text); }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << command << " shows: " << shown;
    }

    bool cloud_has(const char* device, int dp, const std::string& value) {
        return eventually([&] { return cloud_.home().devices[node_of(device)].dps[dp] == value; });
    }

    std::optional<TestPanel> panel_;
};

TEST_F(HomeControl, WorksABulbUntilItIsRemoved) {
    ASSERT_TRUE(panel_->start({"--no-lan"}) && home_.join(panel_->machine) && has_synced());
    const std::string id = cloud_.screen_id(node_of("bulb1"));
    const std::string bulb = panel_->ask("handle open " + id).text;
    const auto hears = [&](const std::string& what) {
        return panel_->hears("handle " + id + ' ' + what);
    };

    const struct {
        std::string code, value;
        RADIO_ATTR_S at;
        const char* held;
    } steps[] = {
        {"home_ctrl_light_bright", "50", {0x0008, 0xF000}, "ee01"},  // 1 % is 0, so this is 494
        {"home_ctrl_light_colour", "116/924/85", {0x0300, 0xE100}, "74009c035203"},
        {"home_ctrl_light_scene", "scene:3", {0x0300, 0xF003}, "0a03000d0e00050000f4f4"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.code);
        ASSERT_TRUE(panel_->does("handle set " + bulb + ' ' + step.code + ' ' + step.value));
        EXPECT_TRUE(hears(step.code + '=' + step.value));
        EXPECT_EQ(radio_.get("bulb1", step.at), uni_ascs_to_hex(step.held));
    }

    // The broker ends the session, which else would outlive the link by a minute.
    cloud_.broker_stop();
    ASSERT_TRUE(hears("offline"));
    ASSERT_EQ(std::system("ip link set air down"), 0);
    cloud_.forget_session("gw");
    ASSERT_TRUE(cloud_.broker_restart() == 0 && cloud_.wait_session("gw", HOME_WAIT_MS));
    ASSERT_EQ(cloud_.set(node_of("bulb1"), 5, R"("00b403e801f4")"), 0);
    ASSERT_TRUE(cloud_has("bulb1", 5, R"("00b403e801f4")"));
    ASSERT_EQ(std::system("ip link set air up"), 0);
    EXPECT_TRUE(hears("home_ctrl_light_colour=180/1000/50"));

    ASSERT_EQ(cloud_.remove_sub_device(node_of("bulb1")), 0);
    EXPECT_TRUE(shows("handle get " + bulb + " switch_led", "ret -6"));
    EXPECT_FALSE(panel_->does("handle open " + id));
    EXPECT_TRUE(panel_->does("handle close " + bulb));
}

TEST_F(HomeControl, KnowsADoorsLastTwoStatesAlsoAfterARestart) {
    ASSERT_TRUE(panel_->start() && home_.join(panel_->machine) && has_synced());
    const std::string log =
        "sensor log " + cloud_.screen_id(node_of("door1")) + " doorcontact_state";
    ASSERT_TRUE(eventually([&] { return radio_.get("door1", {0x0500, 0}) == RADIO_BYTES{1}; }));
    // Of a third one in the same seconds, the cloud's copy could come too late to be known.
    for (const std::string state : {"true", "false"}) {
        ASSERT_EQ(type("press door1").status, 0);
        EXPECT_TRUE(shows(log, state));
    }
    EXPECT_EQ(panel_->ask(log).text, "false\ntrue\n");

    ASSERT_TRUE(on_panel().restart() && has_synced());
    EXPECT_EQ(panel_->ask(log).text, "false\ntrue\n");
}

TEST_F(HomeControl, KembrFetchesEachIconOnceAndKnowsItsName) {
    const std::string png = std::string("\x89PNG\r\n\x1a\n") + "a door";
    const std::string url = cloud_.put_file("icon-homedoor00000001.png", png, {.cuts = 1});
    const std::string folder = "/customer/qzo/img/ctrl_dev_img/";
    const std::string door = folder + uni_hex_to_ascs(uni_md5_digest(bytes_of(url))) + ".png";
    const std::string base_info = "name Panel, model P1, cmiitId none";

    ASSERT_TRUE(on_panel().start({program("fast_kembr")}) && home_.join(panel_->machine));
    ASSERT_TRUE(on_panel().wait_log("set icon path: " + folder, 4));  // also of gateway and panel
    EXPECT_EQ(file_text(panel_->machine.path(door)), png);
    EXPECT_THAT(file_text(home_log_path("cloud")),
                HasSubstr("file icon-homebulb00000001.png?process=image/format,png/resize,h_"));
    EXPECT_TRUE(on_panel().wait_log(base_info));

    ASSERT_TRUE(on_panel().restart() && on_panel().wait_log("img cb url: " + url));
    EXPECT_FALSE(on_panel().logged("url_buf"));
    EXPECT_TRUE(on_panel().wait_log(base_info));
}

}  // namespace
