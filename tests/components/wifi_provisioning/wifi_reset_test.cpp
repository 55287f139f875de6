// The stored Wi-Fi state: at a start, at a reset, and when nobody provisions the gateway.
#include "wifi_provisioning/control/wifi_reset.h"

#include "one_life.h"
#include "runtime/event_bus.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "wifi_provisioning/link/wifi_status.h"
#include "wifi_provisioning/wifi_link.h"
#include "wifi_world.h"

namespace {

GW_WSM state(uint8_t nc_tp, uint8_t md, const char* ssid, const char* token, uint8_t stat) {
    GW_WSM wsm = member_of({ssid, ""});
    wsm.nc_tp = nc_tp;
    wsm.md = md;
    wsm.token = token;
    wsm.stat = stat;
    return wsm;
}

template <class Case, size_t N, class Check>
void each_in_a_life(const Case (&cases)[N], Check check) {
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        const TempDir dir;
        one_life([&] {
            open_store(dir.path());
            check(c);
        });
    }
}

TEST(WifiReset, AStartKeepsOnlyAStateThatFitsTheMethod) {
    const struct {
        uint8_t mthd, start_mode;
        std::optional<GW_WSM> before;
        bool is_reset;
        int nc_tp;
    } cases[] = {
        {0, 0, {}, true, 2},
        {3, 1, {}, true, 1},
        {4, 4, {}, true, 10},
        {1, 0, {}, true, 0},
        {0, 3, state(0, 0, "", "token", 2), true, 1},
        {2, 0, state(0, 0, "", "", 0), false, 0},
        {0, 0, state(4, 0, "", "token", 2), false, 4},
        {0, 0, state(4, 0, "", "", 2), true, 2},
        {5, 0, state(4, 0, "", "", 2), false, 4},
    };
    each_in_a_life(cases, [](const auto& c) {
        EXPECT_EQ(boot(c.mthd, c.start_mode, c.before), c.is_reset ? OPRT_WIFI_STATE_RESET : 0);
        EXPECT_EQ(stored_wsm().nc_tp, c.nc_tp);
        EXPECT_EQ(wsm_now().stat, c.before ? c.before->stat : 0);
        EXPECT_EQ(world.has_ble, c.nc_tp != 0);
    });
}

TEST(WifiReset, AnUnreadableRecordStays) {
    const TempDir dir;
    open_store(dir.path());
    ASSERT_EQ(wd_common_write("gw_wsm", "{cut"), 0);
    const int ret = rori_wifi_link_init(0);
    EXPECT_TRUE(ret != 0 && ret != OPRT_WIFI_STATE_RESET) << ret;
    std::string text;
    EXPECT_EQ(wd_common_read("gw_wsm", text), 0);
    EXPECT_EQ(text, "{cut");
}

TEST(WifiReset, EachResetOffersWhatTheStartModeSays) {
    constexpr int LOCAL = GW_RESET_LOCAL_UNACTIVE, REMOTE = GW_RESET_REMOTE_UNACTIVE;
    const struct {
        uint8_t mthd, start_mode;
        int type;
        std::vector<std::pair<int, int>> nc_tp_and_md;  // after each of three
        bool keeps_network;
    } cases[] = {
        {0, 0, LOCAL, {{2, 0}, {2, 0}, {2, 0}}, false},
        {0, 2, LOCAL, {{2, 0}, {1, 0}, {2, 0}}, false},
        {3, 3, LOCAL, {{1, 0}, {2, 0}, {1, 0}}, false},
        {4, 5, LOCAL, {{1, 0}, {1, 0}, {1, 0}}, false},
        {2, 3, LOCAL, {{1, 1}, {2, 2}, {1, 1}}, true},
        {5, 4, LOCAL, {{10, 3}, {10, 3}, {10, 3}}, true},
        {5, 0, REMOTE, {{2, 0}, {2, 0}, {2, 0}}, false},
        {6, 0, LOCAL, {{4, 4}, {4, 4}, {4, 4}}, true},
    };
    each_in_a_life(cases, [](const auto& c) {
        world.routers = {{HOME.ssid, HOME.passwd}};
        boot(c.mthd, c.start_mode, member_of(HOME));
        pass(2000);
        for (const auto& expected : c.nc_tp_and_md) {
            rori_svc_netmgr_linkage_reset_all(c.type);
            EXPECT_EQ((std::pair<int, int>(wsm_now().nc_tp, wsm_now().md)), expected);
        }
        std::string record;
        EXPECT_EQ(wifi_configured_network(), c.keeps_network ? HOME : WIFI_NETWORK_S{});
        EXPECT_EQ(wd_common_read("ap_info_v2", record) == 0, c.keeps_network);
        GW_WSM next_start = wsm_now();
        gw_upd_nc_type(next_start);
        EXPECT_EQ(next_start, wsm_now());
    });
}

TEST(WifiReset, TheTimersEndTheOffer) {
    const struct {
        uint8_t mthd, md;
        int stored_at_10, memory_at_900, stored_at_900;
        bool returns_home;
    } cases[] = {
        {0, 0, 2, 2, 2, false}, {1, 0, 0, 0, 0, false}, {2, 0, 0, 0, 0, false},
        {2, 1, 3, 4, 4, true},  {3, 0, 2, 2, 2, false}, {4, 0, 2, 0, 0, false},
        {5, 0, 2, 0, 0, false}, {5, 2, 4, 4, 4, true},
    };
    each_in_a_life(cases, [](const auto& c) {
        boot(c.mthd, WIFI_START_AP, state(2, c.md, c.md ? "home" : "", "", 1));
        pass(9999, 9999);
        EXPECT_EQ(stored_wsm().nc_tp, 2);
        pass(889'001, 889'001);
        EXPECT_EQ(stored_wsm().nc_tp, c.stored_at_10);
        uint8_t status = 0;
        EXPECT_EQ(get_wf_nw_status(status), 0);
        EXPECT_EQ(status, WIFI_STATUS_OFFERS_AP);
        pass(1000);
        EXPECT_EQ(wsm_now().nc_tp, c.memory_at_900);
        EXPECT_EQ(stored_wsm().nc_tp, c.stored_at_900);
        EXPECT_EQ(world.has_ble, c.memory_at_900 != 0);
        EXPECT_EQ(world.tokens, c.returns_home ? TEXTS{""} : TEXTS{});
        EXPECT_EQ(world.connects, c.returns_home ? TEXTS{"home"} : TEXTS{});
        EXPECT_EQ(wsm_now().is_auto_connect, c.returns_home);
    });
}

TEST(WifiReset, AnActivationOverTheCableEndsTheOfferAndAnotherProductBeginsIt) {
    const TempDir dir;
    open_store(dir.path());
    boot(1, WIFI_START_EZ, state(1, 0, "", "", 0));
    const auto tell = [](uint8_t stage, const char* token) {
        const LINK_ACTIVATE_S info = {.stage = stage, .data = std::make_shared<std::string>(token)};
        on_wifi([&] { return rori_svc_netmgr_linkage_activate(nullptr, info); });
    };
    tell(LINK_ACTIVATE_START, "short");
    EXPECT_TRUE(world.sniffer);
    tell(LINK_ACTIVATE_DONE, "");
    EXPECT_FALSE(world.sniffer);
    pass(900'000, 900'000);
    EXPECT_EQ(stored_wsm().nc_tp, NC_BY_USER);

    reset_tell(GW_RESET_DATA_FACTORY);
    settle();
    EXPECT_EQ(stored_wsm().nc_tp, NC_IDLE);
}

}  // namespace
