// Two panels, a gateway and Wi-Fi lamps: `kembr` holds the connections, and the test's
// panel works through it.
#include "lan/lan_frame_types.h"
#include "tests/home/home_fixture.h"
#include "tests/home/test_panel.h"

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr char ON[] = R"({"dps":{"1":true}})";

// type() speaks to the home's prompt, while the helpers here send their commands through `panel_`
// and repeat them until the effect shows.
class LanDevices : public HomeTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_BRIDGED) && start() && join());
        for (const char* version : {"3.3", "3.4", "3.5"})
            ASSERT_TRUE(lamps_.emplace_back(home_.add_lamp(version)));
        // Belongs to another home in the same network; the test checks that it is neither listed
        // nor connected to.
        ASSERT_TRUE(foreign_ = home_.add_lamp("3.5", "neighbour"));
        ASSERT_TRUE(kembr_ = home_.add_panel());
        // Runs and has joined before the second panel starts, so that the second finds a panel
        // that already holds the connections.
        ASSERT_TRUE(kembr_->program.start({program("fast_kembr")}) && home_.join(*kembr_));
        ASSERT_EQ(type("pair light").status, 0);
        gw_ = cloud_.device_id("gw");
        light_ = radio_.state("a001")->id;

        Machine* second = home_.add_panel("second");
        ASSERT_TRUE(second);
        panel_.emplace(*second);
        ASSERT_TRUE(panel_->start({"--cap", "6000"}) && home_.join(*second) && panel_->runs());
    }

    static std::string id_of(const StandInWifiDevice* lamp) { return lamp->device().id; }

    // Asks for a fresh list each round; with `is_there` false it waits for the id to vanish.
    bool lists(const std::string& id, bool is_there = true) {
        return eventually([&] {
            return (panel_->ask("lan list").text.find(id) != std::string::npos) == is_there;
        });
    }

    bool lists_all() {
        return lists(gw_) && std::ranges::all_of(lamps_, [&](auto* l) { return lists(id_of(l)); });
    }

    // Again and again, since a loaded machine can cost a node its connection for a while.
    bool leads_to(const std::string& command, const std::function<bool()>& done) {
        // Looks before it sends, so a goal that is already met sends nothing. Callers therefore
        // need a goal that is not yet true, such as a new level, if the command itself is to be
        // tested.
        return eventually([&] {
            if (done()) return true;
            if (!panel_->does(command)) return false;
            // Up to 100 looks with 10 ms between them give the command about a second before the
            // next round sends it again.
            for (int i = 0; i < 100 && !done(); i++)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            return done();
        });
    }
    bool is_answered(const std::string& command, const std::string& heard) {
        return leads_to(command, [&] { return panel_->has_heard(heard); });
    }

    bool dims(const StandInWifiDevice* lamp, int level) {
        // The first brace closes `dps` and the one added below closes the object: level 30 gives
        // {"dps":{"2":30}}. The result is read at the lamp itself, not from a report.
        const std::string dps = R"({"dps":{"2":)" + std::to_string(level) + '}';
        return leads_to("lan send " + id_of(lamp) + ' ' + dps + '}',
                        [&] { return lamp->value(2) == std::to_string(level); });
    }
    bool dims_all(int level) {
        return std::ranges::all_of(lamps_, [&](auto* lamp) { return dims(lamp, level); });
    }

    bool is_lit() { return radio_.get("a001", {0x0006, 0x0000}) == RADIO_BYTES{1}; }
    // The light has no connection of its own in the network, so the command goes to the gateway
    // and names the light as `cid`.
    bool switches_light(bool on) {
        return leads_to("lan send " + gw_ + R"( {"cid":")" + light_ + R"(","dps":{"1":)" +
                            (on ? "true}}" : "false}}"),
                        [&] { return is_lit() == on; });
    }

    std::vector<StandInWifiDevice*> lamps_;
    StandInWifiDevice* foreign_ = nullptr;
    Machine* kembr_ = nullptr;
    // Optional because its machine exists only once SetUp has added it. As a member of the derived
    // class it is destroyed before `home_`.
    std::optional<TestPanel> panel_;
    std::string gw_, light_;
};

TEST_F(LanDevices, ASecondPanelWorksThroughTheFirstAndTakesOver) {
    ASSERT_EQ(type("rule add on then a001 1 true").text, "200\n");
    ASSERT_EQ(type("scene save 7 1 a001 1 false").status, 0);
    ASSERT_TRUE(lists_all());
    for (StandInWifiDevice* lamp : lamps_) {
        EXPECT_TRUE(lamp->wait_frame(LAN_TYPE_HEARTBEAT));
        // Just one connection for two panels: the second has to work through the first.
        EXPECT_TRUE(eventually([&] { return lamp->connections() == 1; }));
    }
    EXPECT_THAT(type("lamps").text, testing::ContainsRegex("lamp2  3.4 [^\n]* connected"));
    EXPECT_THAT(panel_->ask("lan list").text, Not(HasSubstr(id_of(foreign_))));

    std::string watch = "lan watch " + gw_;
    for (const auto* lamp : lamps_) watch += ' ' + id_of(lamp);
    // The watch comes before the commands, as the reports on these devices are expected below.
    ASSERT_TRUE(panel_->does(watch));
    for (const auto* lamp : lamps_) {
        const std::string id = id_of(lamp);
        // The query comes before the first switching, so the lamp must still answer false; after
        // the sending, value 1 is read at the lamp.
        EXPECT_TRUE(is_answered("lan query " + id, "lan answer " + id + R"( {"dps":{"1":false)"));
        EXPECT_TRUE(is_answered("lan send " + id + ' ' + ON, "lan report " + id));
        EXPECT_EQ(lamp->value(1), "true");
    }
    ASSERT_TRUE(switches_light(true));
    EXPECT_TRUE(panel_->hears("lan report " + gw_));
    EXPECT_TRUE(is_answered("lan query " + gw_ + ' ' + light_, "lan answer " + gw_));

    // From here until the cloud is back, commands can take effect only over the local network.
    ASSERT_EQ(type("cloud off").status, 0);
    EXPECT_TRUE(dims_all(30) && switches_light(false));
    // `lamp3` at the prompt counts from one and is lamps_[2]. The press is repeated too, in case
    // its report is lost.
    EXPECT_TRUE(eventually([&] {
        return type("lamp press lamp3 2 77").status == 0 &&
               panel_->has_heard("lan report " + id_of(lamps_[2]) + R"( {"dps":{"2":77})");
    }));
    // The light was left dark above, so the rule has something to change; the scene then needs the
    // lit state that the rule leaves.
    EXPECT_TRUE(leads_to("lan rule " + gw_ + " on", [&] { return is_lit(); }));
    EXPECT_TRUE(leads_to("lan scene " + gw_ + " 7 1", [&] { return !is_lit(); }));
    ASSERT_EQ(lamps_[1]->power(false), 0);
    EXPECT_TRUE(panel_->hears("lan device " + id_of(lamps_[1]) + " offline"));
    ASSERT_EQ(lamps_[1]->power(true), 0);
    // 31 and not 30 again, since a lamp that kept its level would meet the goal without a command.
    EXPECT_TRUE(lists(id_of(lamps_[1])) && dims(lamps_[1], 31));

    ASSERT_EQ(radio_.power("a001", false), 0);
    EXPECT_TRUE(panel_->hears("lan device " + gw_ + '/' + light_ + " offline"));
    EXPECT_EQ(panel_->ask("lan online " + gw_ + ' ' + light_).text, "offline");
    ASSERT_EQ(radio_.power("a001", true), 0);

    // Restarted while the cloud is still off, so the lamps it adds have to come from what it
    // stored.
    kembr_->program.kill();
    ASSERT_TRUE(home_.power_on(*kembr_));
    for (const auto* lamp : lamps_)
        EXPECT_TRUE(kembr_->program.wait_log("add cache node " + id_of(lamp)));

    ASSERT_TRUE(home_.cloud_on());
    // This time it stays dead, and the second panel must reach everything itself. Switching the
    // light on and then off needs at least one command that arrives, whatever state it was in.
    kembr_->program.kill();
    EXPECT_TRUE(dims_all(40) && switches_light(true) && switches_light(false));
    // Checked last so that it covers the takeover as well.
    EXPECT_EQ(foreign_->accepted(), 0);
}

}  // namespace
