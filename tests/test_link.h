// A network link in the place of the cable. Without a link that is up, a gateway
// takes itself for offline and activates nothing.
#pragma once

#include <atomic>

#include "network_link/network_link.h"

inline std::atomic<const char*> test_link_ip = "127.0.0.1";

inline int test_link_attr(uint32_t attr, NETMGR_ATTR_S& out) {
    if (attr == NETMGR_ATTR_IP) out.ip = test_link_ip;
    if (attr == NETMGR_ATTR_MAC) out.mac = {0x02, 0, 0, 0, 0, 0x01};
    if (attr == NETMGR_ATTR_RSSI) out.rssi = 99;
    if (attr == NETMGR_ATTR_STATUS) out.status = 1;
    return 0;
}

inline constexpr NETMGR_LINKAGE_S TEST_LINK = {
    .type = NETMGR_LINK_WIRED, .flags = NETMGR_FLAG_NETWORK, .get_attr_cb = test_link_attr};

// The first call registers it.
inline void test_link_set(bool is_up) {
    (void)rori_svc_netmgr_linkage_register(&TEST_LINK);
    (void)rori_svc_netmgr_linkage_set_status(&TEST_LINK, is_up);
}
