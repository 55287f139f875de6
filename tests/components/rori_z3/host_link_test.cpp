#include "rori_z3/host_link.h"

#include "components/rori_z3/layer_world.h"
#include "rori_z3/models/endpoints.h"
#include "runtime/uni_codec.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tests/mutator.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using HostLink = Layer;

TEST_F(HostLink, EachFrameCostsItsPause) {
    start();
    add(LAMP_ID, LAMP_UDDD);
    add(OTHER_ID, LAMP_UDDD, UDDD2_BIG_DATA);
    const EUI64 lamp = eui(LAMP_ID), big = eui(OTHER_ID), unknown = {9};
    const auto bytes = [](size_t count) { return std::vector<uint8_t>(count); };
    const struct {
        const char* what;
        TY_APS_FRAME_S frame;
        int ret;
        uint32_t pause_ms;  // 0: nothing is sent
        int interval_ms = -1;
    } cases[] = {
        {"to a device", {}, 0, 100},
        {"a block", {.clusterId = 0xED00}, 0, 20},
        {"to a group", {.sendMode = Z3_SEND_GROUP}, 0, 280},
        {"to all", {.broadcast = true}, 0, 280},
        {"the user's interval", {.sendMode = Z3_SEND_GROUP}, 0, 50, 50},
        {"short, unknown device", {.eui64 = unknown, .data = bytes(66)}, 0, 100},
        {"long, unknown device", {.eui64 = unknown, .data = bytes(67)}, -1, 0},
        {"the longest", {.eui64 = lamp, .data = bytes(1136)}, 0, 100},
        {"too long", {.eui64 = lamp, .data = bytes(1137)}, -1, 0},
        {"by blocks", {.eui64 = big, .data = bytes(2000)}, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        world_.scene_interval_ms = c.interval_ms;
        paused_ms = 0;
        EXPECT_EQ(rori_z3_send_zcl(c.frame), c.ret);
        EXPECT_EQ(paused_ms, c.pause_ms);
        EXPECT_EQ(sent().size(), c.pause_ms ? 1U : 0U);
    }
    EXPECT_THAT(calls(), ElementsAre("blocks_down"));
}

TEST_F(HostLink, ASharedThreadLeavesThePausesToTheLayersOwn) {
    start();
    paused_ms = 0;
    {
        const Z3NoPause no_pause;
        EXPECT_EQ(rori_z3_send_zcl({.sendMode = Z3_SEND_GROUP}), 0);
        EXPECT_EQ(rori_z3_MsgSendTo(host_msg(TO_HOST_E::delete_device, Z3_DELETE_S{LAMP_ID})), 0);
    }
    EXPECT_EQ(paused_ms, 0U);
    settle();
    EXPECT_EQ(sent().size(), 2U);
    EXPECT_EQ(rori_z3_send_zcl({}), 0);
    EXPECT_EQ(paused_ms, 100U);
}

TEST_F(HostLink, ADpChoosesEndpointAndGroup) {
    start();
    TY_APS_FRAME_S frame = {.groupId = 20, .sendMode = Z3_SEND_GROUP};
    EXPECT_EQ(rori_z3_grp_ctrl_send(3, frame), 0);
    const TY_APS_FRAME_S got = sent_frame();
    EXPECT_EQ(got.dstEp, 3);
    EXPECT_EQ(got.groupId, 22);
    EXPECT_EQ(frame.groupId, 20);
    EXPECT_EQ(rori_z3_grp_ctrl_send(4, frame), -1);
    EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(HostLink, NoFrameIsLostBehindTheNetworksNews) {
    start();
    add(LAMP_ID, LAMP_UDDD);
    host_says(host_msg(FROM_HOST_E::network_info, TAL_ZG_NWK_INFO_S{.channel = 15}));
    TEXTS wanted;
    for (uint8_t i = 0; i < 200; ++i) {
        host_says(host_msg(FROM_HOST_E::frame,
                           TY_APS_FRAME_S{.eui64 = eui(LAMP_ID), .clusterId = 6, .data = {i}}));
        char line[16];
        snprintf(line, sizeof line, "decode %02X", i);
        wanted.insert(wanted.end(), {std::string("heard ") + LAMP_ID, line});
    }
    settle();
    EXPECT_EQ(calls(), wanted);
    pass_s(1);
    EXPECT_THAT(calls(), ElementsAre("broadcast"));
}

// The fixture fails a handler that sleeps or sends on the receive thread.
TEST_F(HostLink, EveryMessageMayBeCutOrFullOfNonsense) {
    start();
    add(LAMP_ID, 0x03B00200);
    tal_log_set_level(LOG_LEVEL_TRACE);  // the lines are made, and not shown
    tal_log_add_output_term("def_output", [](std::string_view) {});
    std::vector<uint32_t> types = {0x14,   0x18,   0x2010, 0x2013, 0x20F2, 0x20F3,
                                   0x20F4, 0x3003, 0x300C, 0xFF01, 0xFF02};
    for (uint32_t type = 0x1000; type <= 0x1027; ++type) types.push_back(type);
    const EUI64 lamp = eui(LAMP_ID);
    for (const uint32_t type : types)
        for (const uint8_t fill : {0x00, 0x01, 0x14, 0x3B, 0x64, 0xFF})
            for (const size_t size : {0, 1, 8, 13, 63, 64, 1131, 1200}) {
                std::vector<uint8_t> payload(size, fill);
                host_says({type, payload});
                if (size < 17) continue;
                std::ranges::copy(lamp, payload.begin());
                host_says({type, payload});
                std::ranges::copy(LAMP_ID, payload.begin());
                host_says({type, payload});
                settle();
            }
    settle();
    calls();
    host(FROM_HOST_E::link_check, Z3_VERSION_S{"1.0.10"});
    EXPECT_THAT(calls(), ElementsAre("connected"));
}

TEST_F(HostLink, SurvivesSpoiltInput) {
    start();
    const EUI64 lamp = eui(LAMP_ID);
    const auto frame = [&](uint16_t cluster, uint8_t cmd, const char* hex) {
        return host_msg(FROM_HOST_E::frame,
                        TY_APS_FRAME_S{.eui64 = lamp,
                                       .profileId = uint16_t(cluster == 0x0021 ? 0xA1E0 : 0x0104),
                                       .clusterId = cluster,
                                       .cmdId = cmd,
                                       .data = uni_ascs_to_hex(hex)});
    };
    TY_Z3_DEV_IF_S joined;
    joined.nodeEuiStr = OTHER_ID, joined.manuName = "_TZ3000_abcdefgh", joined.modeId = "TS0001";
    const TY_Z3_MSG_S messages[] = {
        frame(0x0000, 0x0A, "CFFF210500"),
        frame(0xEF00, 0x36, "011A2B07"),
        frame(0x0021, 0x00, "0000785634120700000011FF"),
        host_msg(FROM_HOST_E::joined, joined),
        host_msg(FROM_HOST_E::left, Z3_LEFT_S{LAMP_ID}),
        host_msg(FROM_HOST_E::heard, TY_APS_FRAME_S{.eui64 = lamp, .cmdId = 0xFF, .sendMode = 5}),
        host_msg(FROM_HOST_E::network_info, TAL_ZG_NWK_INFO_S{.channel = 15}),
        host_msg(FROM_HOST_E::group_scene, Z3_GROUP_SCENE_S{23, 0, 8, {1, 7, 0, 0x80, 5, 0}}),
        host_msg(FROM_HOST_E::link_quality, Z3_LINK_QUALITY_S{LAMP_ID, -60, 200, 0x1111, 0}),
        host_msg(FROM_HOST_E::route, Z3_ROUTE_S{0xFF, 1, {{LAMP_ID, 1}, {OTHER_ID, 2}, {}}}),
        host_msg(FROM_HOST_E::device_log, Z3_DEVICE_LOG_S{LAMP_ID, 8, {{1, 2}}}),
        host_msg(FROM_HOST_E::node_list, Z3_NODE_LIST_S{1, 0, 1, {lamp}}),
        host_msg(FROM_HOST_E::update_progress, Z3_OTA_PROGRESS_S{lamp, 48}),
        host_msg(FROM_HOST_E::sdk_version, Z3_SDK_VERSION_S{lamp, "3.9"}),
    };
    const uint32_t kinds[] = {LAMP_UDDD, 0x01000001, 0x00120600, 0x03B00200, 0x00001200};
    world_.group_members = {LAMP_ID};
    add(LAMP_ID, LAMP_UDDD);
    add("0000000012345678", 0x01230200);
    fuzz(
        [&](Mutator& mutate) {
            if (mutate.one_in(32)) add(LAMP_ID, mutate.pick(kinds));
            for (int i = 0; i < 4; ++i) {
                const TY_Z3_MSG_S& sound = mutate.pick(messages);
                TY_Z3_MSG_S msg = {sound.type, mutate.bytes(sound.payload)};
                if (mutate.one_in(8)) msg.type = uint32_t(0x1000 + mutate.below(0x28));
                msg.payload.resize(Z3_PAYLOAD_MAX);
                host_says(msg);
            }
            settle();
            sent();
            return !calls().empty();
        },
        100);
}

}  // namespace
