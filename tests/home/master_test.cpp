// The program `master` in a home of the stand-in cloud.
#include <chrono>
#include <thread>

#include "runtime/tal_net.h"
#include "tests/home/home_fixture.h"
#include "tests/mutator.h"

namespace {

using Master = HomeTest;

TEST_F(Master, LivesInOneHomeAfterTheOther) {
    ASSERT_TRUE(open());
    cloud_.spoil(1, CLOUD_SPOIL_E::CUT, "rori.device.active");  // it makes it a member
    ASSERT_TRUE(start() && join());
    for (int i = 0; i < 2; i++) EXPECT_TRUE(cloud_.wait_request("rori.device.active"));
    EXPECT_TRUE(obeys(20));

    ASSERT_EQ(cloud_.send("gw", 11, "{}"), 0);  // the phone removes it
    ASSERT_EQ(gateway_.wait_end(), 0);
    ASSERT_EQ(cloud_.remove(), 0);
    ASSERT_TRUE(start() && join());
    EXPECT_TRUE(obeys(21));
}

TEST_F(Master, StaysItselfWhenItIsKilledWhileItWrites) {
    ASSERT_TRUE(open() && start() && join());
    for (int round = 0; round < 10; round++) {
        SCOPED_TRACE(round);
        // Each new summer time is written into the record with the gateway's keys.
        std::jthread writes([&](const std::stop_token& stop) {
            for (int i = 0; !stop.stop_requested(); i++) {
                const std::string period = std::to_string(1'900'000'000 + i);
                cloud_.send("gw", 41, R"({"dstIntervals":[[)" + period + ',' + period + "]]}");
            }
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(50 + round));
        gateway_.kill();
        writes = {};
        ASSERT_TRUE(start());
        ASSERT_TRUE(obeys(round));
    }
}

TEST_F(Master, RunsAScheduleThatIsMinutesAwayWithoutTheCloud) {
    ASSERT_TRUE(open() && start() && join());
    const time_t minute = (cloud_.now_s() / 60 + 4) * 60;
    char due[8];
    strftime(due, sizeof(due), "%H:%M", localtime(&minute));
    ASSERT_EQ(cloud_.timers(R"([{"id":"t1","time":")" + std::string(due) +
                            R"(","loops":127,"dps":{"2":42}}])"),
              0);
    ASSERT_TRUE(
        eventually([&] { return cloud_.wait_request("rori.device.timer.get") != nullptr; }));
    ASSERT_TRUE(gateway_.wait_log("timer save"));
    home_.cloud_off();
    EXPECT_FALSE(gateway_.logged("exe timer"));
    ASSERT_TRUE(gateway_.wait_log("exe timer"));  // within a real minute
    ASSERT_TRUE(home_.cloud_on());
    EXPECT_EQ(cJSON_GetNumberValue(cloud_.wait_report("gw", 2, HOME_WAIT_MS).get()), 42);
}

// As when the home gets another router. Only the broker's silence would tell of the dead
// session, after a minute.
TEST_F(Master, ConnectsAnewFromANewAddress) {
    ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_BRIDGED) && start() && join());
    ASSERT_TRUE(move_machine(GATEWAY_PLACE, "10.0.0.22"));
    EXPECT_TRUE(gateway_.wait_log("mqc: its address is gone"));
    EXPECT_TRUE(obeys(20));
    EXPECT_THAT(type("phone find").text, testing::HasSubstr("10.0.0.22"));
}

TEST_F(Master, HasACableWithAnotherEnd) {
    ASSERT_TRUE(open());
    const int fd = tal_net_socket_create(true);
    ASSERT_EQ(uni_net_bind_str(fd, GATEWAY_IP, 7007), 0);
    Program far("far");
    const std::string greet =
        std::string("while sleep 0.1; do echo >/dev/udp/") + GATEWAY_IP + "/7007; done";
    ASSERT_TRUE(far.start({"nsenter", std::string("--net=") + LAN_NAMESPACE, "bash", "-c", greet}));
    ASSERT_EQ(tal_net_poll_readable(fd, HOME_WAIT_MS * CLOCK_FAST), 1);
    uint8_t byte = 0;
    uint32_t ip = 0;
    uint16_t port = 0;
    EXPECT_EQ(tal_net_recvfrom(fd, {&byte, 1}, ip, port), 1);
    EXPECT_EQ(tal_net_addr2str(ip), LAN_IP);
}

TEST_F(Master, SurvivesSpoiltInputOfTheCloud) {
    ASSERT_TRUE(open() && home_.configure(R"({"log_level":5})") && start() && join());
    ASSERT_EQ(type("pair light 2").status, 0);
    const std::string a = R"("a001000000000001")", b = R"("a002000000000002")";
    const auto request = [](const char* name, const std::string& members) {
        return R"({"reqType":)" + json_quoted(name) + ',' + members + '}';
    };
    const std::pair<int, std::string> messages[] = {
        {5, R"({"dps":{"1":true,"2":5}})"},
        {5, R"({"ctype":2,"mbid":"7","dps":{"1":true,"3":100},"cid":)" + a + '}'},
        {5, R"({"dps":{"1":true,"3":100},"cid":)" + a + '}'},
        {8, R"({"cid":"nobody"})"},
        {22, request("logUpd_Start", R"("data":{"ts":1700000000})")},
        {27, R"({"cfgType":"schema","cid":)" + a + '}'},
        {28, R"({"code":1,"data":{}})"},
        {31, R"({"dpId":[1,2],"cid":[)" + a + "]}"},
        {33, R"({"reason":1,"nodeIds":["0008"],"bizExt":{}})"},
        {41, R"({"dstIntervals":[[1700000000,1800000000]]})"},
        {49, R"({"noticeType":1,"linkageType":1,"ruleId":"r"})"},
        {55, request("subdev_on_off", R"("data":{"online":[)" + a + R"(],"offline":[]})")},
        {55, request("subdevHbQueryParm", R"("data":{"hb_send_times":3,"hb_timeout_time":60})")},
        {55, request("subdev_reboot", R"("data":{"zigbee":{"num":1,"mac":[)" + b + "]}}")},
        {55, request("zigbee_param_set", R"("data":{"cca_level":-60,"tx_power":8})")},
        {64,
         request("device_dp_bind",
                 R"("ackNo":1,"operate":1,"fromDevId":[)" + a + R"(],"toResId":[)" + b +
                     R"(],"dpMapping":[{"from":1,"to":1,"type":2}],"devMapping":{)" + b + ":[0]}")},
        {64, request("device_add_with_mac", R"("time":1,"mac":)" + b)},
        {64, request("linkageOfflineCntlSet", R"("isEnable":true,"secFromNow":86400)")},
        {64,
         request("localGroupRelation", R"("locals":[{"order":1,"localId":"7"}],"nodeId":)" + b)},
        {64, request("qryLQI", R"("seq":"1","z3_lqi":[{"id":)" + a + "}]")},
        {64, request("ruleExecuteTimeInterval", R"("currentValue":100)")},
        {64, request("set_zig_channel", R"("tId":"t","channel":20)")},
        {64, request("zigbee_join_whitelist", R"("timeout":1,"cids":[)" + b + ']')},
        {73, R"({"action":1,"type":3,"gid":7,"cids":[)" + a + "]}"},
        {102, R"({"cacheDevs":[)" + a + "]}"},
        {200, R"({"type":0,"time":1})"},
        {202, R"({"action":0,"gid":"7","cids":[)" + a + "]}"},
        {204, R"({"action":0,"gid":"7","sid":"2","cids":[)" + a + "]}"},
        {206, R"({"gid":"7","sid":"2"})"},
        {403, R"({"sceneId":"r"})"},
    };
    EXPECT_EQ(cloud_.send("gw", 5, R"({"dps":[1]})"), 0);
    const auto are_sent = [&](Mutator& mutate) {
        int refused = 0;  // by the stand-in, which sends only JSON
        for (int i = 0; i < 10; i++) {
            const auto& [protocol, sound] = mutate.pick(messages);
            refused += cloud_.send("gw", protocol, mutate.json(sound), R"({"type":"add"})") != 0;
        }
        EXPECT_EQ(cloud_.send("gw", 22, R"({"reqType":"sigQry"})"), 0);
        JSON_PTR answer;
        do answer = cloud_.wait_message("gw", 23, HOME_WAIT_MS);
        while (answer && json_text(answer).find("sigQry") == std::string::npos);
        EXPECT_TRUE(answer);
        return refused < 10;
    };
    fuzz(are_sent, 10);
}

}  // namespace
