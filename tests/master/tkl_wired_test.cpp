// The wired network, in a network of the test's own.
#include "runtime/tkl_wired.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>

#include "tests/eventually.h"

namespace {

bool run(const char* command) {
    return std::system(command) == 0;
}

TEST(Wired, FollowsTheInterface) {
    // Starts at 1 so that the 0 expected below shows that the call sets it even when it fails.
    int status = 1;
    TKL_WIRED_IP_S ip;
    TKL_WIRED_MAC mac{};
    // There is no eth0 in the network yet, so all three getters fail.
    EXPECT_EQ(tkl_wired_get_status(status), -1);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(tkl_wired_get_ip(ip), -1);
    EXPECT_EQ(tkl_wired_get_mac(mac), -1);

    ASSERT_TRUE(run("ip link add eth0 address 02:03:04:05:06:07 type veth peer name far"));
    ASSERT_TRUE(run("ip link set eth0 up"));
    EXPECT_EQ(tkl_wired_get_mac(mac), 0);
    EXPECT_EQ(mac, (TKL_WIRED_MAC{2, 3, 4, 5, 6, 7}));
    EXPECT_EQ(tkl_wired_get_status(status), 0);
    EXPECT_EQ(status, 0);  // no address yet

    // Starts at -1, which the watcher isn't expected to tell, so the 0 below proves that it
    // reports the present state before anything changes. The address then turns it to 1.
    static std::atomic<int> told = -1;  // outlives the test, as the thread does
    ASSERT_EQ(tkl_wired_watch_status([](int now) { told = now; }), 0);
    EXPECT_TRUE(eventually([] { return told == 0; }));
    ASSERT_TRUE(run("ip addr add 10.9.8.7/24 dev eth0"));
    EXPECT_TRUE(eventually([] { return told == 1; }));
    EXPECT_EQ(tkl_wired_get_ip(ip), 0);
    EXPECT_EQ(ip.ip, "10.9.8.7");
}

}  // namespace
