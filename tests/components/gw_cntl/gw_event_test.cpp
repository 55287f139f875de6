#include "gw_cntl/gw_event.h"

#include <gtest/gtest.h>

namespace {

// Each name fits the bus, and is apart from the plain event of that name.
TEST(GwEvent, CarriesDataUnderAPrefixedName) {
    const char* const events[] = {
        GW_EVT_CTL_DEVADD,   GW_EVT_CTL_REBOOT,        GW_EVT_CTL_RESET,    GW_EVT_CTL_UPGRADE,
        GW_EVT_ACTIVE_STAT,  GW_EVT_RESET_STAT,        GW_EVT_NET_STAT,     GW_EVT_WIRED_STAT,
        GW_EVT_WIFI_STAT,    GW_EVT_INIT_STAT,         GW_EVT_LOG_PERSIST,  GW_EVT_ADD_PERMIT_STAT,
        GW_EVT_SUB_OPT_STAT, GW_EVT_DEV_ONLINE,        GW_EVT_DEV_FAKE_OFF, GW_EVT_SUB_RUN,
        GW_EVT_DEV_REFRESH,  GW_EVT_ZG_NETINFO_CHANGE, GW_EVT_LQI_QUERY,
    };
    for (const std::string event : events) {
        SCOPED_TRACE(event);
        uint32_t sum = 0;
        const auto add = [&](void* data) { return sum += *static_cast<uint32_t*>(data), -5; };
        ASSERT_EQ(gw_event_subscribe(event, "test", add), 0);
        const uint32_t seven = 7;
        EXPECT_EQ(gw_event_publish(event, &seven), -5);
        ty_publish_event(event);  // nobody's
        uint32_t one = 1;
        EXPECT_EQ(ty_publish_event("u@" + event, &one), -5);
        EXPECT_EQ(sum, 8u);
        EXPECT_EQ(ty_unsubscribe_event("u@" + event, "u@test"), 0);
    }
}

TEST(GwEvent, RefusesMissingAndLongNames) {
    const auto nothing = [](void*) { return 0; };
    EXPECT_EQ(gw_event_publish(""), -2);
    EXPECT_EQ(gw_event_subscribe("", "test", nothing), -2);
    EXPECT_EQ(gw_event_subscribe("sub.run", "", nothing), -2);
    EXPECT_EQ(gw_event_subscribe("15.characters..", "test", nothing), OPRT_EVENT_INVALID_NAME);
    EXPECT_EQ(gw_event_subscribe("sub.run", std::string(31, 'x'), nothing),
              OPRT_EVENT_INVALID_DESC);
}

}  // namespace
