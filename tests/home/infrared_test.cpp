// Remotes behind a blaster that has joined the panel's own radio.
#include <future>

#include "tests/home/home_fixture.h"
#include "tests/home/test_panel.h"

namespace {

using testing::HasSubstr;

std::string library(std::initializer_list<const char*> names) {
    std::string keys;
    for (int id = 0; const std::string name : names)
        keys += R"({"key":")" + name + R"(","keyId":)" + std::to_string(++id) +
                R"(,"compressPulse":"01%$0003A0@^"},)";
    keys.pop_back();
    return R"({"head":"020ED800000000000500140014003C00961130","keyCodeList":[)" + keys + "]}";
}

class Infrared : public HomeTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_BRIDGED) && start() && join());
        Machine* machine = home_.add_panel();
        ASSERT_TRUE(machine && home_.add_radio(*machine));
        panel_.emplace(*machine);
        ASSERT_TRUE(panel_->start() && home_.join(*machine));
        for (const char* line :
             {"rori svc infrared active success!", "init_commplete_process finish"})
            ASSERT_TRUE(machine->program.wait_log(line)) << line;

        blaster_ = radio().pair("blaster");
        ASSERT_TRUE(eventually([&] {
            if (!radio().state().open) cloud_.send("panel", 200, R"({"type":0,"time":250})");
            return radio().wait_joined(blaster_, 1000);
        }));
        ASSERT_TRUE(cloud_.wait_request("rori.device.sub.bind", HOME_WAIT_MS));
        ASSERT_TRUE(machine->program.wait_log("hb_set " + blaster_));
    }

    StandInRadio& radio() { return panel_->machine.radio; }
    RADIO_BLASTER_S blaster() { return radio().state(blaster_)->blaster; }

    // Gives its handle, once the blaster has its file and the panel its library.
    std::string add_remote(const std::string& category, const std::string& keys) {
        node_ = cloud_.add_remote(blaster_, category, keys);
        id_ = cloud_.screen_id(node_);
        EXPECT_TRUE(is_on_blaster());
        EXPECT_TRUE(panel_->machine.program.wait_log("dev_id:" + id_ + " get ir_code"));
        TestPanel::ANSWER_S opened;
        EXPECT_TRUE(
            eventually([&] { return (opened = panel_->ask("handle open " + id_)).status == 0; }));
        return opened.text;
    }

    // A handle that was told of other DPs takes no command before they are read.
    bool does(const std::string& verb, const std::string& handle, const std::string& rest) {
        return eventually([&] {
            return panel_->does("handle dps " + handle) &&
                   panel_->does("handle " + verb + ' ' + handle + ' ' + rest);
        });
    }

    bool panel_replies(const std::string& text) {
        return eventually([&] {
            return json_text(cloud_.wait_message("panel", 65, 100)).find(text) != std::string::npos;
        });
    }
    bool is_on_blaster() { return panel_replies(json_quoted(id_) + R"(,"status":6})"); }

    bool is_pressed(const std::string& key) {
        const std::string command =
            R"(1 {"vir_id":")" + id_ + R"(","key_num":1,"delay":300,"key1":)" + key + '}';
        return eventually([&] { return std::ranges::count(blaster().commands, command) == 1; });
    }

    std::optional<TestPanel> panel_;
    std::string blaster_;
    std::string node_, id_;  // of the last remote
};

TEST_F(Infrared, ABlasterWorksATelevisionLearnsAKeyAndSetsAnAirConditioner) {
    const std::string tv = add_remote("tv", library({"standby", "mute"}));
    ASSERT_EQ(blaster().files.size(), 1u);
    EXPECT_THAT(blaster().files[0].json,
                HasSubstr(R"("keyids":2,"type":0,"key_code":"01%$0003A0@^")"));
    ASSERT_TRUE(does("press", tv, "power"));
    EXPECT_TRUE(is_pressed(R"({"keyids":1,"type":0})"));

    EXPECT_EQ(panel_->ask("handle dps " + tv).text, "power mute ");
    auto learned =
        std::async(std::launch::async, [&] { return cloud_.learn(node_, "mine", HOME_WAIT_MS); });
    EXPECT_TRUE(eventually([&] { return radio().press(blaster_) == 0; }));
    ASSERT_EQ(learned.get(), 0);
    ASSERT_TRUE(panel_->hears("handle " + id_ + " has other DPs") && is_on_blaster());
    EXPECT_THAT(blaster().files.back().json, HasSubstr(R"("key_code":"BaAP0Af0AeADAQHcBYADATB1")"));
    ASSERT_TRUE(does("press", tv, "mine"));
    EXPECT_EQ(panel_->ask("handle dps " + tv).text, "power mute mine ");
    EXPECT_TRUE(is_pressed(R"({"keyids":2000002,"type":1})"));

    const std::string air = add_remote(
        "air", library({"power_on", "power_off", "M0_T20_S0", "M0_T24_S0", "M1_T24_S0"}));
    ASSERT_TRUE(does("set", air, "temp_set 24"));
    EXPECT_TRUE(is_pressed(R"({"keys":"M0_T24_S0","type":0})"));
    EXPECT_TRUE(panel_->hears("handle " + id_ + " temp_set=24"));
    EXPECT_EQ(panel_->ask("handle get " + air + " temp_set").text, "24");
    EXPECT_TRUE(eventually([&] { return cloud_.home().devices[node_].dps[103] == "24"; }));

    ASSERT_EQ(cloud_.remove_sub_device(blaster_), 0);
    EXPECT_TRUE(panel_replies(R"({"vir_dev_id":)" + json_quoted(id_) + '}'));
}

TEST_F(Infrared, ANewRemoteStaysOnlineWithoutTheCloud) {
    add_remote("tv", library({"standby"}));
    home_.cloud_off();
    ASSERT_TRUE(panel_->machine.program.wait_log("recv id: " + id_ + " tp:1 src:2"));
    EXPECT_THAT(panel_->ask("mirror devices").text, testing::ContainsRegex(id_ + " [^\n]* online"));
}

TEST_F(Infrared, KeepsWhatWasSetWhileTheCloudWasAway) {
    const std::string air = add_remote("air", library({"power_on", "power_off", "M0_T20_S0",
                                                       "M0_T24_S0", "M1_T20_S0", "M1_T24_S0"}));
    ASSERT_TRUE(does("set", air, "switch true") && does("set", air, "temp_set 24"));
    ASSERT_TRUE(eventually([&] { return cloud_.home().devices[node_].dps[103] == "24"; }));
    home_.cloud_off();
    ASSERT_TRUE(panel_->machine.program.wait_log("mqtt disconnect"));
    ASSERT_TRUE(does("set", air, "mode hot"));
    ASSERT_TRUE(home_.cloud_on() && panel_->hears("cc_sync 2", 2));
    EXPECT_TRUE(eventually([&] { return cloud_.home().devices[node_].dps[102] == "\"1\""; }));
    ASSERT_TRUE(does("set", air, "temp_set 20"));
    EXPECT_TRUE(is_pressed(R"({"keys":"M1_T20_S0","type":0})"));

    // After a start without the cloud nothing is known of it.
    home_.cloud_off();
    panel_->machine.program.kill();
    ASSERT_TRUE(panel_->start());
    TestPanel::ANSWER_S opened;
    ASSERT_TRUE(
        eventually([&] { return (opened = panel_->ask("handle open " + id_)).status == 0; }));
    ASSERT_TRUE(does("set", opened.text, "mode hot"));
    EXPECT_TRUE(eventually(
        [&] { return panel_->ask("handle get " + opened.text + " mode").text == "hot"; }));
}

TEST_F(Infrared, KnowsWhatASceneHasSet) {
    const std::string air = add_remote(
        "air", library({"power_on", "M0_T20_S0", "M0_T24_S0", "M1_T20_S0", "M1_T24_S0"}));
    ASSERT_TRUE(does("set", air, "mode hot"));
    const std::string key = R"({"control":"send_ir","ver":"3","key_num":1,"delay":300,"devid":")" +
                            blaster_ + R"(","v_devid":")" + id_ +
                            R"(","head":"02","key1":{"key":"M0_T20_S0","data":"0","data_type":0}})";
    ASSERT_EQ(
        cloud_.put_rule(R"({"id":"cool","actions":[{"actionExecutor":"irIssueVii","entityId":")" +
                        id_ + R"(","executorProperty":{"201":)" + json_quoted(key) +
                        R"(},"extraProperty":{"gwId":")" + cloud_.device_id("panel") + "\"}}]}"),
        0);
    ASSERT_TRUE(eventually([&] {
        return panel_->does("scene run cool") &&
               panel_->machine.program.logged("lan scene id:cool");
    }));
    ASSERT_TRUE(panel_->hears("handle " + id_ + " switch=true"));
    ASSERT_TRUE(does("set", air, "temp_set 24"));
    EXPECT_TRUE(is_pressed(R"({"keys":"M0_T24_S0","type":0})"));
}

TEST_F(Infrared, EachPanelShowsWhatAnotherHasSetAtTheAirConditioner) {
    const std::string air = add_remote("air", library({"power_on", "M0_T20_S0", "M0_T24_S0"}));
    Machine* machine = home_.add_panel("kitchen");
    ASSERT_TRUE(machine);
    TestPanel kitchen(*machine);
    ASSERT_TRUE(kitchen.start() && home_.join(*machine));
    ASSERT_TRUE(machine->program.wait_log("dev_id:" + id_ + " get ir_code"));
    // What one tells before they have found each other is lost.
    ASSERT_TRUE(panel_->hears("lan device " + home_.device_id(*machine) + " online"));
    ASSERT_TRUE(kitchen.hears("lan device " + home_.device_id(panel_->machine) + " online"));
    TestPanel::ANSWER_S opened;
    ASSERT_TRUE(
        eventually([&] { return (opened = kitchen.ask("handle open " + id_)).status == 0; }));

    ASSERT_TRUE(does("set", air, "temp_set 24"));
    EXPECT_TRUE(kitchen.hears("handle " + id_ + " temp_set=24"));
    ASSERT_TRUE(eventually([&] {
        return kitchen.does("handle dps " + opened.text) &&
               kitchen.does("handle set " + opened.text + " temp_set 20");
    }));
    EXPECT_TRUE(is_pressed(R"({"keys":"M0_T20_S0","type":0})"));
    EXPECT_TRUE(panel_->hears("handle " + id_ + " temp_set=20"));
}

}  // namespace
