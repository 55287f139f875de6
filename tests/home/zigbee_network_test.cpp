// From the radio to the cloud: `master` forms its Zigbee network, and devices join the home.
#include <algorithm>

#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "tests/home/home_fixture.h"

namespace {

using testing::HasSubstr;

constexpr char LAYER_IS_UP[] = "rori_zigbee_init_commplete_process finish";
constexpr int WINDOW_S = 254;  // seconds pass quickly here, and the machine may be busy
constexpr char INSTALL_CODE[] = "000102030405060708090a0b0c0d0e0fe913";

// The parameter is "thread_mode".
class ZigbeeNetwork : public HomeTest, public testing::WithParamInterface<int> {
protected:
    void SetUp() override {
        ASSERT_TRUE(open());
        ASSERT_TRUE(home_.configure(R"({"log_level":4,"rori":{"zigbee":{"thread_mode":)" +
                                    std::to_string(GetParam()) + "}}}"));
    }

    bool is_in_home(const std::string& id, const std::string& pid) {
        return eventually([&] {
            const auto devices = cloud_.home().devices;
            const auto found = devices.find(id);
            return found != devices.end() && found->second.pid == pid && found->second.online;
        });
    }

    std::string pairs(const std::string& kind, const std::string& pid) {
        EXPECT_EQ(cloud_.permit(WINDOW_S), 0);
        const std::string id = radio_.pair(kind);
        EXPECT_TRUE(is_in_home(id, pid)) << kind;
        return id;
    }

    bool radio_is(bool open) {
        return eventually([&] { return radio_.state().open == open; });
    }

    // Whatever case and blanks it would be written with.
    bool has_logged(std::string secret) {
        std::string log = gateway_.log();
        std::erase(log, ' ');
        for (std::string* text : {&log, &secret})
            std::ranges::transform(*text, text->begin(), uni_tolower);
        return log.find(secret) != std::string::npos;
    }

    void works_until_the_radio_comes(const std::function<bool()>& bring_radio) {
        ASSERT_TRUE(start() && join() && obeys(1));
        const pid_t pid = gateway_.pid();
        const int64_t begun_ms = plat_now_ms();
        ASSERT_TRUE(gateway_.wait_log("publish zg_errno_host_connect_fail"));
        ASSERT_EQ(cloud_.permit(WINDOW_S), 0);
        EXPECT_EQ(type("set gw 1 true").status, 0);
        ASSERT_TRUE(eventually([&] { return plat_now_ms() > begun_ms + 120'000; }));

        ASSERT_TRUE(bring_radio() && gateway_.wait_log(LAYER_IS_UP));
        EXPECT_FALSE(radio_.state().open) << "by the request of long ago";
        pairs("light", "homelight0000001");
        EXPECT_EQ(gateway_.pid(), pid);
    }
};
INSTANTIATE_TEST_SUITE_P(Modes, ZigbeeNetwork, testing::Values(1, 0));

TEST_P(ZigbeeNetwork, DevicesJoinWhileItIsOpenAndStayThroughAPowerCut) {
    ASSERT_TRUE(start() && join() && gateway_.wait_log(LAYER_IS_UP));
    const std::string log = gateway_.log();
    const size_t line = log.rfind('\n', log.find(LAYER_IS_UP)) + 1;
    EXPECT_THAT(log.substr(line, 30), testing::MatchesRegex("\\[..-.. ..:..:..:[0-9]+ RORI .*"));
    const RADIO_NETWORK_S network = radio_.state().network;
    ASSERT_TRUE(network.formed);
    EXPECT_TRUE(eventually(
        [&] { return cloud_.home().metas["zigChannel"] == std::to_string(network.channel); }));

    const std::string light = pairs("light", "homelight0000001");
    const std::string colour = pairs("colour", "oe0cpnjg");
    const std::string door = pairs("door", "homedoor00000001");

    ASSERT_EQ(cloud_.permit(10), 0);
    ASSERT_TRUE(gateway_.wait_log("permit network stop") && radio_is(false));
    const std::string late = radio_.pair("plug");
    ASSERT_TRUE(home_.power_cut() && gateway_.wait_log(LAYER_IS_UP));
    EXPECT_FALSE(radio_.state(late)->joined);
    EXPECT_EQ(radio_.state().network.pan_id, network.pan_id);
    EXPECT_EQ(radio_.state().network.key, network.key);
    for (const std::string& id : {light, colour, door}) {
        EXPECT_TRUE(gateway_.logged("hb_set " + id));
        // Pressed again, since a frame may meet a radio that is being reset.
        EXPECT_TRUE(eventually([&] {
            return radio_.press(id) == 0 && gateway_.wait_log("ERR:0 |[ devId:" + id, 1, 500);
        }));
        EXPECT_TRUE(radio_.state(id)->joined);
    }

    // It has kept looking.
    ASSERT_EQ(cloud_.permit(WINDOW_S), 0);
    EXPECT_TRUE(is_in_home(late, "homeplug00000001"));
    EXPECT_FALSE(has_logged(uni_hex_to_ascs(network.key)));
}

TEST_P(ZigbeeNetwork, ADeviceJoinsByItsInstallCodeAndNoSecretIsLogged) {
    ASSERT_TRUE(start() && join() && gateway_.wait_log(LAYER_IS_UP) && obeys(1));
    RADIO_DEVICE_S row = *radio_kind("light");
    row.install_code = uni_ascs_to_hex(INSTALL_CODE);
    const std::string light = radio_.pair(row);
    ASSERT_EQ(cloud_.send("gw", 64,
                          R"({"reqType":"snd_install_code","mac":")" + light +
                              R"(","installCode":")" + INSTALL_CODE + R"(","time":254})"),
              0);
    EXPECT_TRUE(is_in_home(light, "homelight0000001"));

    ASSERT_EQ(cloud_.send("gw", 55, R"({"reqType":"gwDebugLog","data":{"logType":"z3NetInfo"}})"),
              0);
    const std::string key = uni_hex_to_ascs(radio_.state().network.key);
    EXPECT_THAT(json_text(cloud_.wait_request("rori.device.debug.log.v2", HOME_WAIT_MS)),
                HasSubstr("nwkkey:"));
    EXPECT_FALSE(has_logged(key));
    EXPECT_FALSE(has_logged(INSTALL_CODE));
}

TEST_P(ZigbeeNetwork, AFrozenRadioStopsNothingElse) {
    ASSERT_EQ(radio_.fault(R"({"freeze":true})"), 0);
    works_until_the_radio_comes([&] { return radio_.fault(R"({"freeze":false})") == 0; });
}

TEST_P(ZigbeeNetwork, NorDoesAMissingOne) {
    radio_.stop();
    works_until_the_radio_comes([&] { return home_.radio_on(); });
}

}  // namespace
