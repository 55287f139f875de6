#include "components/rori_z3/layer_world.h"
#include "runtime/uni_codec.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

class Frames : public Layer {
protected:
    void SetUp() override { start(); }

    // Who got it; without the signs of life.
    std::string takers() {
        std::string text;
        for (const std::string& call : calls())
            if (!call.starts_with("heard")) text += (text.empty() ? "" : ", ") + call;
        return text;
    }

    std::string frame(uint16_t cluster, uint8_t cmd, const char* hex, uint16_t maker = 0,
                      const char* id = LAMP_ID) {
        host(FROM_HOST_E::frame,
             TY_APS_FRAME_S{.eui64 = eui(id),
                            .profileId = uint16_t(cluster == 0x0021 ? 0xA1E0 : 0x0104),
                            .clusterId = cluster,
                            .mfrCode = maker,
                            .cmdType = uint8_t(cmd == 0x0A ? Z3_CMD_GLOBAL : 0),
                            .cmdId = cmd,
                            .lastHopLqi = 77,
                            .data = uni_ascs_to_hex(hex)});
        return takers();
    }

    static SUBDEV_LINK_S link(const char* id) {
        SUBDEV_LINK_S link;
        subdev_link_get(id, link);
        return link;
    }
};

TEST_F(Frames, GoToWhoeverSpeaksTheirCluster) {
    constexpr uint32_t PRIVATE = 0x00100200, LOCK = 0x0D100900, BRIDGE = 0x00120600;
    add(std::string(LAMP_ID) + "-v-1A2B", 0x08120080);
    const struct {
        const char* what;
        uint32_t uddd;
        uint16_t cluster;
        uint8_t cmd;
        const char* hex;
        const char* takers;
        uint16_t maker = 0;
        uint32_t uddd2 = 0;
    } cases[] = {
        {"a report", LAMP_UDDD, 0x0006, 0x0A, "00001001", "decode 00001001"},
        {"no payload", LAMP_UDDD, 0x0500, 0x00, "", "decode "},
        {"battery", LAMP_UDDD, 0x0001, 0x0A, "", "battery"},
        {"abilities", LAMP_UDDD, 0xFC03, 0x00, "", "abilities"},
        {"plain Basic", LAMP_UDDD, 0x0000, 0x0A, "00802001", ""},
        {"a thermostat's error", 0x0600, 0x0000, 0x0A, "09802001", "decode 09802001"},
        {"its version", 0x0600, 0x0000, 0x0A, "01002001", ""},
        {"a maker's Basic", LAMP_UDDD, 0x0000, 0x0A, "01402001", "decode 01402001", 1},
        {"a maker's own numbers", LAMP_UDDD, 0x0006, 0x0A, "000010010240200300004203616263",
         "decode 02402003", 1},
        {"no other", LAMP_UDDD, 0x0006, 0x0A, "00001001", "", 1},
        {"a sleeper's interval", 0x01000001, 0x0000, 0x0A, "CFFF210500",
         R"(interval 60, meta a001000000000001 {\"subLowPowerHeartbeat\":60})", 1},
        {"blocks", LAMP_UDDD, 0xED00, 0x00, "", "blocks_up", 0, UDDD2_BIG_DATA},
        {"blocks of who can't", LAMP_UDDD, 0xED00, 0x00, "", "decode "},
        {"private of who can't", LAMP_UDDD, 0xEF00, 0x02, "01", "decode 01"},
        {"private", PRIVATE, 0xEF00, 0x02, "01", "private  01"},
        {"standard and reliable", 0x48200200, 0xEF00, 0x05, "0107",
         "reliable 0107, private  0107 #263"},
        {"an MCU's version", PRIVATE | UDDD_MCU_UPDATE, 0xEF00, 0x11, "01",
         "reliable 01, private  01"},
        {"an MCU's data", PRIVATE | UDDD_MCU_UPDATE, 0xEF00, 0x02, "01", "private  01"},
        {"encrypted", LOCK, 0xEF00, 0x02, "01", "reliable C1, private  C1 #0"},
        {"never encrypted", LOCK, 0xEF00, 0x40, "01", "reliable 01, private  01 #0"},
        {"weather", PRIVATE, 0xEF00, 0x60, "", "weather"},
        {"a child", BRIDGE, 0xEF00, 0x36, "011A2B07", "private -v-1A2B 07"},
        {"a new child", BRIDGE, 0xEF00, 0x36, "011A2C07", "child? 1 1A2C"},
        {"a cut child", BRIDGE, 0xEF00, 0x36, "01", ""},
    };
    for (const auto& c : cases) {
        add(LAMP_ID, c.uddd, c.uddd2);
        EXPECT_EQ(frame(c.cluster, c.cmd, c.hex, c.maker), c.takers) << c.what;
    }
    EXPECT_EQ(link(LAMP_ID).lqi, 77);

    add(LAMP_ID, LOCK);
    world_.reliable_result = 0;
    EXPECT_EQ(frame(0xEF00, 0x23, "01"), "reliable C1");
    world_.decode_result = -1;
    EXPECT_EQ(frame(0xEF00, 0x23, "01"), "");
    world_.script_result = 0;
    EXPECT_EQ(frame(0x0006, 0x0A, ""), "");
    world_.user_devices = {OTHER_ID};
    EXPECT_EQ(frame(0x0000, 0x0A, "", 0, OTHER_ID), "user_frame");
}

TEST_F(Frames, AResetIsRepeatedUntilTheDeviceConfirmsIt) {
    add(LAMP_ID, LAMP_UDDD | UDDD_RESET_CMD);
    subdev_link_update(LAMP_ID, [](SUBDEV_LINK_S& link) { link.reset_flag = true; });
    host(FROM_HOST_E::reset_result,
         TY_APS_FRAME_S{.eui64 = eui(LAMP_ID), .cmdId = 0xFF, .sendMode = 1});
    EXPECT_EQ(frame(0x0006, 0x0A, "01"), "reset 1");
    host(FROM_HOST_E::reset_result, TY_APS_FRAME_S{.eui64 = eui(LAMP_ID), .cmdId = 0xFF});
    EXPECT_EQ(frame(0x0006, 0x0A, "01"), "query a001000000000001, decode 01");
}

TEST_F(Frames, AGreenPowerPressCountsOnce) {
    constexpr char SWITCH_ID[] = "0000000012345678";
    add(LAMP_ID, LAMP_UDDD);
    const struct {
        uint32_t uddd;
        const char* hex;
        const char* takers;
    } steps[] = {
        {0x01230200,
         "00007856341207000000"
         "11FF",
         "dp 0000000012345678 3 0"},
        {0x01230200,
         "00007856341207000000"
         "11FF",
         ""},
        {0x01230200,
         "00007856341206000000"
         "2000",
         "dp 0000000012345678 1 0"},
        {0x01230200,
         "00007856341208000000"
         "11",
         ""},
        {0x01230200,
         "00007856341208000000"
         "1102AA",
         ""},
        {0x01230202,
         "00007856341208000000"
         "25FF",
         "dp 0000000012345678 1 1"},
        {0x01230202,
         "00007856341209000000"
         "26FF",
         ""},
        {0x01230201,
         "0200785634120000000001"
         "0A000000"
         "2FFF",
         "dp 0000000012345678 47 0"},
        {0x01230201,
         "020001000000000001A001"
         "0B000000"
         "E1FF",
         ""},  // names the lamp
        {0x01230201,
         "0000785634120A000000"
         "E1FF",
         "offline 0000000012345678, delete 0000000012345678"},
    };
    for (const auto& step : steps) {
        add(SWITCH_ID, step.uddd);
        EXPECT_EQ(frame(0x0021, 0, step.hex, 0, OTHER_ID), step.takers) << step.hex;
    }
}

TEST_F(Frames, SleepersThatWakeTogetherArePushedTogether) {
    add(LAMP_ID, 0x01000001);
    add(OTHER_ID, 0x01000001);
    frame(0xEE00, 0, "");
    pass_s(1);
    frame(0xEE00, 0, "", 0, OTHER_ID);
    pass_s(1);
    EXPECT_EQ(frame(0xEE00, 0, ""), "decode ");
    pass_s(1);
    EXPECT_EQ(takers(), "push a001000000000001, push a001000000000002");
}

TEST_F(Frames, ARemotesCommandIsReportedByAMember) {
    add(OTHER_ID, 0x00001200);
    add(LAMP_ID, LAMP_UDDD);
    world_.group_members = {OTHER_ID, LAMP_ID};
    const struct {
        uint16_t scene;
        uint16_t cluster;
        const char* zcl;
        const char* takers;
    } cases[] = {
        {0, 0x0006, "010701", "decode 00002001, group 20 0 4"},
        {0, 0x0006, "010702", ""},
        {0, 0x0006, "000701", ""},
        {0, 0x0006, "0502100701", ""},
        {0, 0x0008, "010700800500", "decode 00002080, group 20 0 4"},
        {0, 0x0008, "010700", ""},
        {0, 0x0008, "01070180", ""},
        {0, 0x0300, "01070080", ""},
        {5, 0x0005, "", "group 23 5 0"},
    };
    for (const auto& c : cases) {
        host(FROM_HOST_E::group_scene,
             Z3_GROUP_SCENE_S{23, c.scene, c.cluster, uni_ascs_to_hex(c.zcl)});
        EXPECT_EQ(takers(), c.takers) << c.zcl;
    }
}

TEST_F(Frames, ADeviceThatLeavesGoesOfflineOrIsUnbound) {
    add(LAMP_ID, 0x04020600, UDDD2_BCAST_GRP_DEL);
    for (const int seconds : {1, 6, 0}) {
        host(FROM_HOST_E::left, Z3_LEFT_S{LAMP_ID});
        pass_s(seconds);
    }
    const TEXTS told = calls();
    EXPECT_THAT(told, testing::Contains("offline a001000000000001"));
    EXPECT_THAT(told, testing::Contains("log a001000000000001 1000").Times(2));
    EXPECT_THAT(told, testing::Not(testing::Contains("unbind a001000000000001")));

    host(FROM_HOST_E::leave, TY_APS_FRAME_S{.eui64 = eui(LAMP_ID)});
    EXPECT_EQ(takers(),
              "ungroup, forget_key, forget_interval, unbind a001000000000001, unbind_children");
}

TEST_F(Frames, RoutesAndLogsReachTheirRecords) {
    add(LAMP_ID, LAMP_UDDD);
    add(OTHER_ID, LAMP_UDDD);
    host(FROM_HOST_E::link_quality, Z3_LINK_QUALITY_S{LAMP_ID, -60, 200, 0x1111, 0});
    host(FROM_HOST_E::route, Z3_ROUTE_S{0xFF, 1, {{LAMP_ID, 0x1111}, {OTHER_ID, 0x2222}, {}}});
    EXPECT_EQ(link(LAMP_ID).rssi, -60);
    EXPECT_EQ(link(LAMP_ID).parent_id, OTHER_ID);
    EXPECT_EQ(link(LAMP_ID).parent_node_id, 0x2222);
    EXPECT_EQ(link(OTHER_ID).parent_id, "");
    EXPECT_EQ(takers(), "lqi 1 a001000000000001 200, lqi 3 a001000000000002 0, lqi 5 z3_gw");

    Z3_DEVICE_LOG_S log = {LAMP_ID};
    for (int32_t code = 1; code <= 20; ++code) log.records.push_back({0, code});
    host(FROM_HOST_E::device_log, log);
    const TEXTS written = calls();
    ASSERT_EQ(written.size(), 15U);
    EXPECT_EQ(written[13], "log  14");
    EXPECT_EQ(written[14], "log a001000000000001 15");
}

}  // namespace
