// A panel mirrors the home of a gateway with Zigbee lights, and switches them.
#include "tests/home/home_fixture.h"
#include "tests/home/test_panel.h"

namespace {

using testing::HasSubstr;

class PanelMirror : public HomeTest {
protected:
    // Two lights in a room and in a group.
    void SetUp() override {
        ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_BRIDGED) && start() && join());
        for (const char* line : {"pair light", "pair light", "name a001 Desk", "name a002 Shelf",
                                 "group add 10010 a001 a002", "room Study a001 a002 10010"})
            ASSERT_EQ(type(line).status, 0) << line;
        desk_ = cloud_.screen_id("a001");
        shelf_ = cloud_.screen_id("a002");
        Machine* machine = home_.add_panel();
        ASSERT_TRUE(machine);
        panel_.emplace(*machine);
    }

    bool start_panel(const std::vector<std::string>& options) {
        return panel_->start(options) && home_.join(panel_->machine) && panel_->hears("cc_sync 2");
    }

    testing::AssertionResult shows(const std::string& command, const std::string& text) {
        std::string shown;
        if (eventually([&] { return (shown = panel_->ask(command).text) == text; }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << command << " shows:\n" << shown;
    }
    std::string lights(const std::string& state) const {
        return desk_ + " Desk dj " + state + '\n' + shelf_ + " Shelf dj " + state + '\n';
    }
    bool is_on(const char* light) { return radio_.get(light, {0x0006, 0x0000}) == RADIO_BYTES{1}; }

    std::optional<TestPanel> panel_;
    std::string desk_, shelf_;
};

TEST_F(PanelMirror, FollowsTheHomeThroughTheBroker) {
    ASSERT_TRUE(start_panel({"--no-lan"}));
    EXPECT_TRUE(shows("mirror devices", lights("online")));
    EXPECT_TRUE(shows("mirror rooms", "Study 3: " + desk_ + ' ' + shelf_ + '\n'));
    EXPECT_TRUE(
        panel_->machine.program.wait_log(R"({"type":"screen","id":)"));  // the home is ready

    ASSERT_TRUE(panel_->does("mirror send " + desk_ + " switch_led true"));
    EXPECT_TRUE(cJSON_IsTrue(cloud_.wait_command("a001", 1, HOME_WAIT_MS).get()));
    EXPECT_TRUE(panel_->hears("dp- " + desk_ + " switch_led=true"));
    EXPECT_TRUE(panel_->hears("dev_shortcut_report " + desk_ + " true"));
    EXPECT_TRUE(is_on("a001"));

    ASSERT_EQ(type("set a001 1 false").status, 0);
    EXPECT_TRUE(shows("mirror values " + desk_, "switch_led=false\n"));
    ASSERT_EQ(type("group set 10010 1 true").status, 0);
    EXPECT_TRUE(panel_->hears("dp- " + shelf_ + " switch_led=true"));
    ASSERT_EQ(cloud_.name_dp("a001", 1, "Top"), 0);
    EXPECT_TRUE(shows("mirror values " + desk_, "switch_led=true Top\n"));

    ASSERT_EQ(type("pair switch").status, 0);
    const std::string third = cloud_.screen_id("a003");
    EXPECT_TRUE(panel_->hears("cc_dev_change 1 " + third));
    ASSERT_EQ(type("name a003 Hall").status, 0);
    EXPECT_TRUE(panel_->hears("dev_name_update " + third + " Hall"));
    const std::string with_third = lights("online") + third + " Hall kg online\n";
    EXPECT_TRUE(shows("mirror devices", with_third));
    ASSERT_TRUE(panel_->does("mirror hide " + third));
    EXPECT_TRUE(shows("mirror devices", lights("online")));
    ASSERT_TRUE(panel_->does("mirror restore " + third));
    EXPECT_TRUE(shows("mirror devices", with_third));
    ASSERT_EQ(type("room Study a003").status, 0);
    EXPECT_TRUE(shows("mirror rooms", "Study 1: " + third + '\n'));
    ASSERT_EQ(type("remove a003").status, 0);
    EXPECT_TRUE(panel_->hears("cc_dev_change 2 " + third));
    EXPECT_TRUE(shows("mirror rooms", "Study 0: \n"));

    // The gateway has seen this panel's commands, and must not take a new one for a replay.
    ASSERT_TRUE(panel_->start({"--no-lan"}) && panel_->hears("cc_sync 2"));
    ASSERT_TRUE(panel_->does("mirror send " + desk_ + " switch_led false"));
    EXPECT_TRUE(shows("mirror values " + desk_, "switch_led=false Top\n"));

    gateway_.kill();
    EXPECT_TRUE(shows("mirror devices", lights("offline")));
    ASSERT_TRUE(start());
    EXPECT_TRUE(shows("mirror devices", lights("online")));
}

TEST_F(PanelMirror, SwitchesOverTheLanWhileTheCloudIsOff) {
    const StandInWifiDevice* lamp = home_.add_lamp("3.5");
    ASSERT_TRUE(lamp);
    const std::string lamp_id = lamp->device().id;
    ASSERT_EQ(type("rule add dim then a002 1 true " + lamp_id + " 2 40").status, 0);
    ASSERT_TRUE(start_panel({}));
    for (const std::string& id : {cloud_.device_id("gw"), lamp_id})
        ASSERT_TRUE(panel_->hears("lan device " + id + " online"));
    home_.cloud_off();
    ASSERT_TRUE(panel_->machine.program.wait_log("mqtt disconnect"));

    // Again and again, since a loaded machine can cost a node its connection for a while.
    for (const std::string& id : {desk_, lamp_id})
        EXPECT_TRUE(eventually([&] {
            panel_->does("mirror send " + id + " switch_led true");
            return panel_->machine.program.wait_log("heard: dp- " + id + " switch_led=true", 1,
                                                    1000);
        })) << id;
    EXPECT_TRUE(is_on("a001"));
    EXPECT_EQ(lamp->value(1), "true");
    EXPECT_THAT(panel_->ask("mirror devices").text, HasSubstr(desk_ + " Desk dj online"));
    EXPECT_TRUE(eventually([&] {
        panel_->does("scene run dim");
        return is_on("a002") && lamp->value(2) == "40";
    }));

    ASSERT_TRUE(home_.cloud_on());
    ASSERT_EQ(type("hide a002").status, 0);
    EXPECT_TRUE(shows("mirror rooms", "Study 3: " + desk_ + '\n'));
}

TEST_F(PanelMirror, TheRealProgramStartsWithTheLastPicture) {
    Program& kembr = panel_->machine.program;
    ASSERT_TRUE(kembr.start({program("fast_kembr")}) && home_.join(panel_->machine));
    ASSERT_TRUE(kembr.wait_log(" end  dev sync"));
    const std::string lines[] = {"add devId: " + desk_ + " name: Desk",
                                 "add devId: " + shelf_ + " name: Shelf",
                                 "add room id: 1 seq:0 name: Study dev_num: 2 group_num: 1"};
    const auto has_logged_all = [&] {
        return std::ranges::all_of(lines,
                                   [&](const std::string& line) { return kembr.logged(line); });
    };
    EXPECT_TRUE(has_logged_all());

    // Records reach the disk a moment later, in turn: the second room follows all of the sync.
    const std::string rooms =
        panel_->machine.path("/customer/qzo/rori_db_files/rcdDb/ctrl_room.rdb");
    for (const char* room : {"Hall", "Porch"}) {
        const std::string before = file_text(rooms);
        ASSERT_EQ(cloud_.room(room, {"a001"}), 0);
        ASSERT_TRUE(kembr.wait_log(room) && eventually([&] { return file_text(rooms) != before; }));
    }
    home_.cloud_off();
    ASSERT_TRUE(kembr.restart() && kembr.wait_log("ctrl center init success"));
    EXPECT_TRUE(has_logged_all());
}

}  // namespace
