// The wired and the Wi-Fi port, in a network of the test's own.
#include <gmock/gmock.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <sys/socket.h>

#include "panel_port/net_utils.h"
#include "panel_port/tkl_wifi.h"
#include "runtime/bytes.h"
#include "runtime/tal_os.h"
#include "tests/eventually.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

namespace {

bool ip(const std::string& command) {
    return std::system(("ip " + command).c_str()) == 0;
}

bool add_wlan0() {
    return ip("link add wlan0 address 02:03:04:05:06:07 up type veth peer name air") &&
           ip("link set air up");
}

TEST(WiredPort, TakesTheFirstInterfaceOfItsKind) {
    ASSERT_TRUE(ip("link add eth0 up type veth peer name socket") && ip("link set socket up") &&
                ip("address add 10.1.0.2/24 dev eth0"));
    int status = 1;
    TKL_WIRED_IP_S address;
    TKL_WIRED_MAC mac = {};
    EXPECT_EQ(tkl_wired_get_status(status), -1);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(tkl_wired_get_ip(address), -1);
    EXPECT_EQ(tkl_wired_get_mac(mac), -1);

    ASSERT_TRUE(add_wlan0() && ip("link add enp1s0 type veth peer name far"));
    EXPECT_EQ(tkl_wired_set_iface_name(std::string(16, 'x')), -1);
    EXPECT_EQ(tkl_wired_set_iface_name("enp1s0"), 0);
    EXPECT_EQ(tkl_wifi_get_iface_name(), "enp1s0");
    EXPECT_EQ(tkl_wired_get_ip(address), -1);  // wlan0 has none yet
    ASSERT_TRUE(ip("address add 10.9.8.7/20 dev wlan0"));
    ASSERT_EQ(tkl_wired_get_ip(address), 0);
    EXPECT_EQ(address.ip + ' ' + address.mask + ' ' + address.gw, "10.9.8.7 255.255.240.0 ");
    ASSERT_TRUE(ip("route add default via 10.9.8.1"));
    ASSERT_EQ(tkl_wifi_get_ip(TKL_WIFI_IF_STATION, address), 0);
    EXPECT_EQ(address.gw, "10.9.8.1");

    EXPECT_EQ(tkl_wired_get_mac(mac), 0);
    EXPECT_EQ(mac, (TKL_WIRED_MAC{2, 3, 4, 5, 6, 7}));
    EXPECT_EQ(tkl_wired_set_mac({2, 0, 0, 0, 0, 0xF9}), 0);
    EXPECT_EQ(tkl_wired_set_mac({1, 0, 0, 0, 0, 0}), -1);  // a group's
    EXPECT_EQ(tkl_wifi_get_mac(mac), 0);
    EXPECT_EQ(mac, (TKL_WIRED_MAC{2, 0, 0, 0, 0, 0xF9}));
    EXPECT_GT(tal_system_get_free_heap_size(), 0);
}

TEST(WiredPort, IsUpOnlyWithCarrierAndAddress) {
    clock_set_rate(CLOCK_FAST);
    static std::atomic<int> told = -1;  // outlives the test, as the thread does
    const auto becomes = [](int status) { return eventually([&] { return told == status; }); };
    ASSERT_TRUE(add_wlan0());
    testing::internal::CaptureStdout();
    ASSERT_EQ(tkl_wired_watch_status([](int status) { told = status; }), 0);
    EXPECT_TRUE(becomes(0));
    EXPECT_TRUE(ip("address add 10.9.8.7/24 dev wlan0") && becomes(1));
    EXPECT_TRUE(ip("link set air down") && becomes(0));
    EXPECT_TRUE(ip("link set air up") && becomes(1));
    EXPECT_TRUE(ip("link delete wlan0") && becomes(0));

    tal_system_sleep(5000);  // some more polls
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_EQ(printed.find("not get devname"), printed.rfind("not get devname"));
}

// The tools note their arguments, print "answer", and fail while "broken" is there.
class WifiTools : public testing::Test {
protected:
    void SetUp() override {
        std::filesystem::current_path(dir_.path());
        for (const char* tool : {"ifconfig", "iwconfig", "iwlist"}) {
            put_file(tool, "#!/bin/sh\necho ${0##*/} $* >>calls; cat answer; ! test -e broken\n");
            std::filesystem::permissions(tool, std::filesystem::perms::owner_all);
        }
        put_file("answer", "");
        setenv("PATH", (dir_.path() + ":/usr/bin").c_str(), 1);
    }
    const TempDir dir_;
};

TEST_F(WifiTools, AreAskedAndUnderstood) {
    uint8_t channel = 0;
    int mode = 0;
    int8_t rssi = 1;
    EXPECT_EQ(tkl_wifi_set_cur_channel(6), 0);
    EXPECT_EQ(tkl_wifi_set_work_mode(TKL_WIFI_MONITOR), 0);
    EXPECT_EQ(tkl_wifi_set_work_mode(4), 0);
    EXPECT_EQ(file_text("calls"),
              "iwconfig wlan0 channel 6\nifconfig wlan0 up\nifconfig wlan0 down\n"
              "iwconfig wlan0 mode Monitor\nifconfig wlan0 up\nifconfig wlan0 up\n");
    put_file("broken", "");
    EXPECT_EQ(tkl_wifi_set_cur_channel(9), -1);
    EXPECT_EQ(tkl_wifi_set_work_mode(TKL_WIFI_STATION), -1);

    const auto ask = [&](const std::string& answer) {
        put_file("answer", answer);
        EXPECT_EQ(tkl_wifi_get_cur_channel(channel) | tkl_wifi_get_work_mode(mode) |
                      tkl_wifi_station_get_conn_ap_rssi(rssi),
                  0);
        return std::tuple<int, int, int>(channel, mode, rssi);
    };
    EXPECT_EQ(ask("Mode:master  Link Quality=70/70\n Current 2.462 GHz (Channel 11)\n"),
              std::tuple(11, 3, 98));
    EXPECT_EQ(ask("Mode:Auto Quality=5/-1"), std::tuple(6, 2, 0));
}

TEST(WifiPort, TellsOfItsStationAtOnce) {
    static std::atomic<int> told = -1;
    ASSERT_EQ(tkl_wifi_init([](int state, int) { told = state; }), 0);
    EXPECT_TRUE(eventually([] { return told == 0; }));
}

TEST(WifiPort, SniffsSoundFramesAndStopsInSilence) {
    std::mutex mtx;
    std::vector<std::string> heard;
    const auto hear = [&](std::span<const uint8_t> frame, int) {
        const std::lock_guard lock(mtx);
        if (text_of(frame).ends_with("frame")) heard.emplace_back(text_of(frame));
    };
    EXPECT_EQ(tkl_wifi_set_sniffer(true, hear), -1);
    ASSERT_TRUE(add_wlan0());
    ASSERT_EQ(tkl_wifi_set_sniffer(true, hear), 0);
    EXPECT_EQ(tkl_wifi_set_sniffer(true, hear), 0);

    const int air = socket(AF_PACKET, SOCK_RAW, 0);
    const auto send = [&](const char* interface, uint16_t header_bytes, std::string_view text) {
        const sockaddr_ll to = {.sll_family = AF_PACKET,
                                .sll_ifindex = int(if_nametoindex(interface))};
        const auto frame = ByteWriter().le16(0).le16(header_bytes).fill(16).text(text).take();
        sendto(air, frame.data(), frame.size(), 0, reinterpret_cast<const sockaddr*>(&to),
               sizeof to);
    };
    EXPECT_TRUE(eventually([&] {
        send("lo", 20, "foreign frame");
        send("air", 600, "odd frame");
        send("air", 20, "sound frame");
        const std::lock_guard lock(mtx);
        return !heard.empty();
    }));
    ASSERT_TRUE(ip("link set air down"));
    EXPECT_EQ(tkl_wifi_set_sniffer(false), 0);
    EXPECT_THAT(heard, testing::Each("sound frame"));
}

}  // namespace
