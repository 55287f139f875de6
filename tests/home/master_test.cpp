// The program `master` in a home of the stand-in cloud.
#include <chrono>
#include <thread>

#include "runtime/tal_net.h"
#include "tests/home/home_fixture.h"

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

TEST_F(Master, HasACableWithAnotherEnd) {
    ASSERT_TRUE(open());
    const int fd = tal_net_socket_create(true);
    ASSERT_EQ(uni_net_bind_str(fd, GATEWAY_IP, 7), 0);
    Program far("far");
    const std::string greet =
        std::string("while sleep 0.1; do echo >/dev/udp/") + GATEWAY_IP + "/7; done";
    ASSERT_TRUE(far.start({"nsenter", std::string("--net=") + LAN_NAMESPACE, "bash", "-c", greet}));
    ASSERT_EQ(tal_net_poll_readable(fd, HOME_WAIT_MS * CLOCK_FAST), 1);
    uint8_t byte = 0;
    uint32_t ip = 0;
    uint16_t port = 0;
    EXPECT_EQ(tal_net_recvfrom(fd, {&byte, 1}, ip, port), 1);
    EXPECT_EQ(tal_net_addr2str(ip), LAN_IP);
}

}  // namespace
