// A panel beside a gateway: its scenes, an alarm clock, and a picture for the cloud.
#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "tests/home/home_fixture.h"
#include "tests/home/test_panel.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr uint16_t ON_OFF = 0x0006;
constexpr char SYNCED[] = "end scene sync";

class PanelScenes : public HomeTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_BRIDGED) && start() && join());
        for (const char* line :
             {"pair light", "rule add blink then a001 1 true wait 20 a001 1 false"})
            ASSERT_EQ(type(line).status, 0) << line;
        Machine* machine = home_.add_panel();
        ASSERT_TRUE(machine);
        panel_.emplace(*machine);
    }

    Program& panel() { return panel_->machine.program; }
    bool start_panel(const std::vector<std::string>& options) {
        return panel_->start(options) && home_.join(panel_->machine) &&
               panel_->hears("cc_sync 2") && panel().wait_log(SYNCED);
    }
    bool lists(const std::string& text) {
        return eventually([&] { return panel_->ask("scene list").text == text; });
    }
    int count_logged(const std::string& text) {
        int times = 0;
        while (panel().logged(text, times + 1)) ++times;
        return times;
    }

    // Whether the light gets "on", and later "off". The command is given again and again, since
    // a loaded machine can cost a node its connection for a while.
    bool blinks_by(const std::string& command) {
        const auto gets = [&](uint8_t wanted) {
            while (const auto frame = radio_.wait_frame("a001", ON_OFF, 5000))
                if (frame->command() == wanted) return true;
            return false;
        };
        return eventually([&] {
            while (radio_.wait_frame("a001", ON_OFF, 0)) {
            }
            return panel_->does(command) && gets(1) && gets(0);
        });
    }

    std::optional<TestPanel> panel_;
};

TEST_F(PanelScenes, RunOverTheLanAndEndOnceWhateverHappens) {
    ASSERT_TRUE(start_panel({}));
    ASSERT_TRUE(lists("blink icon\n"));
    EXPECT_THAT(file_text(panel_->machine.path(panel_->ask("scene icon blink").text)),
                StartsWith("\x89PNG"));
    ASSERT_TRUE(panel_->hears("lan device " + cloud_.device_id("gw") + " online"));
    home_.cloud_off();
    ASSERT_TRUE(panel().wait_log("mqtt disconnect"));
    ASSERT_TRUE(blinks_by("scene run blink"));

    // The panel's own sends are counted: the LAN and the cloud may both deliver one.
    ASSERT_TRUE(home_.cloud_on());
    for (const char* line : {"pair light", "rule add night then a002 1 true wait 200 a002 1 false"})
        ASSERT_EQ(type(line).status, 0) << line;
    ASSERT_TRUE(lists("night icon\nblink icon\n"));
    const std::string sent = "get dev cid:" + cloud_.device_id("a002");
    const auto begins = [&](int run) {
        return eventually([&] {
            return panel_->does("scene run night") && panel().logged("lan scene id:night", run);
        });
    };
    const auto gets_on = [&] {  // a late copy of an earlier "off" may follow at once
        while (const auto frame = radio_.wait_frame("a002", ON_OFF, HOME_WAIT_MS))
            if (frame->command() == 1) return true;
        return false;
    };
    const auto is_off = [&] {
        return eventually([&] { return radio_.get("a002", {ON_OFF, 0x0000}) == RADIO_BYTES{0}; });
    };

    ASSERT_TRUE(begins(1) && gets_on());
    const int syncs = count_logged(SYNCED);
    ASSERT_EQ(cloud_.broker_restart(), 0);
    ASSERT_TRUE(panel().wait_log(SYNCED, syncs + 1));
    EXPECT_TRUE(panel().wait_log(sent, 2) && is_off());

    ASSERT_TRUE(begins(2) && gets_on());
    const int before_the_cut = count_logged(sent);
    ASSERT_TRUE(panel_->start());
    EXPECT_TRUE(panel().wait_log(sent) && is_off());
    ASSERT_TRUE(panel().wait_log("get key:night timer storage data"));
    EXPECT_EQ(before_the_cut + count_logged(sent), 4);

    ASSERT_TRUE(panel_->start());
    EXPECT_TRUE(
        panel().wait_log(R"(get key:night timer storage data: {"max_timer_num":5,"data":[]})"));
}

TEST_F(PanelScenes, OpenNoDoorHoursLate) {
    for (const char* line :
         {"pair lock", "rule add home then a001 1 true wait 60 a002 21 true a001 1 false"})
        ASSERT_EQ(type(line).status, 0) << line;
    ASSERT_TRUE(start_panel({}) && lists("home icon\nblink icon\n"));
    ASSERT_TRUE(panel_->hears("lan device " + cloud_.device_id("gw") + " online"));
    const auto has_light = [&](uint8_t on) {
        return eventually([&] { return radio_.get("a001", {ON_OFF, 0x0000}) == RADIO_BYTES{on}; });
    };
    ASSERT_TRUE(panel_->does("scene run home") && panel().logged("lan scene id:home"));
    ASSERT_TRUE(has_light(1));
    panel().kill();
    const int64_t begun_s = cloud_.now_s();
    ASSERT_TRUE(eventually([&] { return cloud_.now_s() > begun_s + 120; }));
    ASSERT_TRUE(panel_->start());
    EXPECT_TRUE(has_light(0));
    EXPECT_EQ(radio_.state("a002")->lock.openings, 0);
}

TEST_F(PanelScenes, RunByTheCloudAndByAButton) {
    ASSERT_EQ(cloud_.screen("homeswitch000001",
                            R"({"category":"cjkg","codes":{"1":"scene_1","2":"scene_2"}})"),
              0);
    ASSERT_EQ(type("pair switch").status, 0);
    ASSERT_TRUE(start_panel({"--no-lan"}));
    EXPECT_TRUE(blinks_by("scene run blink"));
    EXPECT_EQ(
        json_string(cloud_.wait_request("rori.device.screen.linkage.trigger").get(), "ruleId"),
        "blink");
    EXPECT_FALSE(panel().logged("lan scene id:"));

    const std::string press = "scene press " + cloud_.screen_id("a002") + " scene_2";
    EXPECT_FALSE(panel_->does(press));
    EXPECT_NE(type("button a001 1 blink").status, 0);
    ASSERT_EQ(type("button a002 2 blink").status, 0);
    EXPECT_TRUE(blinks_by(press));

    ASSERT_EQ(type("rule add dark then a001 1 false").status, 0);
    ASSERT_EQ(type("rule add auto when a002 1 == true then a001 1 false").status, 0);
    ASSERT_TRUE(panel_->does("scene hide blink"));
    EXPECT_TRUE(lists("dark icon\nblink hidden\n"));
    ASSERT_EQ(type("show blink").status + type("rule remove dark").status, 0);
    EXPECT_TRUE(lists("blink icon\n"));

    ASSERT_EQ(type("rule add dawn then a001 1 true").status, 0);
    ASSERT_TRUE(panel().start({program("fast_kembr")}) && panel().wait_log(SYNCED));
    EXPECT_TRUE(panel().wait_log("weather_sync rt :0, sync_time_left :1800000"));
    EXPECT_TRUE(eventually([&] {
        const std::string screen = type("panel lists").text;
        return screen.find("dawn") != screen.npos && screen.find("blink") != screen.npos;
    }));
}

TEST_F(PanelScenes, AClockRingsAndAPictureReachesTheStorage) {
    ASSERT_TRUE(start_panel({"--no-lan"}) && panel_->hears("clock 4"));
    char due[8];
    ASSERT_TRUE(eventually([&] {  // on a loaded machine its schedule can come too late
        const time_t minute = (cloud_.now_s() / 60 + 2) * 60;
        strftime(due, sizeof due, "%H:%M", localtime(&minute));
        return cloud_.clock(due) == 0 &&
               panel().wait_log(std::string("heard: clock 3 ") + due, 1, 10'000);
    }));
    EXPECT_TRUE(
        eventually([&] { return panel_->ask("clocks").text.find(due) == std::string::npos; }));

    EXPECT_EQ(panel_->ask("picture hello").text, "200 80\n403 0\n");
    const JSON_PTR report = cloud_.wait_report("panel", 185);
    std::vector<uint8_t> text;
    ASSERT_TRUE(cJSON_IsString(report.get()) && uni_base64_decode(report->valuestring, text) == 0);
    const JSON_PTR message = json_parse_whole(text_of(text));
    const auto entry =
        json_strings(cJSON_GetArrayItem(cJSON_GetObjectItem(message.get(), "files"), 0));
    ASSERT_EQ(entry.size(), 2u);
    const std::string object = cloud_.get_object(entry[0]);
    ASSERT_TRUE(object.size() == 80 && entry[1].size() == 16);
    std::vector<uint8_t> plain;
    aes128_cbc_decode(bytes_of(object).subspan(64), bytes_of(entry[1]).first<16>(),
                      bytes_of(object).subspan<4, 16>(), plain);
    EXPECT_EQ(text_of(plain), "hello" + std::string(11, 11));

    EXPECT_THAT(panel().log(), Not(HasSubstr("X-Amz")));
    EXPECT_FALSE(panel_->has_heard(std::string("clock 3 ") + due, 2));
}

}  // namespace
