// What the gateway lets in from the broker. The test is the MQTT client.
#include <gtest/gtest.h>

#include "gw_cntl/gw_cntl.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

MQTT_LOGIN_CB ask_login;
MQTT_MESSAGE_CB deliver;

}  // namespace

// Defined here in place of the real client, so nothing is connected. The callbacks that the
// service hands over are kept, and the test calls them as the broker's side would.
MqttClient::MqttClient(std::string, MQTT_LOGIN_CB login, MQTT_STATE_CB) {
    ask_login = std::move(login);
}

void MqttClient::subscribe(std::string_view, int, MQTT_MESSAGE_CB receiver) {
    deliver = std::move(receiver);
}

namespace {

class MqcReceive : public testing::Test {
protected:
    void SetUp() override {
        gw_cntl_update([](GW_CNTL_S& gw) {
            gw.gw_if.id = "gw1";
            gw.gw_if.pv = "2.3";
            gw.gw_ai.key = gw.gw_ai.lckey = "0123456789abcdef";
            gw.gw_ai.mqs_url = "localhost:1";
            return 0;
        });
        ASSERT_EQ(mqc_app_init(), 0);
    }

    MQTT_LOGIN_S who_;
};

TEST_F(MqcReceive, LogsInOnlyWhenPermitted) {
    for (const int permit : {0, 1}) {
        // Without the permission the login callback returns false, and a client would not go on to
        // connect.
        mqc_app_reg_permit_conn_cb([=] { return permit; });
        EXPECT_EQ(ask_login(who_), permit == 1);
    }
}

TEST_F(MqcReceive, ObeysNoCommandOfLongAgo) {
    constexpr TIME_S SENT = 1'800'000'000;
    // Age counts only when the clock is set: 3600 s pass without one, while with one 200 s pass
    // and 400 s do not. A retained message is refused even when it is fresh.
    const struct {
        const char* what;
        bool retained;
        bool clock_is_set;
        int age_s;
        bool obeyed;
    } cases[] = {
        {"no clock to tell by", false, false, 3600, true},
        {"fresh", false, true, 0, true},
        {"retained", true, true, 0, false},
        {"late", false, true, 200, true},
        {"recorded", false, true, 400, false},
    };
    ASSERT_TRUE(ask_login(who_));
    bool obeyed = false;
    iot_mqc_app_register_cb(5, [&](cJSON*) {
        obeyed = true;
        return 0;
    });
    uint32_t serial = 0;
    for (const auto& c : cases) {
        std::string sealed;
        // The message is sealed at SENT, and the clock is then moved on before delivery.
        // "recorded" is sealed at 1800000000 and arrives at 1800000400.
        uni_time_set(SENT, c.clock_is_set);
        // Each message has a new serial, or it would be refused as a repetition and not for its
        // age.
        ASSERT_EQ(pack_data_with_cmd(PROTOCOL_CMD_CLOUD, "{}", 5, ++serial, sealed), 0);
        uni_time_set(SENT + c.age_s, c.clock_is_set);
        obeyed = false;
        deliver({"smart/device/in/gw1", sealed, c.retained});
        EXPECT_EQ(obeyed, c.obeyed) << c.what;
    }
}

}  // namespace
