/*
 * Makes the layer's outgoing requests and compares what reaches the played world: messages to the
 * host, frames to devices, and notes of what the neighbours were told. Each test begins with a
 * started layer and an active gateway. calls(), sent() and messages() give only what is new since
 * they were last read, so the order of the checks matters.
 */
#include "rori_z3/network/requests.h"

#include "components/rori_z3/layer_world.h"
#include "gw_cntl/gw_cntl.h"
#include "rori_z3/command/window.h"
#include "rori_z3/groups/remote_groups.h"
#include "rori_z3/radio/radio.h"
#include "runtime/json_ptr.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_time.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

class Requests : public Layer {
protected:
    void SetUp() override {
        start();
        set_gw_active_stat(GW_STAT_ACTIVE);
    }

    // Settles first, as a request may return before its frame is out. sent_frame() stands for
    // exactly one message, so a second one would show up here too.
    std::string payload() {
        settle();
        return uni_hex_to_ascs(sent_frame().data);
    }
};

TEST_F(Requests, TheChannelIsPostedUntilTheCloudHasIt) {
    const std::string post =
        R"(post rori.device.meta.save {"metas":"{\"zigChannel\":15,\"zigBleSubEnable\":true}"})";
    world_.net_stat = 1;
    host(FROM_HOST_E::network_info, TAL_ZG_NWK_INFO_S{.channel = 15});
    pass_s(4);
    calls();
    world_.net_stat = 2;
    world_.cloud_result = -2050;
    pass_s(3 + 6 + 11);
    EXPECT_THAT(calls(), ElementsAre(post, post));
    world_.cloud_result = 0;
    // The first post that succeeds ends the repeating: one in 100 s, after two refused ones in 20
    // s.
    pass_s(100);
    EXPECT_THAT(calls(), ElementsAre(post));
}

TEST_F(Requests, ChannelsAndRoutes) {
    EXPECT_EQ(rori_z3_set_channel(27), -2);
    EXPECT_EQ(rori_z3_set_channel(26), 0);
    EXPECT_THAT(sent(), ElementsAre("22:26", "23:0"));

    EXPECT_EQ(rori_z3_set_channel_limited(20), 0);
    pass_s(5);
    // The change to channel 20 is still under way after 5 s, so a second one is refused and sends
    // nothing. Once the host reports channel 20, the next is taken.
    EXPECT_EQ(rori_z3_set_channel_limited(20), -1);
    host(FROM_HOST_E::network_info, TAL_ZG_NWK_INFO_S{.channel = 20});
    pass_s(1);
    EXPECT_EQ(rori_z3_set_channel_limited(21), 0);
    EXPECT_THAT(sent(), ElementsAre("1:0", "1:0"));

    EXPECT_EQ(rori_z3_GetZ3RouteTable("", Z3_ROUTE_ONE), -2);
    EXPECT_EQ(rori_z3_GetZ3RouteTable("", Z3_ROUTE_ALL), 0);
    rori_z3_PermitJoin(0, true, 60);
    EXPECT_EQ(rori_z3_GetZ3RouteTableNodesEui64Info(), -4);
    EXPECT_THAT(sent(), ElementsAre("20f3:2", "2:60"));
}

TEST_F(Requests, ThePowerIsTheCountrysUnlessItIsForced) {
    const struct {
        const char* country;
        const char* region;
        int8_t forced;
        TEXTS sent;
    } cases[] = {
        {"US", "", 0, {"20f1:18"}},  {"", "ay", 0, {"20f1:19"}},   {"DE", "AY", 0, {}},
        {"US", "", 20, {"300b:20"}}, {"US", "", -5, {"300b:251"}}, {"US", "", 21, {"20f1:18"}},
    };
    // The region counts where the country is empty. A forced power has a message of its own, with
    // -5 as the byte 256 - 5 = 251; 0 forces nothing, and 21 is passed over for the country's 18.
    for (const auto& c : cases) {
        gw_cntl_update([&](GW_CNTL_S& gw) {
            gw.gw_bi.country_code = c.country;
            gw.gw_wsm.region = c.region;
            return 0;
        });
        world_.forced_power = c.forced;
        rori_z3_set_tx_power_by_country();
        settle();
        EXPECT_EQ(sent(), c.sent) << c.country << ' ' << int(c.forced);
    }
    world_.forced_power = 0;
    EXPECT_EQ(rori_z3_set_force_tx_power(0), 0);
    settle();
    // The country is still US from the last case, so its 18 follows the forced 0.
    EXPECT_THAT(sent(), ElementsAre("300b:0", "20f1:18"));
}

TEST_F(Requests, OnlySixteenFsRebootAllDevices) {
    for (const TEXTS& ids : {TEXTS{}, {""}, {LAMP_ID, "FFFF"}, TEXTS(9, LAMP_ID)})
        EXPECT_EQ(rori_z3_subdev_reboot(ids), -2);
    EXPECT_EQ(rori_z3_subdev_reboot(TEXTS{LAMP_ID, OTHER_ID}), 0);
    EXPECT_EQ(payload(), "A001000000000001A001000000000002");
    // The sixteen Fs replace the whole list even from second place.
    EXPECT_EQ(rori_z3_subdev_reboot(TEXTS{LAMP_ID, "FFFFFFFFFFFFFFFF"}), 0);
    EXPECT_EQ(payload(), "FFFFFFFFFFFFFFFF");
    world_.sends_fail = true;
    EXPECT_EQ(rori_z3_subdev_reboot(TEXTS{LAMP_ID}), -1);
}

TEST_F(Requests, ARemoteLearnsItsGroups) {
    const std::string entry = R"({"localId":"258","order":3})";
    const auto relation = [&](const std::string& id, const std::string& first, int more) {
        std::string json = R"({"nodeId":")" + id + R"(","locals":[)" + first;
        for (int i = 0; i < more; ++i) json += ',' + entry;
        return rori_z3_local_group_relation_handle(
            JSON_PTR(cJSON_Parse((json + "]}").c_str())).get());
    };
    EXPECT_EQ(relation("a00100000000000x", entry, 0), -8);
    EXPECT_EQ(relation(LAMP_ID, "", 0), -8);
    EXPECT_EQ(relation(LAMP_ID, R"({"localId":"70000","order":1})", 0), -8);
    // The entry and 20 more make 21, one too many. With 19 more there are 20, and the frame has a
    // count byte and three bytes for each group: 1 + 20 * 3 = 61.
    EXPECT_EQ(relation(LAMP_ID, entry, 20), -8);
    EXPECT_EQ(relation(LAMP_ID, entry, 19), 0);
    EXPECT_THAT(payload(), SizeIs(2 * 61));

    world_.cloud_answer = R"({"locals":[)" + entry + "]}";
    EXPECT_EQ(rori_z3_remote_group_relation_req(LAMP_ID), 0);
    // Count 1, then group 258 = 0x0102 with its low byte first, then order 3.
    EXPECT_EQ(payload(), "01020103");
}

TEST_F(Requests, AnInstallerSetsCompositeScenes) {
    const Z3_PANEL_SCENE_S scenes[] = {{1, "258", "3", "Evening"}, {2, "4", "5", "A"}};
    EXPECT_EQ(rori_engineer_composite_sce_set(LAMP_ID, scenes, 101), -1);
    add(LAMP_ID, 0x0800);
    EXPECT_EQ(rori_engineer_composite_sce_set(LAMP_ID, scenes, 101), 0);
    // Three numbers of four bytes, high byte first (258 is 00000102), then five bytes of name:
    // "Evening" is cut to "Eveni", and "A" is filled up with zeros.
    EXPECT_THAT(calls(), ElementsAre("panel 101 0000000100000102000000034576656E69",
                                     "panel 101 0000000200000004000000054100000000"));
}

TEST_F(Requests, AUsersFrameIsSentWholeOrNotAtAll) {
    const std::string head =
        R"({"mac":"a001000000000001","privatetype":1,"desep":"0b","cluster":"0008")";
    for (const std::string& rest :
         {std::string(R"(,"payload":""})"), std::string(R"(,"cmd":"4","payload":"8"})"),
          R"(,"cmd":"4","payload":")" + std::string(258, '0') + R"("})"})
        gw_user_cmd_send(head + rest);
    // sent_frame() below expects a single message, so it also shows that the three bad payloads
    // (empty, half a byte, 129 bytes) sent nothing.
    gw_user_cmd_send(head + R"(,"cmd":"4","payload":"8005"})");
    const TY_APS_FRAME_S frame = sent_frame();
    EXPECT_EQ(std::tuple(frame.dstEp, frame.clusterId, frame.cmdType, frame.cmdId),
              std::tuple(11, 8, 2, 4));
    EXPECT_THAT(frame.data, ElementsAre(0x80, 0x05));
}

TEST_F(Requests, TheHostGetsTheTimeOnceItIsKnown) {
    host(FROM_HOST_E::time_request);
    uni_set_time_zone("+01:00");
    uni_time_set(1'500'000'000, true);
    host(FROM_HOST_E::time_request);
    EXPECT_THAT(sent(), ElementsAre("13:3600"));

    uni_time_set(1'746'684'800, true);
    host(FROM_HOST_E::time_request);
    Z3_TIME_S time;
    ASSERT_TRUE(host_decode(messages().at(0).payload, time));
    // From 1970 to 2000 are 946684800 s, which leaves 800000000. local_time adds the zone's 3600
    // to that, while uni_time is 28800 less than local_time.
    EXPECT_EQ(std::tuple(time.uni_time, time.local_time, time.posix_time, time.zone_s),
              std::tuple(799'974'800U, 800'003'600U, 1'746'684'800U, 3600));
}

TEST_F(Requests, TheNetworkKeyGoesToTheCloudAndNotIntoTheLog) {
    tal_log_set_level(LOG_LEVEL_TRACE);
    tal_log_add_output_term("def_output", [](std::string_view line) {
        if (line.find("nwkkey") != line.npos) note("%s", line.data());
    });
    host(FROM_HOST_E::debug_network_info,
         TAL_ZG_NWK_INFO_S{
             .panId = 0x12, .extendedPanId = "0102", .nwk_key = {0xAB, 0xCD, 0xEF}, .channel = 15});
    EXPECT_THAT(
        calls(),
        ElementsAre(
            testing::AllOf(HasSubstr("rpt netWorkKey"), Not(HasSubstr("abcdef"))),
            "upload "
            "zigChannel:15,panId:0x0012,expanId:0102,nwkkey:abcdef00000000000000000000000000"));
}

}  // namespace
