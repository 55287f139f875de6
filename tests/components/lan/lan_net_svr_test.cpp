// The clock stands still, so whatever happens here does not wait for a time-out.
#include "lan/lan_net_svr.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <memory>

#include "runtime/event_bus.h"
#include "runtime/tal_net.h"
#include "tests/eventually.h"
#include "tests/test_clock.h"
#include "tests/test_link.h"

namespace {

constexpr uint32_t LOOPBACK = 0x7F000001;

uint16_t port_of(int fd) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

int new_socket() {
    int fd = -1;
    EXPECT_EQ(lan_net_svr_udp_bind_lan_ip(0, fd), 0);
    return fd;
}

void send_to(int fd) {
    EXPECT_EQ(tal_net_send_to(fd, bytes_of("x"), LOOPBACK, port_of(fd)), 1);
}

struct SERVICE_S {
    std::array<std::atomic<int>, 3> fds = {-1, -1, -1};
    std::atomic<int> rounds = 0, reads = 0, errors = 0, disables = 0, enables = 0;
};

std::shared_ptr<SERVICE_S> add_service() {
    const auto s = std::make_shared<SERVICE_S>();
    const LAN_LISTEN_SERV_S service = {.get_fds =
                                           [s] {
                                               const std::vector<int> fds(s->fds.begin(),
                                                                          s->fds.end());
                                               s->rounds++;
                                               return fds;
                                           },
                                       .on_read =
                                           [s](int fd) {
                                               std::array<uint8_t, 8> buffer;
                                               if (tal_net_recv(fd, buffer) > 0) s->reads++;
                                           },
                                       .on_error =
                                           [s](int fd) {
                                               for (auto& own : s->fds)
                                                   if (own == fd) own = -1;
                                               s->errors++;
                                           },
                                       .on_disable = [s] { s->disables++; },
                                       .on_enable = [s] { s->enables++; }};
    return lan_listen_server_rsg(service) == 0 ? s : nullptr;
}

class LanNetSvr : public testing::Test {
protected:
    void SetUp() override {
        clock_stop();
        test_link_set(true);
        ty_publish_event("lan.disable");  // too early to count
        ASSERT_EQ(lan_net_svr_init(), 0);
    }
};

TEST_F(LanNetSvr, ServesLateServicesAndNewSocketsAtOnce) {
    ASSERT_EQ(lan_listen_server_rsg({}), 0);
    std::shared_ptr<SERVICE_S> last;
    for (int i = 1; i < 8; i++) {
        ASSERT_TRUE(last = add_service());
        ASSERT_TRUE(eventually([&] { return last->rounds > 0; }));
    }
    EXPECT_FALSE(add_service());

    for (auto& fd : last->fds) send_to(fd = new_socket());
    lan_net_svr_wake();
    EXPECT_TRUE(eventually([&] { return last->reads == 2; }));
    send_to(last->fds[0]);
    EXPECT_TRUE(eventually([&] { return last->reads == 3; }));
    EXPECT_EQ(tal_net_poll_readable(last->fds[2], 0), 1) << "only two descriptors count";
}

TEST_F(LanNetSvr, TellsOfFailedDescriptors) {
    int pipe_ends[2];
    ASSERT_EQ(pipe(pipe_ends), 0);
    close(pipe_ends[0]);
    const auto service = add_service();
    service->fds[0] = pipe_ends[1];
    service->fds[1] = 999;  // none is open under this number
    lan_net_svr_wake();
    EXPECT_TRUE(eventually([&] { return service->errors == 2; }));
}

TEST_F(LanNetSvr, PausesWhileTheLanIsDisabled) {
    const auto service = add_service();
    for (int i = 0; i < 2; i++) ty_publish_event("lan.disable");
    EXPECT_EQ(service->disables, 1);
    EXPECT_EQ(lan_net_svr_is_enabled(), 0);
    send_to(service->fds[0] = new_socket());
    lan_net_svr_wake();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // for what must not happen
    EXPECT_EQ(service->reads, 0);

    for (int i = 0; i < 2; i++) ty_publish_event("lan.enable");
    EXPECT_EQ(service->enables, 1);
    EXPECT_TRUE(eventually([&] { return service->reads == 1; }));
}

TEST_F(LanNetSvr, OpensSocketsOnlyOnAnAddressThatTheLinkHas) {
    int fd = -1;
    EXPECT_EQ(lan_net_svr_udp_link_socket(fd), 0);
    EXPECT_EQ(__setup_udp_server_socket(port_of(fd), fd), 0) << "the port is shared";
    test_link_ip = "192.0.2.1";
    EXPECT_EQ(lan_net_svr_udp_link_socket(fd), -5);
    test_link_set(false);
    EXPECT_EQ(lan_net_svr_udp_link_socket(fd), -5);
    EXPECT_EQ(lan_net_svr_udp_bind_lan_ip(0, fd), -1);
}

}  // namespace
