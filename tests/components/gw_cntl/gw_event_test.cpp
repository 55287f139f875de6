#include "gw_cntl/gw_event.h"

#include <gtest/gtest.h>

namespace {

template <class... DATA>
void expect_way(const GwEvent<DATA...>& event, const DATA&... data) {
    SCOPED_TRACE(event.name);
    int calls = 0;
    ASSERT_EQ(gw_event_subscribe(event, "test", [&](const DATA&...) { return ++calls, -5; }), 0);
    EXPECT_EQ(gw_event_publish(event, data...), -5);
    ty_publish_event(event.name);  // nobody's
    EXPECT_EQ(calls, 1);
}

// Each name fits the bus, and is apart from the plain event of that name.
TEST(GwEvent, CarriesDataUnderAPrefixedName) {
    for (const auto& event :
         {GW_EVT_CTL_DEVADD, GW_EVT_CTL_RESET, GW_EVT_ACTIVE_STAT, GW_EVT_RESET_STAT,
          GW_EVT_NET_STAT, GW_EVT_INIT_STAT, GW_EVT_LOG_PERSIST})
        expect_way(event, uint32_t{7});
    for (const auto& event :
         {GW_EVT_CTL_REBOOT, GW_EVT_SUB_RUN, GW_EVT_DEV_REFRESH, GW_EVT_MTR_FABRIC_CHANGED})
        expect_way(event);
    for (const auto& event : {GW_EVT_WIRED_STAT, GW_EVT_WIFI_STAT}) expect_way(event, uint8_t{7});
    for (const auto& event : {GW_EVT_DEV_ONLINE, GW_EVT_DEV_FAKE_OFF})
        expect_way(event, GW_DEV_STAT_S());
    expect_way(GW_EVT_UPGRADE_STAT, 1);
    expect_way(GW_EVT_ADD_PERMIT_STAT, GW_PERMIT_STAT_S());
    expect_way(GW_EVT_SUB_OPT_STAT, GW_SUB_OPT_S());
    expect_way(GW_EVT_LQI_QUERY, GW_LQI_QUERY_S());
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
