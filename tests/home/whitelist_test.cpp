// The cloud's list of devices that may join, through the real gateway and its host.
#include "runtime/uni_codec.h"
#include "tests/home/home_fixture.h"

using JoinWhitelist = HomeTest;

TEST_F(JoinWhitelist, IsAnsweredWithTheNetworkOrAnErrorCode) {
    ASSERT_TRUE(open() && start() && join());
    ASSERT_TRUE(eventually([&] { return radio_.state().up; }));

    // Until Zigbee has started nobody takes the request.
    const auto answered = [&](const std::string& arguments, const std::string& part) {
        return eventually([&] {
            cloud_.send("gw", 64, R"({"reqType":"zigbee_join_whitelist",)" + arguments + '}');
            while (const JSON_PTR answer = cloud_.wait_message("gw", 65, 500))
                if (strcasestr(json_text(answer).c_str(), part.c_str())) return true;
            return false;
        });
    };
    EXPECT_TRUE(answered(R"("timeout":60,"cids":["a001000000000001"])",
                         R"("nwkkey":")" + uni_hex_to_ascs(radio_.state().network.key)));
    EXPECT_TRUE(answered(R"("timeout":60,"cids":[1])", R"("errCode":2)"));
}
