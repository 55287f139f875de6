// The program `master` and the phones in its network.
#include <cstdlib>

#include "tests/home/home_fixture.h"
#include "tools/phone/stand_in_phone.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

class Lan : public HomeTest {
protected:
    bool connect(StandInPhone& phone) {
        // The key is read anew in each round, so one that the cloud gives out during the wait is
        // picked up.
        return eventually([&] { return phone.connect(GATEWAY_IP, cloud_.local_key()) == 0; });
    }

    // One phone sets the value; do both hear of it?
    bool switches(int value) {
        // Both phones connect afresh each time, because a restart of the program between two calls
        // has ended their connections.
        if (!connect(phone_) || !connect(other_)) return false;
        const auto hears = [&](StandInPhone& phone) {
            // cJSON_GetNumberValue gives NaN for null or for anything that is no number, and NaN
            // equals no value.
            return cJSON_GetNumberValue(phone.wait_report("", 2, HOME_WAIT_MS).get()) == value;
        };
        return phone_.set("", 2, std::to_string(value)).word == 0 && hears(phone_) && hears(other_);
    }

    bool cloud_has(int value) {
        // The space at the end keeps 7 from matching 70.
        const std::string line = "2 = " + std::to_string(value) + ' ';
        return eventually([&] { return cloud_.list().find(line) != std::string::npos; });
    }

    StandInPhone phone_{LAN_NAMESPACE};
    StandInPhone other_{LAN_NAMESPACE};
};

TEST_F(Lan, APhoneBindsTheGatewayAndSwitchesItWithoutTheCloud) {
    ASSERT_TRUE(open() && home_.configure(R"({"log_level":5})") && start());
    const JSON_PTR found = phone_.find(GATEWAY_UUID, HOME_WAIT_MS);
    ASSERT_EQ(json_string(found.get(), "ip"), GATEWAY_IP);
    EXPECT_EQ(json_number(found.get(), "active", -1), 0);
    EXPECT_EQ(json_number(found.get(), "clientLink"), 32);

    // Before the binding there is no local key, so the phone proves itself with the gateway's uuid
    // and its own key.
    ASSERT_TRUE(eventually(
        [&] { return phone_.connect_unbound(GATEWAY_IP, GATEWAY_UUID, GATEWAY_AUTH_KEY) == 0; }));
    const std::string token = cloud_.token();
    ASSERT_EQ(phone_.bind(token).word, 0);
    // The gateway ends this connection after the binding and sets up its server a second time. The
    // search below must wait for that, and it then goes by the device id instead of the uuid.
    EXPECT_TRUE(phone_.wait_closed(HOME_WAIT_MS));
    ASSERT_TRUE(cloud_.wait_session("gw", HOME_WAIT_MS));
    ASSERT_TRUE(gateway_.wait_log("Setup TCP Server", 2));
    EXPECT_TRUE(phone_.find(cloud_.device_id(), HOME_WAIT_MS));
    EXPECT_TRUE(switches(5));
    EXPECT_TRUE(cloud_has(5));

    // The cloud stays away during the power cut too, so the gateway has to take the phones' key
    // from its own storage. The 7 set meanwhile must reach the cloud once it is back.
    home_.cloud_off();
    EXPECT_TRUE(switches(6));
    ASSERT_TRUE(home_.power_cut());
    EXPECT_TRUE(switches(7));
    ASSERT_TRUE(home_.cloud_on());
    EXPECT_TRUE(cloud_has(7));

    EXPECT_THAT(gateway_.log(), HasSubstr("use local_key"));
    EXPECT_THAT(gateway_.log(), Not(HasSubstr(cloud_.local_key())));
    // Eight characters from the middle are enough to find a token that was logged only in part.
    EXPECT_THAT(gateway_.log(), Not(HasSubstr(token.substr(2, 8))));
}

TEST_F(Lan, AGatewayWaitsForItsCableAndFollowsIt) {
    ASSERT_TRUE(open());
    // Down before the start, so that the program never sees a link at first; the log line about
    // the state 0 shows that it has looked before the check for the configuration.
    ASSERT_EQ(std::system("ip link set eth0 down"), 0);
    ASSERT_TRUE(start() && gateway_.wait_log("wired netstat changed to:0  <<--"));
    EXPECT_FALSE(gateway_.logged("start config"));

    ASSERT_EQ(std::system("ip link set eth0 up"), 0);
    ASSERT_TRUE(cloud_.wait_request("rori.device.qrcode.info.get", HOME_WAIT_MS));
    ASSERT_TRUE(join() && gateway_.wait_log("wired netstat changed to:2  <<--"));

    ASSERT_EQ(std::system("ip link set eth0 down"), 0);
    // The 2 asks for the second such line, as the first is already in the log from the start.
    // Waiting here before the cable returns makes sure the program noticed the loss.
    ASSERT_TRUE(gateway_.wait_log("wired netstat changed to:0  <<--", 2));
    ASSERT_EQ(std::system("ip link set eth0 up"), 0);
    ASSERT_TRUE(gateway_.wait_log("wired netstat changed to:2  <<--", 2));
    EXPECT_TRUE(obeys(8));
    EXPECT_TRUE(switches(9));
}

TEST_F(Lan, ThePhoneIsAtThePromptAndAProgram) {
    ASSERT_TRUE(open() && start() && join() && gateway_.wait_log("lan recv devos run evt"));
    EXPECT_THAT(type("phone find").text, HasSubstr("found    gw at 10.0.0.2 {"));
    EXPECT_THAT(type("phone set gw 1 true").text,
                ContainsRegex("command  gw 1 = true\n.*report   gw 1 = true\n"));
    // The value 1 takes true or false, so `on` is a mistake in the line itself.
    EXPECT_EQ(type("phone set gw 1 on").status, COMMAND_MISTAKE);
    EXPECT_THAT(type(R"(phone send 64 {"reqType":"x"})").text, HasSubstr("lan pro not register"));
    EXPECT_EQ(type("phone listen 1").status, 0);

    ASSERT_EQ(type("cloud off").status, 0);
    EXPECT_EQ(type("phone set gw 2 7").status, 0);
    Program phone("phone");
    // A process of its own has to enter the network of the phones by nsenter; it learns of the
    // home from CLOUD_DIR.
    ASSERT_TRUE(phone.start({"nsenter", std::string("--net=") + LAN_NAMESPACE, RORI_PHONE, "--dir",
                             CLOUD_DIR, "get", "gw"}));
    EXPECT_EQ(phone.wait_end(), 0);
    // The 7 was set while the cloud was off, so it can have come only from the gateway.
    EXPECT_THAT(phone.log(), HasSubstr("values   gw 1 = true, 2 = 7\n"));
    ASSERT_EQ(type("cloud on").status, 0);
    EXPECT_TRUE(cloud_has(7));
}

}  // namespace
