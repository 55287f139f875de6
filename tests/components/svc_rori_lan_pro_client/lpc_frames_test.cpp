#include "svc_rori_lan_pro_client/lpc_frames.h"

#include <gmock/gmock.h>

#include "hex_bytes.h"
#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_frame_types.h"
#include "lan/lan_keys.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/needs.h"
#include "svc_rori_lan_pro_client/lpc_key_pro.h"
#include "tests/mutator.h"

TIME_S uni_time_get_posix() {
    return 1700000000;
}

uint32_t sf_get_serial_no() {
    return 7;
}

namespace {

constexpr char KEY[] = "0123456789abcdef";
constexpr char OTHER_KEY[] = "fedcba9876543210";
constexpr char VALUES[] = R"({"dps":{"1":true}})";

std::string packed(const char* pv, uint32_t seq, uint32_t type, const char* text,
                   std::string_view key) {
    const LPC_PROTOCOL_S& protocol = *lpc_protocol_find(pv);
    std::string payload, bytes;
    EXPECT_EQ(lpc_pack_payload(protocol, type, text, KEY, payload), 0);
    EXPECT_EQ(lpc_pack_frame(protocol, seq, type, payload, key, bytes), 0);
    return bytes;
}

std::string ecb(std::string_view text, const char* key = KEY) {
    std::string sealed;
    EXPECT_EQ(lan_ecb_encrypt(key, text, sealed), 0);
    return sealed;
}

std::string wrapped(const char* pv, uint32_t type, std::string payload, uint32_t code = 0) {
    const LAN_FORM_E form = lpc_protocol_find(pv)->answer_form;
    if (form == LAN_FORM_LPV35) payload = lan_frame_with_word(code, payload);
    std::string bytes;
    EXPECT_EQ(lan_frame_wrap(form, {5, type, code, payload}, KEY, bytes), 0);
    return bytes;
}

std::string header(const char* pv) {
    return protocol_head({pv, 9, 3});
}

TEST(LpcFrames, WritesTheBytesThatDevicesExpect) {
    EXPECT_EQ(packed("3.3", 100, LAN_TYPE_COMMAND, VALUES, KEY),
              from_hex("000055aa 00000064 00000007 00000047 332e33 00000000 00000007 00000000"
                       "c27ee03f8be481e63320de7dc6eb4296 63b24a59ee099bd2f7b35626f9034f79"
                       "03000aeb4ff51d29188f82e4a162a1f6 f22c187f 0000aa55"));
    EXPECT_EQ(packed("3.3", 101, LAN_TYPE_HEARTBEAT, "", KEY),
              from_hex("000055aa 00000065 00000009 00000008 7367c8c9 0000aa55"));

    std::string session;
    ASSERT_EQ(lan_session_key("3.4", KEY, "aaaaaaaabbbbbbbb", "0011223344556677", session), 0);
    EXPECT_EQ(cloud_hex(session), "ad4d93f0f78d3ddeaaff67ba17d09be3");
    const std::string command = packed("3.4", 100, LAN_TYPE_COMMAND, VALUES, session);
    EXPECT_THAT(command, testing::StartsWith(from_hex("000055aa 00000064 00000007 00000074"
                                                      "26f4339eca32fda396967d6e34ee9598")));
    EXPECT_THAT(command,
                testing::EndsWith(from_hex("5ff566852c9202e31d9ce2a7b1f6f680dfbebb0502ee5b65"
                                           "15681904f7fd56ce 0000aa55")));
    LPC_FRAME_S answer;
    ASSERT_EQ(
        lpc_unpack_frame(*lpc_protocol_find("3.4"),
                         from_hex("000055aa 00000064 00000007 00000028 00000000"
                                  "5e62c2a86a693d25b44055361fb61884a5857a736a1d1bfa741c142a85e421b2"
                                  "0000aa55"),
                         session, answer),
        0);
    EXPECT_EQ(answer.seq, 100u);

    LPV35_FRAME_S newest;
    ASSERT_EQ(lpv35_frame_parse(KEY, packed("3.5", 100, LAN_TYPE_COMMAND_NEW, VALUES, KEY), newest),
              0);
    EXPECT_EQ(newest.data, from_hex("332e35 00000000 00000007 00000001") +
                               R"({"protocol":5,"t":1700000000,"data":{"dps":{"1":true}}})");
}

TEST(LpcFrames, OpensReportsAnswersAndRefusals) {
    const struct {
        const char* pv;
        uint32_t type;
        std::string payload;
        uint32_t code = 0;
    } cases[] = {
        {"3.3", LAN_TYPE_REPORT, header("3.3") + ecb(std::string(" ") + VALUES)},
        {"3.3", LAN_TYPE_QUERY, ecb(VALUES)},
        {"3.3", LAN_TYPE_QUERY, "json obj data unvalid", 1},
        {"3.4", LAN_TYPE_REPORT, ecb(header("3.4") + VALUES)},
        {"3.4", LAN_TYPE_QUERY_NEW, ecb(VALUES)},
        {"3.4", LAN_TYPE_QUERY_NEW, "json obj data unvalid", 1},
        {"3.5", LAN_TYPE_REPORT, header("3.5") + VALUES},
        {"3.5", LAN_TYPE_QUERY_NEW, VALUES},
        {"3.5", LAN_TYPE_QUERY_NEW, "json obj data unvalid", 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.pv << " type " << c.type << " code " << c.code);
        LPC_FRAME_S frame;
        ASSERT_EQ(lpc_unpack_frame(*lpc_protocol_find(c.pv),
                                   wrapped(c.pv, c.type, c.payload, c.code), KEY, frame),
                  0);
        EXPECT_EQ(frame.type, c.type);
        EXPECT_EQ(frame.ret != 0, c.code != 0);
        EXPECT_EQ(frame.data, c.code ? "" : VALUES);
        EXPECT_EQ(frame.hdr1, c.type == LAN_TYPE_REPORT ? 9u : 0u);
        EXPECT_EQ(frame.hdr2, c.type == LAN_TYPE_REPORT ? 3u : 0u);
    }
}

TEST(LpcFrames, DropsSpoiltOnes) {
    const auto flipped = [](std::string bytes) { return bytes[bytes.size() - 6] ^= 1, bytes; };
    std::string wordless;
    ASSERT_EQ(lan_frame_wrap(LAN_FORM_LPV35, {5, LAN_TYPE_REPORT, 0, "ab"}, KEY, wordless), 0);
    const struct {
        const char* what;
        const char* pv;
        std::string bytes;
    } cases[] = {
        {"another key", "3.3", wrapped("3.3", 8, header("3.3") + ecb(VALUES, OTHER_KEY))},
        {"no whole blocks", "3.3", wrapped("3.3", 10, "fifteen bytes..")},
        {"no object", "3.3", wrapped("3.3", 10, ecb("true"))},
        {"only a header", "3.3", wrapped("3.3", 8, header("3.3"))},
        {"a request's form", "3.3", packed("3.3", 1, LAN_TYPE_QUERY, "", KEY)},
        {"a wrong HMAC", "3.4", flipped(wrapped("3.4", 16, ecb(VALUES)))},
        {"a CRC for the HMAC", "3.4", wrapped("3.3", 16, "")},
        {"a short header", "3.4", wrapped("3.4", 8, ecb("3.4"))},
        {"no whole blocks", "3.4", wrapped("3.4", 16, "fifteen bytes..")},
        {"a wrong tag", "3.5", flipped(wrapped("3.5", 16, VALUES))},
        {"no return code", "3.5", wordless},
        {"another version's header", "3.5", wrapped("3.5", 8, header("2.3") + VALUES)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.pv << ' ' << c.what);
        LPC_FRAME_S frame;
        for (size_t size = 0; size <= c.bytes.size(); size++)
            EXPECT_LT(
                lpc_unpack_frame(*lpc_protocol_find(c.pv), c.bytes.substr(0, size), KEY, frame), 0);
    }
}

TEST(LpcKeys, OpenMessagesAndConfirms) {
    std::string sealed, text;
    ASSERT_EQ(lpc_encrpt_lan_msg(VALUES, {}, sealed), 0);
    const std::string key(text_of(uni_md5_digest(bytes_of(std::string("rori-lan-message")))));
    EXPECT_EQ(lpc_decrpt_frame_localkey(sealed, key, text), 0);
    EXPECT_EQ(lpc_decrpt_lan_msg(sealed, text), 0);
    EXPECT_EQ(text, VALUES);

    ASSERT_EQ(lan_encrpt_frame_key2("{}", sealed), 0);
    EXPECT_EQ(lpc_check_lan_pro_frame(sealed), 0);
    EXPECT_EQ(lpc_check_lan_pro_frame(sealed.substr(0, sealed.size() - 1)), -2);
    EXPECT_EQ(lpc_decrpt_master_confirm(sealed, text), 0);
    EXPECT_EQ(text, "{}");
}

TEST(LpcFrames, SurviveSpoiltInput) {
    const std::string versions[] = {"3.3", "3.4", "3.5"};
    fuzz([&](Mutator& mutate) {
        const std::string& pv = mutate.pick(versions);
        const bool is_report = mutate.one_in(2);
        std::string head = is_report ? header(pv.c_str()) : "";
        if (mutate.one_in(4)) head = mutate.text(head);
        const std::string text = mutate.json(VALUES) + ' ';
        const std::string payload = pv == "3.3"   ? head + ecb(text)
                                    : pv == "3.4" ? ecb(head + text)
                                                  : head + text;
        const std::string bytes =
            wrapped(pv.c_str(), is_report ? LAN_TYPE_REPORT : LAN_TYPE_QUERY_NEW,
                    mutate.one_in(4) ? mutate.text(payload) : payload);
        LPC_FRAME_S frame;
        return lpc_unpack_frame(*lpc_protocol_find(pv), bytes, KEY, frame) == 0;
    });
}

}  // namespace
