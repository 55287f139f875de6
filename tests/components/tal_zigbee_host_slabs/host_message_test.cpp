#include "tal_zigbee_host_slabs/host_message.h"

#include <gtest/gtest.h>

#include "host_bytes.h"

namespace {

const std::string EUI = "8877665544332211";
const std::string ID = "31313232333334343535363637373838";

// To these bytes and back; one byte less is refused.
template <class PAYLOAD>
void expect_bytes(const PAYLOAD& payload, const std::string& digits) {
    SCOPED_TRACE(digits);
    const BYTES bytes = bytes_from(digits);
    EXPECT_EQ(host_encode(payload), bytes);
    PAYLOAD back{};
    EXPECT_FALSE(host_decode(std::span(bytes).first(bytes.size() - 1), back));
    ASSERT_TRUE(host_decode(bytes, back));
    EXPECT_EQ(host_encode(back), bytes);
}

template <class PAYLOAD>
bool is_taken(const std::string& digits) {
    BYTES bytes = bytes_from(digits);
    bytes.resize(Z3_PAYLOAD_MAX);
    PAYLOAD payload{};
    return host_decode(bytes, payload);
}

TEST(HostMessage, ACommandHasItsFixedBytes) {
    TY_Z3_MSG_S msg = host_msg(TO_HOST_E::send_frame, TY_APS_FRAME_S{.eui64 = LAMP,
                                                                     .profileId = 0x0104,
                                                                     .clusterId = 8,
                                                                     .srcEp = 1,
                                                                     .dstEp = 1,
                                                                     .cmdType = 2,
                                                                     .cmdId = 4,
                                                                     .noApsRetry = true,
                                                                     .seqNum = 7,
                                                                     .traceLink = 1,
                                                                     .data = {0x80, 5, 0}});
    msg.delay = 20;
    BYTES want = bytes_from("05000000" + EUI + "0000 0401 0800 0000 0300 0000 01 01 02 04");
    want.resize(1208);
    want[36] = 1, want[60] = 7, want[64] = 1, want[68] = 0x80, want[69] = 5, want[1204] = 20;
    EXPECT_EQ(host_datagram_encode(msg), want);

    TY_Z3_MSG_S got;
    ASSERT_TRUE(host_datagram_decode(want, got));
    EXPECT_EQ(got.payload.size(), 1200U);
    EXPECT_EQ(got.delay, 20U);
    ASSERT_TRUE(host_datagram_decode(std::span(want).first(5), got));
    EXPECT_EQ(got.payload, BYTES{0x88});
    EXPECT_FALSE(host_datagram_decode(std::span(want).first(3), got));
    EXPECT_FALSE(host_datagram_decode(BYTES(1209), got));
    EXPECT_EQ(host_datagram_encode({5, BYTES(1201)}), BYTES{});
}

TEST(HostMessage, PayloadsToTheHost) {
    expect_bytes(
        TY_APS_FRAME_S{LAMP, 1,  2,    3,      4,     5,    6,     7,    8,  9,  10, 11,    12,
                       13,   14, true, 0x1D4C, false, true, false, true, 15, 16, 17, {0xAB}},
        EUI + "0100 0200 0300 0400 0100 0500 060708090A0B0C0D0E 014C1D" +
            "00000000 01000000 00000000 00000000 01000000 0F000000 10000000 11000000 AB");
    expect_bytes(Z3_ID_S{LAMP_ID}, ID + zeros(16));
    expect_bytes(Z3_FORM_S{false, true, 0x1234, -3, 15, 2},
                 "00000000 01000000 3412 FD 0F 02 000000");
    expect_bytes(Z3_DELETE_S{LAMP_ID, true, 0x1A2B, 0xA1E0}, ID + "00 01 2B1A E0A1");
    expect_bytes(Z3_TIME_S{1, 2, 3, -3600}, "01000000 02000000 03000000 F0F1FFFF");
    expect_bytes(Z3_RF_TEST_S{1, 11, 300, -5, {7, 8, 9}}, "01 0B 2C01 03 FB 070809" + zeros(15));
    expect_bytes(Z3_WHITELIST_S{60, LAMP_ID}, "3C000000" + ID + zeros(16));
    expect_bytes(Z3_INSTALL_CODE_S{LAMP, {1, 2}, 18, 3, 180},
                 EUI + "0102" + zeros(18) + "12000000 03000000 B4000000");
    expect_bytes(Z3_ROUTE_REQUEST_S{0xFFFF, LAMP_ID}, "FFFF" + ID + zeros(16));
    expect_bytes(int8_t{-70}, "BA");
    expect_bytes(uint16_t{170}, "AA00");
}

TEST(HostMessage, PayloadsFromTheHost) {
    expect_bytes(TAL_ZG_NWK_INFO_S{LAMP_ID, 1, 2, LAMP_ID, {0xAA}, 15, "1.0", 3, 0x2020, -3},
                 ID + "0000 0100 0200" + ID + "00 AA" + zeros(15) + "0F 312E30" + zeros(9) +
                     "03000000 2020 FD 00");
    expect_bytes(Z3_VERSION_S{"1.0"}, "312E30" + zeros(8));
    expect_bytes(Z3_NCP_VER_S{"1.0", 1}, "312E30" + zeros(9) + "0100");
    expect_bytes(Z3_OTA_END_S{LAMP, 0x95, 0x01020304}, EUI + "95 04030201");
    expect_bytes(Z3_OTA_PROGRESS_S{LAMP, 48}, EUI + "30000000");
    expect_bytes(Z3_DEVICE_LOG_S{LAMP_ID, 8, {{1, 2}}},
                 ID + zeros(20) + "01000000 08000000 01000000 02000000");
    expect_bytes(Z3_LEFT_S{LAMP_ID, 1}, ID + zeros(17) + "01");
    expect_bytes(Z3_SCAN_S{{{0xFFFF, 11, -80, 255}}}, "01 FFFF 0B B0 FF 00");
    expect_bytes(Z3_SDK_VERSION_S{LAMP, "3.9"}, EUI + "03 332E39");
    expect_bytes(Z3_LEAVE_SENT_S{LAMP, 0x1A2B, 1}, EUI + "2B1A 01");
    expect_bytes(Z3_MCU_VERSION_S{LAMP, 0x45}, EUI + "45");
    expect_bytes(Z3_OPERATE_S{3, 1}, "03 01");
    expect_bytes(Z3_HEARTBEAT_TIME_S{LAMP, {0x10, 0x0E}}, EUI + "02000000 100E");
    expect_bytes(Z3_GROUP_SCENE_S{20, 1, 6, {1, 9, 0}}, "1400 0100 0600 0300 010900" + zeros(29));
    expect_bytes(Z3_LINK_QUALITY_S{LAMP_ID, -40, 200, 1, 2}, ID + zeros(16) + "D8 C8 0100 0200");
    expect_bytes(Z3_ROUTE_S{4, 9, {{LAMP_ID, 0x1A2B}, {}}},
                 "04 09 02" + ID + "2B1A 0000" + zeros(20));
    expect_bytes(Z3_NODE_LIST_S{3, 2, 201, {LAMP}}, "03 02 01 C9" + EUI);
}

TEST(HostMessage, CountsBeyondTheMessageAreRefused) {
    EXPECT_TRUE(is_taken<TY_APS_FRAME_S>(zeros(16) + "7004"));
    EXPECT_FALSE(is_taken<TY_APS_FRAME_S>(zeros(16) + "7104"));
    EXPECT_TRUE(is_taken<Z3_ROUTE_S>("00 00 3B"));
    EXPECT_FALSE(is_taken<Z3_ROUTE_S>("00 00 3C"));
    EXPECT_FALSE(is_taken<Z3_NODE_LIST_S>("01 00 65"));
    EXPECT_FALSE(is_taken<Z3_SCAN_S>("C8"));
    EXPECT_FALSE(is_taken<Z3_DEVICE_LOG_S>(zeros(36) + "FFFFFFFF"));
    EXPECT_FALSE(is_taken<Z3_HEARTBEAT_TIME_S>(zeros(8) + "FFFFFFFF"));
    EXPECT_FALSE(is_taken<Z3_GROUP_SCENE_S>(zeros(6) + "2100"));
    EXPECT_FALSE(is_taken<Z3_RF_TEST_S>(zeros(4) + "11"));
}

}  // namespace
