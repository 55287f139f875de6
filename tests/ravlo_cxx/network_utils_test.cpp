// In a network of the test's own, so that the machine's interfaces are left alone.
#include "ravlo_cxx/network_utils.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

namespace {

class NetworkUtils : public testing::Test {
protected:
    void SetUp() override {
        // Without root rights, as the root of a user namespace.
        const std::string as_root = "0 " + std::to_string(getuid()) + " 1";
        if (unshare(CLONE_NEWNET) != 0) {
            if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0)
                GTEST_SKIP() << "may not make a network";
            std::ofstream("/proc/self/uid_map") << as_root;
        }
        ASSERT_EQ(system("ip link add eth_of_14_char address 02:00:00:0a:0b:ff type veth"), 0);
    }
    const std::string name_ = "eth_of_14_char";
};

}  // namespace

TEST_F(NetworkUtils, SwitchesInterfaces) {
    EXPECT_EQ(if_get_flags(name_) & IFF_UP, 0);
    EXPECT_EQ(if_set_down(name_), 0) << "is down already";
    EXPECT_EQ(if_set_up_with_flags(name_, -1), 0);
    EXPECT_EQ(if_get_flags(name_) & (IFF_UP | IFF_NOARP), IFF_UP);
    EXPECT_EQ(if_set_up_with_flags(name_, IFF_NOARP), 0);
    EXPECT_EQ(if_get_flags(name_) & (IFF_UP | IFF_NOARP), IFF_UP | IFF_NOARP);
    EXPECT_EQ(if_set_down(name_), 0);
    EXPECT_EQ(if_get_flags(name_) & (IFF_UP | IFF_NOARP), IFF_NOARP);

    EXPECT_EQ(ifconfig_promisc_on(name_), 0);
    EXPECT_EQ(if_get_flags(name_) & (IFF_UP | IFF_PROMISC), IFF_UP | IFF_PROMISC);
    EXPECT_EQ(ifconfig_promisc_off(name_), 0);
    EXPECT_EQ(if_get_flags(name_) & (IFF_UP | IFF_PROMISC), IFF_UP);
}

TEST_F(NetworkUtils, ReadsTheMacAndBindsASocket) {
    std::array<uint8_t, 6> mac{};
    EXPECT_EQ(if_get_mac(name_, mac), 0);
    EXPECT_THAT(mac, testing::ElementsAre(2, 0, 0, 0x0a, 0x0b, 0xff));

    const int fd = socket(AF_PACKET, SOCK_RAW, 0);
    EXPECT_EQ(socket_bind_pf_packet(fd, name_, htons(ETH_P_ALL)), 0);
    sockaddr_ll bound{};
    socklen_t size = sizeof(bound);
    getsockname(fd, reinterpret_cast<sockaddr*>(&bound), &size);
    EXPECT_EQ(bound.sll_ifindex, static_cast<int>(if_nametoindex(name_.c_str())));
    EXPECT_EQ(bound.sll_protocol, htons(ETH_P_ALL));
    EXPECT_EQ(socket_bind_pf_packet(fd, "none", 0), -1);
    close(fd);
}

TEST_F(NetworkUtils, TellsWhatFails) {
    testing::internal::CaptureStdout();
    std::array<uint8_t, 6> mac{};
    EXPECT_EQ(if_get_flags("none"), -1);
    EXPECT_EQ(if_set_down("none"), -1);
    EXPECT_EQ(if_set_up_with_flags("none", -1), -1);
    EXPECT_EQ(if_set_mode(name_, 2), -1) << "has no wires to do without";
    EXPECT_EQ(if_get_mac("none", mac), -1);
    EXPECT_EQ(ifconfig_promisc_on("none"), -1);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::ContainsRegex("if_get_flags #.*ioctl, No such device"));
}
