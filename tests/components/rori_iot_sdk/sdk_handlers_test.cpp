#include "rori_iot_sdk/sdk_handlers.h"

#include <gmock/gmock.h>

#include "components/rori_iot_sdk/sdk_world.h"
#include "gw_cntl/gw_event.h"
#include "svc_rori_cloud/fw_upgrade.h"

using testing::ElementsAre;

namespace {

void note_status(const GwEvent<uint8_t>& event) {
    (void)gw_event_subscribe(event, "test", [name = event.name](const uint8_t& status) {
        note(std::string(name) + ' ' + std::to_string(status));
        return 0;
    });
}

TEST(SdkHandlers, LeaveTheRadiosTheirUpgrades) {
    GW_APP_CBS_S app;
    app.gw_upgrade_cb = [](const FW_UG_S& info) {
        note("app " + std::to_string(info.tp));
        return 0;
    };
    ASSERT_EQ(rori_iot_reg_gw_app_cb(app), 0);
    GW_IOT_CBS_S core;
    sdk_handlers_fill_iot_cbs(core);
    (void)gw_event_subscribe(GW_EVT_CTL_UPGRADE, "test", [](const FW_UG_S& info) {
        note("radio " + std::to_string(info.tp));
        return 0;
    });
    for (const uint8_t type : {0, 1, 8, 9}) {
        FW_UG_S info;
        info.tp = type;
        EXPECT_EQ(core.upgrade_cb(info), 0);
    }
    EXPECT_THAT(take_notes(),
                ElementsAre("radio 0", "app 0", "radio 1", "radio 8", "radio 9", "app 9"));

    ASSERT_EQ(rori_iot_reg_gw_app_cb({}), 0);
    EXPECT_EQ(core.upgrade_cb({}), OPRT_NOT_SUPPORTED);  // nobody took it
}

TEST(SdkHandlers, TellTheStatusOfTheLinks) {
    const auto tell = [](const char* link) {
        return [=](int status) { note(link + std::to_string(status)); };
    };
    ASSERT_EQ(rori_iot_sdk_reg_netstat_cb({}, tell("app "), tell("app ")), 0);
    note_status(GW_EVT_WIRED_STAT);
    note_status(GW_EVT_WIFI_STAT);

    for (const uint8_t status : {0, 1, 2}) EXPECT_EQ(sdk_world.wired_status(status), 0);
    EXPECT_THAT(take_notes(),
                ElementsAre("app 0", "stat.wired 0", "app 1", "stat.wired 1", "stat.wired 2"));

    const struct {
        uint8_t status;
        int app;
    } cases[] = {{0, 0}, {5, 5}, {6, 6}, {12, 6}, {13, 7}, {14, 5}, {15, 15}, {16, 6}};
    for (const auto& c : cases) {
        EXPECT_EQ(sdk_world.wifi_status(c.status), 0);
        EXPECT_THAT(take_notes(), ElementsAre("app " + std::to_string(c.app),
                                              "stat.wifi " + std::to_string(c.status)));
    }
}

TEST(SdkHandlers, AnswerHowTheGatewayIsConnected) {
    constexpr uint32_t CELLULAR = 4;
    constexpr char REQUEST[] = R"({"reqType":"gwNetStat"})";
    sdk_handlers_reg_requests();
    take_notes();
    const struct {
        uint32_t link;
        const char* ssid;
        int8_t rssi;
        const char* answer;
    } cases[] = {
        {NETMGR_LINK_WIRED, "", 99, R"({"reqType":"gwNetStat","connType":0})"},
        {NETMGR_LINK_WIFI, "Ho\"me", -61,
         R"({"reqType":"gwNetStat","connType":1,"wifiSsid":"Ho\"me","rssi":-61})"},
        {NETMGR_LINK_WIFI, "Home", 99,
         R"({"reqType":"gwNetStat","connType":1,"wifiSsid":"Home","rssi":-90})"},
        {CELLULAR, "", -55, R"({"reqType":"gwNetStat","connType":2,"rssi":-55})"},
        {CELLULAR, "", 99, R"({"reqType":"gwNetStat","connType":2,"rssi":-120})"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.answer);
        world.link.type = c.link;
        world.rssi = c.rssi;
        gw_cntl_update([&](GW_CNTL_S& gw) {
            gw.gw_wsm.ssid = c.ssid;
            return 0;
        });
        EXPECT_EQ(deliver_request(REQUEST), 0);
        EXPECT_THAT(take_notes(), ElementsAre(c.answer));
    }
    world.link.type = NETMGR_LINK_WIFI;
    EXPECT_EQ(deliver_request(REQUEST), -924) << "no name of the Wi-Fi";
    EXPECT_THAT(take_notes(), ElementsAre());
}

TEST(SdkHandlers, AskTheRadioHowWellItReceives) {
    sdk_handlers_reg_lqi_query();
    (void)gw_event_subscribe(GW_EVT_LQI_QUERY, "test", [](const GW_LQI_QUERY_S& query) {
        note(std::to_string(query.kind) + ' ' +
             json_string(cJSON_GetObjectItem(query.request, "z3_lqi"), "id"));
        return 0;
    });
    take_notes();
    EXPECT_EQ(deliver_request(R"({"reqType":"qryLQI","bt_lqi":{},"z3_lqi":{"id":"a"}})"), 0);
    EXPECT_EQ(deliver_request(R"({"reqType":"qryLQI","subg_lqi":{}})"), 0);
    EXPECT_EQ(deliver_request(R"({"reqType":"qryLQI"})"), -8);
    EXPECT_THAT(take_notes(), ElementsAre("0 a", "4 "));
}

}  // namespace
