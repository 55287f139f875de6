// Reports in, commands out, and who is online.
#include "components/svc_ctrl_center/mirror_fixture.h"
#include "gw_cntl/gw_event.h"
#include "runtime/uni_time.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/traffic/online.h"

namespace {

using Reports = SyncedMirror;
using Online = SyncedMirror;
using Commands = SyncedMirror;

constexpr char LAMP_ON[] = R"(GW {"dps":{"1":true},"cid":"n1","t":1800000000})";
constexpr char LAMP_OFF[] = R"(GW {"dps":{"1":false},"cid":"n1","t":1800000000})";

std::string lan(const std::string& command) {
    return "lan " + command;
}
std::string mqtt(const std::string& command) {
    return "mqtt " + command;
}

void change(const std::string& id, const TY_CTRL_DEV_CHANGE_CB& how) {
    ASSERT_EQ(rori_ctrl_dev_update(id, how), 0);
}

TEST_F(Reports, AreToldInBothTerms) {
    const struct {
        const char* from;
        const char* data;
        LINES events = {};
    } cases[] = {
        {"WIFI", R"({"dps":{"2":500}})", {"dp- WIFI level=500", "cst_dp- WIFI 2=500"}},
        {"WIFI", R"({"dps":{"2":500}})", {"dp- WIFI level=500", "cst_dp- WIFI 2=500"}},
        {"WIFI",
         R"({"dps":{"9":1,"x":1,"1":"on","2":null,"4":"turbo"}})",
         {"dp- WIFI speed=turbo", "cst_dp- WIFI 4=turbo"}},
        {"WIFI", R"({"dps":{"5":3,"6":"AQI="},"cid":"WIFI"})", {"raw_dp- WIFI bytes=AQI="}},
        {"WIFI", R"({"dps":[]})"},
        {"GW",
         R"({"cid":"n2","dps":{"1":true,"2":false}})",
         {"dp- PAIR switch_1=true switch_2=false", "dev_shortcut_report PAIR true",
          "cst_dp- PAIR 1=true 2=false"}},
        {"GW",
         R"({"cid":"n2","dps":{"1":false}})",
         {"dp- PAIR switch_1=false", "dev_shortcut_report PAIR false", "cst_dp- PAIR 1=false"}},
        {"GW", R"({"cid":"n1","mbid":"10010","dps":{"1":true}})"},
        {"WIFI", R"({"cid":"n1","dps":{"1":true}})"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.data);
        ASSERT_TRUE(played_from(c.from, 4, c.data));
        EXPECT_EQ(settled_events(), c.events);
    }
    EXPECT_EQ(value_of("LAMP", 1), OFF);
    const TY_CTRL_CENTER_DEV_S view = rori_ctrl_center_get_dev("WIFI").value();
    EXPECT_EQ(std::tie(view.dps.at(1).value, view.dps[1].prop.range.max),
              std::tuple(TY_CTRL_DP_VALUE(500), 1000));
    EXPECT_EQ(view.dps.at(2).value, TY_CTRL_DP_VALUE(std::string()));
    EXPECT_EQ(rori_ctrl_center_get_dev_custom("WIFI").value().dps.size(), 4u);
}

TEST_F(Reports, OverTheLanAreToldOnlyWhenTheyAreNews) {
    played.lan_report("GW", R"({"cid":"n1","dps":{"1":false}})");
    EXPECT_THAT(settled_events(), IsEmpty());
    played.lan_answer("WIFI", R"({"dps":{"1":false}})");  // its first value
    EXPECT_THAT(settled_events(), Contains("dp- WIFI switch=false asked"));
    played.lan_answer("WIFI", R"({"dps":{"1":false,"2":7}})");
    EXPECT_THAT(settled_events(), ElementsAre("dp- WIFI level=7 asked", "cst_dp- WIFI 2=7"));
    played.lan_report("WIFI", "no JSON");
    EXPECT_THAT(settled_events(), IsEmpty());
}

TEST_F(Reports, FollowAChangedSchema) {
    played_from("WIFI", 4, R"({"dps":{"1":true,"2":5}})");
    played_settle();
    const JSON_PTR schema = ctrl_parse(
        R"([{"id":2,"mode":"rw","type":"obj","trigger":"direct","property":{"type":"bool"}},)"
        R"({"id":1,"mode":"rw","type":"obj","property":{"type":"bool"}}])");
    ASSERT_EQ(__parse_single_schema("all", schema.get()), 0);
    EXPECT_EQ(value_of("WIFI", 1), ON);
    EXPECT_EQ(value_of("WIFI", 2), TY_CTRL_DP_VALUE());
    played_events();
    for (int i = 0; i < 2; i++) played.lan_report("WIFI", R"({"dps":{"2":true}})");
    EXPECT_THAT(settled_events(), ElementsAre("cst_dp- WIFI 2=true", "cst_dp- WIFI 2=true"));
}

TEST_F(Reports, OfAStoredGroupComeOnItsOwnTopic) {
    ctrl_dev_put("$G_12", "light", [](RORI_DEV_DATA_S& dev) {
        dev.type = TY_CTRL_DEV_TYPE_GROUP;
        dev.local_key = PLAYED_KEY;
        dev.pv = "2.3";
    });
    ASSERT_TRUE(played_sync());
    played_events();
    ASSERT_TRUE(played_message("m/dg/12", 4, R"({"dps":{"1":true}})"));
    EXPECT_THAT(settled_events(),
                ElementsAre("dp- $G_12 switch_led=true", "dev_shortcut_report $G_12 true",
                            "cst_dp- $G_12 1=true"));
    EXPECT_EQ(switch_to("$G_12", "switch_led", false), 0);
    EXPECT_THAT(played_sends(), IsEmpty());
}

TEST_F(Reports, OfThePanelsOwnDevicesNeedNoCloud) {
    change("LAMP", [](RORI_DEV_DATA_S& dev) { dev.communicate = "PANEL"; });
    ASSERT_TRUE(played.own_reports.want_data);
    played.own_reports.dp_rept_post_cb(-916, {.dev_id = "n1", .data = R"({"1":true})"});
    played.own_reports.dp_rept_post_cb(0, {.data = R"({"2":7})"});
    played.own_reports.dp_rept_post_cb(0, {.type = T_RAW_REPT, .data = R"({"6":"AQI="})"});
    played_from("PANEL", 4, R"({"cid":"n1","dps":{"1":true}})");  // the cloud's copy
    EXPECT_THAT(settled_events(),
                ElementsAre("dp- LAMP switch_led=true", "dev_shortcut_report LAMP true",
                            "cst_dp- LAMP 1=true", "dp- PANEL level=7", "cst_dp- PANEL 2=7"));

    played.own_sub_device = 0;
    const GW_DEV_STAT_S stat = {"n1", 0};
    ASSERT_EQ(gw_event_publish(GW_EVT_DEV_ONLINE, stat), 0);
    played_from("PANEL", 25, R"({"online":["n1"]})");  // the panel knows better
    EXPECT_THAT(settled_events(), ElementsAre("dev_online_update LAMP false"));
}

TEST_F(Online, FollowsFromThreeCodesAndTheConnection) {
    clock_stop();  // so that no connect leads to a sync
    change("LAMP", [](RORI_DEV_DATA_S& dev) { dev.communicate = "PANEL"; });
    const struct {
        const char* id;
        bool connected;
        uint8_t cloud, lan, local;
        bool online;
    } cases[] = {
        {"WIFI", true, 1, 2, 0, false}, {"WIFI", true, 2, 1, 1, true},
        {"WIFI", true, 0, 2, 0, true},  {"WIFI", true, 0, 0, 0, false},
        {"WIFI", true, 0, 3, 0, true},  {"WIFI", true, 3, 1, 0, false},
        {"WIFI", false, 1, 2, 0, true}, {"WIFI", false, 1, 3, 0, false},
        {"LAMP", true, 2, 2, 1, false}, {"LAMP", true, 1, 1, 2, true},
        {"LAMP", true, 1, 0, 3, false}, {"LAMP", true, 0, 0, 3, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        played_connect(c.connected);
        for (const auto& [channel, code] : {std::pair{CTRL_CHANNEL_CLOUD, c.cloud},
                                            {CTRL_CHANNEL_LAN, c.lan},
                                            {CTRL_CHANNEL_LOCAL, c.local}})
            for (const uint8_t step : {uint8_t{0}, code})
                rori_ctrl_recv_dev_lan_online(
                    {channel, c.id, TY_CTRL_ONLINE_CODE_E(step), CTRL_ONLINE_MQ_NOTICE});
        played_settle();
        EXPECT_EQ(rori_ctrl_get_dev_online_stat(c.id), c.online);
    }
}

TEST_F(Online, SubDevicesGoWithTheirGatewayAndReturnWithIt) {
    played_answer("device.get", device_json("GW", "gateway"));
    played_answer("sub.devices.get",
                  list_json({device_json("LAMP", "light", "n1"),
                             device_json("PAIR", "pair", "n2", "{}", R"("cloudOnline":false)")}));
    for (const bool report_first : {false, true}) {
        SCOPED_TRACE(report_first);
        played_from("GW", 1, R"({"devId":"GW","online":false})");
        EXPECT_THAT(settled_events(),
                    ElementsAre("dev_online_update LAMP false", "dev_online_update PAIR false",
                                "dev_online_update GW false"));
        if (report_first) played_from("GW", 4, R"({"dps":{"1":true}})");
        played_from("GW", 1, R"({"devId":"GW","online":true})");
        EXPECT_THAT(settled_events(), Contains("dev_online_update LAMP true"));
        EXPECT_FALSE(rori_ctrl_get_dev_online_stat("PAIR"));
        EXPECT_THAT(played_requests(), Contains("sub.devices.get").Times(1));
    }
}

TEST_F(Online, WithoutTheCloudTheLanDecides) {
    played_connect(false);
    EXPECT_THAT(settled_events(), Contains("dev_online_update WIFI false"));
    played.lan_list = {"GW"};
    played.lan_available("GW", true);
    EXPECT_THAT(settled_events(),
                ElementsAre("dev_online_update GW true", "dev_online_update LAMP true",
                            "dev_online_update PAIR true"));
    EXPECT_THAT(played.lan_queries, ElementsAre("GW/", "GW/n1", "GW/n2"));
    played.lan_available("GW", true);  // again after a short loss
    EXPECT_THAT(settled_events(), IsEmpty());
    EXPECT_EQ(played.lan_queries.size(), 6u);
    played.lan_sub_devices("GW", {"n1"}, {"n2", "n9"});
    EXPECT_THAT(settled_events(), ElementsAre("dev_online_update PAIR false"));
    EXPECT_EQ(played.lan_queries.back(), "GW/n1") << "it may have been switched meanwhile";
    played.lan_answer("GW", R"({"cid":"n2","dps":{"1":true}})");  // which was under way
    played_settle();
    EXPECT_FALSE(rori_ctrl_get_dev_online_stat("PAIR"));
    played.lan_available("GW", false);
    played_settle();
    EXPECT_FALSE(rori_ctrl_get_dev_online_stat("LAMP"));
}

TEST_F(Online, TheLanCountsAlsoWhenItWasThereBeforeTheSync) {
    played.lan_list = {"GW"};
    ASSERT_TRUE(played_sync());
    EXPECT_THAT(played.lan_queries, ElementsAre("GW/", "GW/n1", "GW/n2")) << "the cloud may lag";
    played_connect(false);
    EXPECT_THAT(settled_events(), Contains("dev_online_update WIFI false"));
    EXPECT_TRUE(rori_ctrl_get_dev_online_stat("GW") && rori_ctrl_get_dev_online_stat("LAMP"));
}

TEST_F(Commands, TakeTheShortestRoad) {
    clock_stop();
    uni_time_set(1800000000, true);
    played.lan_list = {"PANEL", "GW"};
    const TY_CTRL_CUSTOM_DP_S quote = {3, PROP_STR, std::string(R"(a","1":true)")};
    const TY_CTRL_STD_DP_S on = {"switch_led", PROP_BOOL, true};
    EXPECT_EQ(switch_to("PANEL", "switch", true), 0);
    EXPECT_EQ(rori_ctrl_center_send_custom_dp_async("WIFI", {&quote, 1}), 0);
    EXPECT_EQ(rori_ctrl_center_send_raw_dp("PAIR", {"bytes", "AQI="}), 0);
    EXPECT_EQ(rori_ctrl_shortcut_switch_send("PAIR", true), 0);
    EXPECT_EQ(rori_ctrl_send_dev_dp_async("LAMP", "10010", {&on, 1}), 0);
    EXPECT_THAT(
        played_sends(),
        ElementsAre(
            R"(local {"dps":{"1":true},"devId":"PANEL"})",
            R"(mqtt WIFI {"dps":{"3":"a\",\"1\":true"},"devId":"WIFI"})",
            R"(lan GW {"dps":{"6":"AQI="},"cid":"n2","t":1800000000})",
            R"(lan GW {"dps":{"1":true,"2":true},"cid":"n2","t":1800000000})",
            R"(lan GW {"dps":{"1":true},"cid":"n1","mbid":"10010","ctype":2,"t":1800000000})"));
    EXPECT_THAT(played_log(), Not(HasSubstr("AQI=")));  // it may be a lock's password

    const TY_CTRL_CUSTOM_DP_S wrong = {2, PROP_BOOL, true};
    EXPECT_EQ(rori_ctrl_center_send_custom_dp_async("WIFI", {&wrong, 1}), -945);
    EXPECT_EQ(rori_ctrl_center_send_raw_dp("WIFI", {"text", "AQI="}), -1);
    EXPECT_EQ(rori_ctrl_shortcut_switch_send("WIFI", true), -1);
    EXPECT_EQ(rori_ctrl_shortcut_switch_send("NOBODY", true), -1);
    EXPECT_EQ(switch_to("LAMP", "unknown", true), -1);
    played_connect(false);
    EXPECT_EQ(rori_ctrl_center_send_custom_dp_async("WIFI", {&quote, 1}), -916);
    EXPECT_THAT(played_sends(), IsEmpty());
}

TEST_F(Commands, OfADeviceThatNeverReportsAreItsState) {
    change("LAMP", [](RORI_DEV_DATA_S& dev) { dev.comm_modes = TY_CTRL_COMM_NO_REPORT; });
    ASSERT_EQ(switch_to("LAMP", "switch_led", true), 0);
    EXPECT_THAT(settled_events(), Contains("dp- LAMP switch_led=true"));
}

class Resend : public SyncedMirror {
protected:
    void SetUp() override {
        SyncedMirror::SetUp();
        clock_stop();
        uni_time_set(1800000000, true);
        played.lan_list = {"GW"};
    }

    static void lamp(bool on) { ASSERT_EQ(switch_to("LAMP", "switch_led", on), 0); }
    static LINES sent_within(int64_t ms) {
        played_settle_frames();
        clock_pass(ms);
        played_settle_frames();
        return played_sends();
    }
};

TEST_F(Resend, GoesThroughTheCloudOnceAfterASecond) {
    played.on_lan_send = [] { return -14; };
    lamp(true);
    EXPECT_THAT(sent_within(600), ElementsAre(lan(LAMP_ON)));
    ASSERT_EQ(switch_to("PAIR", "switch_1", true), 0);
    played_sends();
    played.lan_report("GW", R"({"dps":{"1":true}})");  // the gateway's own
    played.lan_report("GW", R"({"cid":"n1","dps":{"1":false}})");
    EXPECT_THAT(sent_within(399), IsEmpty());
    EXPECT_THAT(sent_within(1), ElementsAre(mqtt(LAMP_ON)));
    EXPECT_THAT(sent_within(600),
                ElementsAre(R"(mqtt GW {"dps":{"1":true},"cid":"n2","t":1800000000})"));
    EXPECT_THAT(sent_within(5000), IsEmpty());
}

TEST_F(Resend, IsConfirmedAlsoByAReportInsideTheSend) {
    played.on_lan_send = [] {
        played.lan_report("GW", R"({"cid":"n1","dps":{"1":true}})");
        played_settle_frames();
        return 0;
    };
    lamp(true);
    EXPECT_THAT(sent_within(5000), ElementsAre(lan(LAMP_ON)));
}

TEST_F(Resend, IsConfirmedByAnAnswerOnlyIfThatHasAllValues) {
    for (const std::string other : {"false", "true"}) {
        ASSERT_EQ(rori_ctrl_shortcut_switch_send("PAIR", true), 0);
        played.lan_answer("GW", R"({"cid":"n2","dps":{"1":true,"2":)" + other + "}}");
        EXPECT_EQ(sent_within(5000).size(), other == "true" ? 1u : 2u);
    }
}

// A device answers raw bytes with others.
TEST_F(Resend, OfATextIsConfirmedByAnyReportOfIt) {
    ASSERT_EQ(rori_ctrl_center_send_raw_dp("PAIR", {"bytes", "AQI="}), 0);
    played.lan_report("GW", R"({"cid":"n2","dps":{"6":"AAE="}})");
    played_sends();
    EXPECT_THAT(sent_within(5000), IsEmpty());
}

TEST_F(Resend, NeverBringsBackAnOlderValue) {
    lamp(true);
    lamp(false);
    EXPECT_THAT(sent_within(1000), ElementsAre(lan(LAMP_ON), lan(LAMP_OFF), mqtt(LAMP_OFF)));

    ASSERT_EQ(rori_ctrl_shortcut_switch_send("PAIR", true), 0);
    played.lan_list = {};
    ASSERT_EQ(switch_to("PAIR", "switch_1", false), 0);
    played_sends();
    EXPECT_THAT(sent_within(1000),
                ElementsAre(R"(mqtt GW {"dps":{"2":true},"cid":"n2","t":1800000001})"));
}

}  // namespace
