/*
 * Tests the gateway's MQTT service against a test cloud with a real broker: joining, reconnecting,
 * handing messages to their handlers, commands between gateways and leaving a home. Most of it is
 * seen through counters of the fixture, such as connects_ and commands_, which go on counting for
 * a whole test, so wait(2) means the second connection since its start. The file also brings its
 * own gw_unactive(), time() and clock_settime(), which are linked in place of the real ones, so
 * that a test neither resets a gateway nor touches the machine's clock.
 */
#include "svc_rori_cloud/mqc_app.h"

#include <gtest/gtest.h>

#include <ctime>

#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/needs.h"
#include "test_gateway.h"

Counter resets;
// Called when the cloud has removed the gateway. It counts the call in place of a reset and checks
// that the request is marked as coming from afar.
int gw_unactive(const GW_RESET_REQ_S& request) {
    EXPECT_EQ(request.remote, 1);
    EXPECT_EQ(request.lazy, 0);
    resets.add();
    return 0;
}

// The system's clock, by which the TLS libraries check certificates.
std::atomic<time_t> clock_behind_s = 0;
// Must not call time(), which is replaced below and calls this function.
static time_t real_time() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return now.tv_sec;
}
extern "C" time_t time(time_t* out) noexcept {
    const time_t now = real_time() - clock_behind_s;
    if (out) *out = now;
    return now;
}
// Keeps the difference instead of setting the clock. If it is 1000 and is to be 990,
// clock_behind_s becomes 10 and time() gives 990 from then on.
extern "C" int clock_settime(clockid_t, const timespec* to) noexcept {
    clock_behind_s = real_time() - to->tv_sec;
    return 0;
}

namespace {

using MqcApp = TestGateway;

TEST(MqttDirect, HasThreePlacesForListeners) {
    const MQTT_DIRECT_CB listeners[] = {[](std::string_view) {}, [](std::string_view) {},
                                        [](std::string_view) {}, [](std::string_view) {}};
    EXPECT_EQ(rori_svc_mqtt_direct_reg_cb({}), -2);
    for (int i = 0; i < 3; i++) EXPECT_EQ(rori_svc_mqtt_direct_reg_cb(listeners[i]), 0);
    // The three places are taken, so a fourth listener is refused. One that is known already still
    // gets 0, as it needs no new place.
    EXPECT_EQ(rori_svc_mqtt_direct_reg_cb(listeners[3]), -24);
    EXPECT_EQ(rori_svc_mqtt_direct_reg_cb(listeners[0]), 0) << "known";
    EXPECT_EQ(rori_svc_mqtt_direct_is_connected(), 0);
}

TEST_F(MqcApp, JoinsAHomeAndDoesWhatItIsTold) {
    EXPECT_EQ(mqc_prot_data_rept(4, "{}", 1, 5), OPRT_MQTT_OFFLINE);
    EXPECT_EQ(gw_mq_ctrl_send("other", "{}"), OPRT_MQ_CTRL_OFFLINE);
    serve_commands();
    join();
    EXPECT_EQ(get_gw_dev_id(), cloud_.device_id());

    ASSERT_EQ(cloud_.set("gw", 1, "true"), 0);
    EXPECT_TRUE(cJSON_IsTrue(cloud_.wait_report("gw", 1).get()));

    // Back by itself after a restart of the broker, and without old commands.
    EXPECT_EQ(cloud_.broker_restart(), 0);
    ASSERT_TRUE(connects_.wait(2));
    EXPECT_EQ(disconnects_.count(), 1);
    // Still one: the command from before the restart is not carried out a second time.
    EXPECT_EQ(commands_.count(), 1);
    ASSERT_EQ(cloud_.set("gw", 1, "false"), 0);
    EXPECT_TRUE(cJSON_IsFalse(cloud_.wait_report("gw", 1).get()));

    mqc_app_quit();
    ASSERT_TRUE(disconnects_.wait(2));
    EXPECT_EQ(mqc_app_start(), 0);
    ASSERT_TRUE(connects_.wait(3));
}

// A session over the link before would be noticed to be dead after a minute.
TEST_F(MqcApp, ConnectsAnewOverAnotherLink) {
    Counter direct;
    ty_subscribe_event("mqtt.dir.con", "test", [&](void*) {
        direct.add();
        return 0;
    });
    ASSERT_EQ(rori_svc_mqtt_direct_start(), 0);
    ASSERT_TRUE(direct.wait(1));
    // The direct connection has to come back without a loss being noticed first. The event alone
    // makes it connect again.
    ty_publish_event("link.switch");
    EXPECT_TRUE(direct.wait(2));
    // The listener refers to `direct`, so it is removed before that counter ends.
    ty_unsubscribe_event("mqtt.dir.con", "test");

    join();
    ty_publish_event("link.switch");
    EXPECT_TRUE(connects_.wait(2));
}

// A power cut has set back the clock of a board without a battery, to before the
// cloud's certificate began.
TEST_F(MqcApp, ConnectsWithAClockThatWasLost) {
    // Two years back. Checked by this clock, the certificate would not be valid yet, and no TLS
    // connection could begin.
    clock_behind_s = 2 * 365 * 86400;
    join();
    // On its way to the connection the gateway has set the clock through clock_settime() above,
    // which leaves it at most about 5 s off.
    EXPECT_NEAR(clock_behind_s, 0, 5);
}

TEST_F(MqcApp, HandsRequestsToTheirHandlers) {
    Counter asked;
    const auto handler = [&](cJSON* request) {
        EXPECT_STREQ(cJSON_GetStringValue(cJSON_GetObjectItem(request, "reqType")), "q");
        EXPECT_TRUE(cJSON_IsObject(cJSON_GetObjectItem(request, "data")));
        // Registering again inside a handler must not hang.
        EXPECT_EQ(mqc_app_reg_ext_proto("q", [](cJSON*) { return 0; }), -4);
        asked.add();
        return mqc_app_ext_proto_report(R"({"reqType":"q","answer":7})");
    };
    // Three separate registries, so the same name is free in each of them. The -4 inside the
    // handler is for a name that is taken in its own registry.
    EXPECT_EQ(mqc_app_reg_cmd_proto("q", handler), 0);
    EXPECT_EQ(mqc_ng_reg_ext_proto("q", handler), 0);
    EXPECT_EQ(mqc_app_reg_ext_proto("q", handler), 0);
    EXPECT_EQ(mqc_app_reg_ext_proto("", handler), -2);
    EXPECT_EQ(mqc_app_reg_ext_proto("p", {}), -2);
    join();
    for (const int protocol : {22, 55, 64}) {
        SCOPED_TRACE(protocol);
        ASSERT_EQ(cloud_.send("gw", protocol, R"({"reqType":"q","data":{}})"), 0);
        // The handler's report goes out as protocol 65, whichever of the three protocols brought
        // the request.
        const JSON_PTR answer = cloud_.wait_message("gw", 65);
        const cJSON* data = cJSON_GetObjectItem(answer.get(), "data");
        EXPECT_EQ(cJSON_GetNumberValue(cJSON_GetObjectItem(data, "answer")), 7);
    }
    EXPECT_EQ(asked.count(), 3);

    // One protocol takes 40 callbacks; the next one is refused.
    for (int i = 0; i < 40; i++)
        EXPECT_EQ(iot_mqc_app_register_cb(900, [](cJSON*) { return 0; }), 0);
    EXPECT_EQ(iot_mqc_app_register_cb(900, [](cJSON*) { return 0; }), -2);
}

// The gateway is its own neighbour here: it commands itself as another gateway
// would, and listens to its reports like one.
TEST_F(MqcApp, CommandsOtherGatewaysAndHearsThem) {
    serve_commands();
    join();
    const std::string id = get_gw_dev_id();
    const std::string topics[] = {"smart/mb/in/" + id};
    Counter heard;
    const auto hear = [&](std::string_view topic, std::string_view payload) {
        EXPECT_EQ(topic, topics[0]);
        EXPECT_TRUE(payload.starts_with("2.3"));
        heard.add();
    };
    ASSERT_EQ(mqc_subscribe_multi_topics_ext(topics, hear, false), 0);
    const auto other = [](std::string_view, std::string_view) { ADD_FAILURE(); };
    // With true as the last argument a topic that has a receiver keeps it. `other` reports a
    // failure if it is ever called.
    ASSERT_EQ(mqc_subscribe_multi_topics_ext(topics, other, true), 0);  // keeps the first

    const char* command = R"({"dps":{"1":true}})";
    EXPECT_NE(gw_mq_ctrl_send(id, command), 0) << "nobody knows its key";
    // Sending to another gateway needs that gateway's local key and version, for which this
    // callback is asked. Its -1 for an unknown id comes back from gw_mq_ctrl_send().
    gw_mq_ctrl_reg_key_cb([&](std::string_view gw_id, std::string& key, std::string& version) {
        key = get_gw_cntl()->gw_ai.lckey;
        version = "2.3";
        return gw_id == id ? 0 : -1;
    });
    EXPECT_EQ(gw_mq_ctrl_send("nobody", command), -1);
    ASSERT_EQ(gw_mq_ctrl_send(id, command), 0);
    EXPECT_TRUE(commands_.wait(1));
    EXPECT_TRUE(heard.wait(1));

    ASSERT_EQ(cloud_.broker_restart(), 0);
    ASSERT_TRUE(connects_.wait(2));
    ASSERT_EQ(cloud_.set("gw", 1, "false"), 0);
    EXPECT_TRUE(heard.wait(2)) << "the subscription is renewed";

    ASSERT_EQ(mqc_unsubscribe_multi_topics_ext(topics), 0);
    ASSERT_EQ(cloud_.set("gw", 1, "true"), 0);
    // The report has left the gateway by now, so the short wait below is enough to show that the
    // third one is no longer heard.
    EXPECT_TRUE(cloud_.wait_report("gw", 1));
    EXPECT_FALSE(heard.wait(3, 100));
}

TEST_F(MqcApp, RefusesWhatIsNotMeantForItNow) {
    serve_commands();
    join();
    set_gw_ext_stat(GW_EXT_UPGRADE);
    ASSERT_EQ(cloud_.set("gw", 1, "true"), 0);
    EXPECT_FALSE(commands_.wait(1, 300)) << "during an upgrade";
    set_gw_ext_stat(GW_EXT_NORMAL);

    std::string wire;
    std::string text;
    ASSERT_EQ(pack_data_with_cmd(PROTOCOL_CMD_CLOUD, "{}", 5, 77, wire), 0);
    EXPECT_EQ(parse_data_with_cmd(PROTOCOL_CMD_CLOUD, wire, text), 0);
    // The same bytes again: the serial 77 has been used, and the repetition has an error code of
    // its own.
    EXPECT_EQ(parse_data_with_cmd(PROTOCOL_CMD_CLOUD, wire, text), -5888);
    EXPECT_EQ(parse_data_with_cmd(PROTOCOL_CMD_LAN, wire, text), -1);
    ASSERT_EQ(pack_data_with_cmd(PROTOCOL_CMD_LAN, "{}", 5, 77, wire), 0);
    // The serial 77 is taken here although the cloud's road has already had it, so the two do not
    // share their marks.
    EXPECT_EQ(parse_data_with_cmd(PROTOCOL_CMD_LAN, wire, text), 0);
    EXPECT_EQ(parse_data_with_cmd(PROTOCOL_CMD_CLOUD, wire, text), -1);
}

TEST_F(MqcApp, LeavesTheHomeThatRemovedItMeanwhile) {
    join();
    mqc_app_quit();
    ASSERT_TRUE(disconnects_.wait(1));
    // Removed while the gateway is offline, so no message can tell it. It has to find out when it
    // starts again.
    ASSERT_EQ(cloud_.remove(), 0);
    EXPECT_EQ(mqc_app_start(), 0);
    ASSERT_TRUE(resets.wait(1));
    EXPECT_EQ(http_gw_dm_wifi_enable(), OPRT_API_FAILED);
    // The request that failed just now must not cause a second reset. `resets` is global, so this
    // count also relies on no other test of the program causing one.
    EXPECT_EQ(resets.count(), 1);
}

TEST_F(MqcApp, LearnsANewCertificate) {
    join();
    ASSERT_EQ(cloud_.broker_certificate(), 0);
    ASSERT_TRUE(connects_.wait(2));
    // A restart begins with what is stored.
    std::filesystem::remove(rori_tls_ca_file());
    ASSERT_EQ(rori_tls_load_ca_from_db(), 0);
    // Ends the session, and the gateway comes back without another mqc_app_start(). It can do so
    // only if the authority's file, deleted above, has been written again from the database.
    mqc_app_close();
    ASSERT_TRUE(connects_.wait(3));
}

}  // namespace
