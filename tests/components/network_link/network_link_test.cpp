/*
 * Tests the registry of network links: registration, the choice of the active link, the events and
 * net state that follow links up and down, and opening, resetting and activating. Constant link
 * descriptions with different callbacks and flags stand in for real hardware. Tests register them,
 * report links up or down and compare the return codes and published events.
 */
#include "network_link/network_link.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "runtime/event_bus.h"

namespace {

using testing::ElementsAre;

// Global because note_open is a plain function and has no object to keep its calls in.
std::vector<std::string> calls;

template <int RESULT>
int note_open(uint32_t flags) {
    calls.push_back("open " + std::to_string(flags));
    return RESULT;
}

int tell_ip(uint32_t, NETMGR_ATTR_S& out) {
    out.ip = "10.0.0.2";
    return 0;
}

// Opening this link fails with -1, which must not keep the others from being opened.
constexpr NETMGR_LINKAGE_S CABLE = {
    .type = NETMGR_LINK_WIRED, .flags = 1, .open_cb = note_open<-1>, .get_attr_cb = tell_ip};
// Has no callback for attributes, so asking for the IP while it is active gives -4. Its reset
// returns the negated argument, which makes its result easy to recognise.
constexpr NETMGR_LINKAGE_S WIFI = {
    .type = NETMGR_LINK_WIFI, .flags = 3, .open_cb = note_open<0>, .reset_cb = [](int type) {
        return -type;
    }};
constexpr NETMGR_LINKAGE_S BLE = {
    .type = NETMGR_LINK_BLE, .flags = 4, .reset_cb = [](int) { return 0; }};
// Never registered, to show how each function treats a link it does not know.
constexpr NETMGR_LINKAGE_S STRANGER = {.type = 4, .flags = 7};

// Expects that nothing is registered yet: a type that is already taken is refused with -4.
void register_all() {
    for (const auto* link : {&BLE, &CABLE, &WIFI})
        ASSERT_EQ(rori_svc_netmgr_linkage_register(link), 0);
}

TEST(NetworkLink, TakesEachTypeOnce) {
    NETMGR_ATTR_S attr;
    EXPECT_EQ(rori_svc_netmgr_linkage_index(&CABLE), -2);
    EXPECT_FALSE(rori_svc_netmgr_linkage_is_up(NETMGR_LINK_ACTIVE));
    EXPECT_EQ(rori_svc_netmgr_linkage_get_attr(NETMGR_ATTR_IP, attr), -6);
    EXPECT_EQ(rori_svc_netmgr_linkage_switch(), -2);

    register_all();
    EXPECT_EQ(rori_svc_netmgr_linkage_index(rori_svc_netmgr_linkage_get(NETMGR_LINK_DEFAULT)), 0);
    EXPECT_EQ(rori_svc_netmgr_linkage_index(&CABLE), 2);
    EXPECT_EQ(rori_svc_netmgr_linkage_index(&STRANGER), -1);
    // 0 and 10 lie outside the accepted types, and 1 is already taken by the cable.
    for (const auto& [type, ret] : {std::pair{0u, -2}, {10u, -2}, {9u, -4}, {1u, -4}}) {
        const NETMGR_LINKAGE_S link = {.type = type};
        EXPECT_EQ(rori_svc_netmgr_linkage_register(&link), ret) << type;
    }
    EXPECT_EQ(rori_svc_netmgr_linkage_get_attr(5, attr), -2);
    EXPECT_EQ(rori_svc_netmgr_linkage_get_attr(NETMGR_ATTR_IP, attr), 0);
    EXPECT_EQ(attr.ip, "10.0.0.2") << "the first link with a network is the active one";
}

TEST(NetworkLink, FollowsTwoLinksUpAndDown) {
    register_all();
    std::string events;
    for (const char* name : {"link.up", "link.down", "link.switch"})
        ty_subscribe_event(name, "test", [&events, name](void*) {
            // The active link is read inside the handler, so "link.switch2" shows that the switch
            // to type 2 was already made when the event came.
            events += name + std::to_string(rori_svc_netmgr_linkage_get(0)->type) + ' ';
            return 0;
        });
    // The rows build on each other. With the cable active, Wi-Fi coming up changes nothing; when
    // the cable drops, Wi-Fi takes over and keeps its place after the cable returns. In the last
    // row both were down with Wi-Fi still active, so the up event comes with 2 and the switch to 1
    // follows.
    const struct {
        const NETMGR_LINKAGE_S* link;
        bool is_up;
        int ret;
        const char* events;  // each with the link that is active meanwhile
        int net_stat;
    } reports[] = {
        {&CABLE, false, 0, "", NET_OFFLINE},
        {&BLE, true, -4, "", NET_OFFLINE},
        {&STRANGER, true, -2, "", NET_OFFLINE},
        {&CABLE, true, 0, "link.up1 ", NET_LINK_UP},
        {&WIFI, true, 0, "", NET_LINK_UP},
        {&CABLE, false, 0, "link.switch2 ", NET_LINK_UP},
        {&CABLE, true, 0, "", NET_LINK_UP},
        {&CABLE, false, 0, "", NET_LINK_UP},
        {&WIFI, false, 0, "link.down2 ", NET_OFFLINE},
        {&CABLE, true, 0, "link.up2 link.switch1 ", NET_LINK_UP},
    };
    for (const auto& r : reports) {
        SCOPED_TRACE(&r - reports);
        EXPECT_EQ(rori_svc_netmgr_linkage_set_status(r.link, r.is_up), r.ret);
        // Exchanging empties the text, so each row sees only its own events.
        EXPECT_EQ(std::exchange(events, {}), r.events);
        EXPECT_EQ(rori_svc_netmgr_get_net_stat(), r.net_stat);
        EXPECT_EQ(rori_svc_netmgr_linkage_is_up(NETMGR_LINK_ACTIVE), r.net_stat == NET_LINK_UP);
    }

    EXPECT_EQ(rori_svc_netmgr_linkage_switch(), 0);
    EXPECT_EQ(events, "") << "no other link is up";
    rori_svc_netmgr_linkage_set_status(&WIFI, true);
    EXPECT_EQ(rori_svc_netmgr_linkage_switch(), 0);
    EXPECT_EQ(events, "link.switch2 ");
    NETMGR_ATTR_S attr;
    EXPECT_EQ(rori_svc_netmgr_linkage_get_attr(NETMGR_ATTR_IP, attr), -4);
}

TEST(NetworkLink, OpensAndResetsAllWhateverOneAnswers) {
    register_all();
    EXPECT_EQ(rori_svc_netmgr_linkage_init_all(7), 0);
    EXPECT_THAT(calls, ElementsAre("open 7", "open 7"));
    // The cable has no reset callback and BLE answers 0, so the -3 comes from Wi-Fi and must not
    // be lost.
    EXPECT_EQ(rori_svc_netmgr_linkage_reset_all(3), -3);
    ty_publish_event("mqtt.con");
    EXPECT_EQ(rori_svc_netmgr_get_net_stat(), NET_CLOUD);
    // No link was reported up here, so losing the cloud leads straight to offline.
    ty_publish_event("mqtt.disc");
    EXPECT_EQ(rori_svc_netmgr_get_net_stat(), NET_OFFLINE);
}

TEST(NetworkLink, PostsActivationsOnlyThroughLinksThatCarryThem) {
    register_all();
    std::vector<uint32_t> attempts;
    ty_subscribe_event("link.activate", "test", [&](void* data) {
        attempts.push_back(static_cast<const LINK_ACTIVATE_S*>(data)->timeout);
        // The handler's failure does not reach the caller, since the activations below still
        // return 0.
        return -1;
    });
    LINK_ACTIVATE_S info;
    EXPECT_EQ(rori_svc_netmgr_linkage_activate(&CABLE, info), -4);
    EXPECT_EQ(rori_svc_netmgr_linkage_activate(&STRANGER, info), -2);
    EXPECT_EQ(rori_svc_netmgr_linkage_activate(nullptr, info), 0);
    EXPECT_EQ(rori_svc_netmgr_linkage_activate(&WIFI, info), 0);
    info.timeout = 3;
    EXPECT_EQ(rori_svc_netmgr_linkage_activate(&BLE, info), 0);
    // The two refused links posted nothing. The two 10s are the default timeout, from the call
    // without a link and the one through Wi-Fi.
    EXPECT_THAT(attempts, ElementsAre(10, 10, 3));
}

}  // namespace
