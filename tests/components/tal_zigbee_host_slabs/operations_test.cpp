// The host API, and what the kit's events become, without a co-processor.
#include "paper_radio.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/ops/link_quality.h"
#include "tal_zigbee_host_slabs/ops/network_scan.h"
#include "tal_zigbee_host_slabs/rori_gw_host_init.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using Operations = PaperRadio;

TEST_F(Operations, RefuseBadArgumentsBeforeTheRadioIsTouched) {
    EUI64 eui64;
    const int invalid[] = {
        tal_zigbee_host_leave_network(1, false),
        tal_zigbee_host_main_init(0, {}),
        tal_zigbee_host_create_network(0, true, 0, 10, 11),
        tal_zigbee_host_create_network(0, true, 1, 20, 11),
        tal_zigbee_host_create_network(0, true, 1, 10, 10),
        tal_zigbee_host_create_network(0, true, 1, 10, 27),
        tal_zigbee_host_set_radio_power(0, 20),
        tal_zigbee_host_set_nwk_frame_counter(0, 0xFFFFF001),
        tal_zigbee_host_start_ota_device(0, ""),
        tal_zigbee_host_send_rf_test_pack(0, eui64, 0),
        tal_zigbee_host_dev_join_standard_procedure(0, 0, DEVICE_ID),
        tal_zigbee_host_get_eui64(0, eui64, 0),
        tal_zigbee_host_send_lqi_table_request(0, 0, 0),
    };
    EXPECT_THAT(invalid, testing::Each(OPRT_INVALID_PARM));

    constexpr char NO_ID[] = "0123456789abcdeX";
    EXPECT_EQ(tal_zigbee_host_set_ncp_mac(0, NO_ID), -1);
    EXPECT_EQ(tal_zigbee_host_device_table_force_update(0, NODE, NO_ID), -1);
    EXPECT_EQ(tal_zigbee_host_dev_join_standard_procedure(0, NODE, "ffffffffffffffff"), -1);
    EXPECT_EQ(tal_zigbee_host_delete_device(0, {.id = NO_ID, .node_id = NODE}), 255);
    EXPECT_EQ(tal_zigbee_host_delete_device(0, {.id = DEVICE_ID, .node_id = 0xFFFF}), 0);
    EXPECT_EQ(tal_zigbee_host_send_zcl(0, {.nodeId = NODE}), 1);
    EXPECT_EQ(tal_zigbee_host_install_code_info(0, {.code_len = 200}), ZB_BAD_ARGUMENT);
    host_ncp_ready_set(false);
    EXPECT_EQ(tal_zigbee_host_create_network(0, true, 1, -5, 26), 255);
    EXPECT_EQ(tal_zigbee_host_send_zcl(0, {.nodeId = NODE, .data = {1, 2, 3}}), 255);
    EXPECT_THAT(paper.sent, IsEmpty());
    EXPECT_THAT(paper.custom_sent, IsEmpty());
}

TEST_F(Operations, NameTheLinesFlowControl) {
    EXPECT_THAT(rori_gw_host_command_line({.dev_name = "/dev/ttyS1", .cts = false}),
                ElementsAre("Silicon_host", "-n", "1", "-p", "/dev/ttyS1"));
    EXPECT_THAT(rori_gw_host_command_line({}), ElementsAre("Silicon_host", "-p", ""));
}

TEST_F(Operations, TrustOnlyACustomFramesOwnSuccess) {
    for (const auto& [reply, result] :
         {std::pair{"02 01 00", 0}, {"02 01 01", -1}, {"02 01 00 00", -1}}) {
        paper.custom_reply = bytes_from(reply);
        EXPECT_EQ(tal_zigbee_host_set_ncp_mac(0, DEVICE_ID), result) << reply;
    }
    EXPECT_EQ(paper.custom_sent, bytes_from("02 08 efcdab8967452301"));
    tal_zigbee_host_set_ncp_cca(0, 0xC2);
    EXPECT_EQ(paper.custom_sent, bytes_from("03 01 c2"));
}

TEST_F(Operations, PassOnGroupCommandsThatTheRadioOverhears) {
    const std::string toggle = "00 0c 0c 0700 0600 0401 01 09";
    const std::pair<std::string, std::string> cases[] = {
        {toggle + "01 05 02", "0700 0000 0600 0300 01 05 02"},
        {toggle + std::string(64, '1'), "0700 0000 0600 2000" + std::string(64, '1')},
        {"00 0f 0c 0700 0500 0401 01 09 01 05 05 0800 03", "0800 0300"},
        {"00 0e 08 ff 0500 0401 01 09 01 05 05 0800 03", "0800 0300"},
        {toggle + std::string(66, '1'), ""},
        {"00 0f 0c 0700 0500 0401 01 09 01 05 04 0800 03", ""},  // stores a scene
        {"00 0e 08 ff 0500 0401 01 09 01 05 05 0800", ""},
        {"00 0c ffffffff 00 0401 01 09 01", ""},  // Green Power
        {"01 0c 0c 0700 0600 0401 01 09 01 05 02", ""},
        {"00 0c 0c 0700 0600 0401 01", ""},
    };
    for (const auto& [frame, record] : cases) {
        SCOPED_TRACE(frame);
        paper.messages.clear();
        zb_hooks().custom_frame(bytes_from(frame));
        ASSERT_THAT(paper.messages, SizeIs(!record.empty()));
        BYTES expected = bytes_from(record);
        expected.resize(40);
        for (const TY_Z3_MSG_S& msg : paper.messages) EXPECT_EQ(msg.payload, expected);
    }
}

TEST_F(Operations, GiveEachFrameItsRoad) {
    z3_slabs_DeviceTableForceUpdate(NODE, DEVICE_ID);
    hear(0x0006, "1d 0210 07 fd 01 02", 3);
    TY_APS_FRAME_S frame;
    ASSERT_TRUE(host_decode(messages(FROM_HOST_E::frame).at(0).payload, frame));
    EXPECT_EQ(std::tuple(frame.eui64, frame.mfrCode, frame.srcEp, frame.cmdType, frame.cmdId,
                         frame.zclSeq, frame.lastHopLqi, frame.data),
              std::tuple(DEVICE, 0x1002, 3, Z3_CMD_CLUSTER, 0xFD, 7, 200, BYTES{1, 2}));

    record_slots();
    const struct {
        uint16_t cluster;
        const char* bytes;
        std::vector<std::string> slots;
        uint8_t endpoint = 1;
        uint16_t node = NODE;
    } cases[] = {
        {0x0000, "18 01 01 0100 86", {"read"}},
        {0x0000, "18 01 0a 0100 20 45", {"frame"}},
        {0x0006, "18 01 01 0000 86", {"frame", "read"}},
        {0x0006, "18 01 07 00", {"frame", "bound"}},
        {0x0500, "19 01 00 0100 00 00 0000", {"frame"}},
        {0x0500, "19 01 01 1500 0210", {}},
        {0x0019, "01 01 01", {}},
        {0x0FA0, "05 06", {"frame"}, 0},
        {0x8021, "05 00", {"bound"}, 0},
        {0x0006, "18 01 0a 0000 10 01", {}, 1, 0},
    };
    for (const auto& c : cases) {
        hear(c.cluster, c.bytes, c.endpoint, c.node);
        EXPECT_EQ(slots(), c.slots) << c.cluster << ": " << c.bytes;
    }

    hear(0x0006, "18 01 01 0000 86", 1, 0x7777);
    EXPECT_THAT(sent(0x0001, true), SizeIs(1)) << "who is that?";
    (void)rori_z3_FastDevJoinCb_handle({0x77}, 0x7777);
    hear(0x0006, "18 01 01 0000 86", 1, 0x7777);
    EXPECT_THAT(sent(0x0001, true), SizeIs(1)) << "it is joining";
}

TEST_F(Operations, KeepTheReportsOfADeviceThatHasMovedUntilItHasToldWhoItIs) {
    const auto report = [](int number, uint16_t node) {
        hear(0x0006, "18 0" + std::to_string(number) + " 0a 0000 10 01", 1, node);
    };
    const auto heard = [] {
        std::vector<int> numbers;
        for (const TY_Z3_MSG_S& msg : messages(FROM_HOST_E::frame)) {
            TY_APS_FRAME_S frame;
            EXPECT_TRUE(host_decode(msg.payload, frame));
            EXPECT_EQ(frame.eui64, DEVICE);
            numbers.push_back(frame.zclSeq);
        }
        paper.messages.clear();
        return numbers;
    };
    for (const int permit : {Z3_PERMIT_LONG, 1, Z3_PERMIT_CLOSED}) {
        z3_slabs_SetNetworkStatus(permit);
        z3_slabs_DeleteDeviceData(DEVICE_ID);
        z3_slabs_DeviceTableForceUpdate(NODE, DEVICE_ID);
        for (const int number : {1, 2, 3, 4, 5}) report(number, 0x4321);
        hear(0x8001, "01 00 efcdab8967452301 2143", 0, 0x4321);
        EXPECT_THAT(heard(), ElementsAre(1, 2, 3, 4)) << permit;
        pass(8000);  // else the next ones pass for repeats
    }

    report(6, 0x4444);
    pass(10'000);
    hear(0x8001, "01 00 efcdab8967452301 4444", 0, 0x4444);
    EXPECT_THAT(heard(), IsEmpty()) << "too late";
}

TEST_F(Operations, SearchForADeviceThatIsAwayEveryThreeMinutes) {
    z3_slabs_DeviceTableForceUpdate(NODE, DEVICE_ID);
    zb_hooks().message_sent({ZB_CAST_E::group, NODE, {}, ZB_DELIVERY_FAILED});
    zb_hooks().message_sent({ZB_CAST_E::unicast, NODE, {}, ZB_OK});
    EXPECT_THAT(paper.sent, IsEmpty());
    for (int minute = 0; minute < 12; ++minute, pass(61'000))
        zb_hooks().message_sent({ZB_CAST_E::unicast, NODE, {}, ZB_DELIVERY_FAILED});
    EXPECT_THAT(sent(0x0000, true), SizeIs(4));

    pass(600'000);
    paper.sent.clear();
    for (const auto status : {EMBER_MAX_MESSAGE_LIMIT_REACHED, ZB_OK, ZB_OK}) {
        paper.send_status = status;
        zb_hooks().message_sent({ZB_CAST_E::unicast, NODE, {}, ZB_DELIVERY_FAILED});
    }
    EXPECT_THAT(sent(0x0000, true), SizeIs(2)) << "the radio had no room for the first";
}

TEST_F(Operations, KeepTheTimeBetweenHourlyQuestions) {
    uint32_t answer = 0;
    host_report_cbs().get_utc_time = [&] { return std::exchange(answer, 0); };
    EXPECT_EQ(zb_hooks().utc_time(), 0U);
    answer = 1000;
    EXPECT_EQ(zb_hooks().utc_time(), 1000U);
    answer = 9000;
    pass(3'600'000);
    EXPECT_EQ(zb_hooks().utc_time(), 4600U);
    pass(1'000);
    EXPECT_EQ(zb_hooks().utc_time(), 9000U);
    pass(4'000'000);
    EXPECT_EQ(zb_hooks().utc_time(), 13000U) << "without an answer it goes on";
}

TEST_F(Operations, ReadNeighbourTablesPageByPage) {
    z3_slabs_DeviceTableForceUpdate(NODE, DEVICE_ID);
    zb_source_route_record(NODE, std::array<uint16_t, 1>{0x0A0A});
    zb_source_route_record(0x0A0A, std::array<uint16_t, 1>{NODE});  // a circle
    EXPECT_EQ(lqi_all_nodes_request(), 0);
    EXPECT_EQ(route_chain_link_check(NODE, 0x0B0B), OPRT_NOT_FOUND);

    pass(10'000);
    route_chain_clear();
    EXPECT_EQ(lqi_route_chain_request(NODE), -1);
    for (const uint16_t node : {+NODE, 0x0A0A, 0}) route_chain_add(node, node == NODE);
    EXPECT_EQ(route_chain_link_check(0x0A0A, NODE), OPRT_NOT_FOUND);
    paper = {};
    EXPECT_EQ(lqi_route_chain_request(NODE), 0);
    const std::string entry = std::string(32, '0') + "3412 2502 01 ff";
    hear(0x8031, "01 00 05 00 01" + entry + "00", 0, 0x0A0A);
    hear(0x8031, "01 84 05 00 01" + entry, 0, 0x0A0A);
    hear(0x8031, "01 00 05 00 01" + entry, 0, 0x0A0A);
    hear(0x8031, "01 00 05 01 00", 0, 0x0A0A);
    ASSERT_THAT(sent(0x0031, true), SizeIs(2));
    EXPECT_EQ(sent(0x0031, true)[1].bytes[1], 1);

    Z3_LINK_QUALITY_S link;
    ASSERT_THAT(paper.messages, SizeIs(1));
    ASSERT_TRUE(host_decode(paper.messages[0].payload, link));
    EXPECT_EQ(std::tuple(link.id, link.rssi, link.parent_node_id),
              std::tuple(DEVICE_ID, 10, 0x0A0A));
}

TEST_F(Operations, ReportAsManyScanResultsAsFitAMessage) {
    for (int i = 0; i < 171; ++i) rori_host_network_scan_cb(0x1A2B, 15, -40, 200);
    rori_host_network_scan_status(0);
    rori_host_network_scan_status(0);
    ASSERT_THAT(paper.messages, SizeIs(2));
    EXPECT_THAT(paper.messages[0].payload, SizeIs(1 + 6 * 170));
    EXPECT_THAT(std::span(paper.messages[0].payload).first(7),
                ElementsAre(170, 0x2B, 0x1A, 15, 0xD8, 200, 0));
    EXPECT_THAT(paper.messages[1].payload, ElementsAre(0));
}

}  // namespace
