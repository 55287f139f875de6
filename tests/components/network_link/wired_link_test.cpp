#include "network_link/wired_link.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "network_link/needs.h"
#include "runtime/event_bus.h"

namespace {

using testing::ElementsAre;

TKL_WIRED_STATUS_CB set_port;
int lan_result = 0;
std::vector<int> told;

void open_link() {
    ASSERT_EQ(rori_svc_wired_init(), 0);
    ASSERT_EQ(rori_svc_netmgr_linkage_init_all(1), 0);
}

int note(uint8_t status) {
    told.push_back(status);
    return 0;
}

NETMGR_ATTR_S attr(uint32_t which) {
    NETMGR_ATTR_S out;
    EXPECT_EQ(rori_svc_netmgr_linkage_get_attr(which, out), 0);
    return out;
}

TEST(WiredLink, TellsEachStatusOnceAlsoWhenTheSessionOutlivesADrop) {
    EXPECT_EQ(rori_iot_reg_wired_netstat_cb(nullptr, 1), -2);
    ASSERT_EQ(rori_iot_reg_wired_netstat_cb(note, 1), 0);
    open_link();
    set_port(0);
    set_port(1);
    EXPECT_TRUE(rori_svc_netmgr_linkage_is_up(NETMGR_LINK_WIRED));
    ty_publish_event("mqtt.con");
    set_port(0);
    EXPECT_FALSE(rori_svc_netmgr_linkage_is_up(NETMGR_LINK_WIRED));
    ty_publish_event("mqtt.con");
    set_port(1);
    EXPECT_EQ(attr(NETMGR_ATTR_STATUS).status, WIRED_CLOUD);
    ty_publish_event("mqtt.disc");
    ty_publish_event("mqtt.disc");
    EXPECT_THAT(told, ElementsAre(0, 1, 2, 0, 2, 1));

    EXPECT_EQ(attr(NETMGR_ATTR_IP).ip, "10.0.0.2");
    EXPECT_EQ(attr(NETMGR_ATTR_MAC).mac[5], 7);
    EXPECT_EQ(attr(NETMGR_ATTR_RSSI).rssi, 99);
}

TEST(WiredLink, TellsNewsFromAnotherThreadAfterWhatItIsTelling) {
    open_link();
    set_port(1);
    rori_svc_wired_reg_status_hook([](uint8_t status) {
        if (status == WIRED_CLOUD) std::thread(set_port, 0).join();
        return note(status);
    });
    ty_publish_event("mqtt.con");
    EXPECT_THAT(told, ElementsAre(1, 2, 0));
}

TEST(WiredLink, WatchesThePortAlsoWhenTheServiceForPhonesFails) {
    lan_result = -3;
    ASSERT_EQ(rori_svc_wired_init(), 0);
    EXPECT_EQ(rori_svc_netmgr_linkage_get(NETMGR_LINK_WIRED)->open_cb(1), -3);
    EXPECT_TRUE(set_port);
}

}  // namespace

int lan_pro_cntl_init() {
    return lan_result;
}

int tkl_wired_watch_status(TKL_WIRED_STATUS_CB cb) {
    set_port = std::move(cb);
    return 0;
}

int tkl_wired_get_ip(TKL_WIRED_IP_S& ip) {
    ip.ip = "10.0.0.2";
    return 0;
}

int tkl_wired_get_mac(TKL_WIRED_MAC& mac) {
    mac = {2, 0, 0, 0, 0, 7};
    return 0;
}
