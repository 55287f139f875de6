#include "lan/lan_frame.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "hex_bytes.h"
#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_keys.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tests/mutator.h"

namespace {

using namespace std::string_literals;

constexpr char KEY[] = "0123456789abcdef";
constexpr int NOT_AUTHENTIC = -0x12;  // the cipher's code

const std::string IV = from_hex("000102030405060708090a0b");
const std::string C = "cb70ddc25a2a2045b4c13084418a9abb";  // "{}" under ECB
const std::string REQUEST_35 = from_hex(
    "00006699 0000 00000001 00000010 0000001e 000102030405060708090a0b"
    "8642 cb923f4c8a8cfd11f0db64e3112dcccf 00009966");
const std::string ERROR_35 = from_hex(
    "00006699 0000 00000001 00000010 00000022 000102030405060708090a0b"
    "fc3fc41d6509 68a5d4bc164a21c9922f734c134a767f 00009966");
const std::string REQUEST_33 =
    from_hex("000055aa 00000001 00000010 00000018" + C + "b97cd9ad 0000aa55");
const std::string RESPONSE_33 =
    from_hex("000055aa 00000001 00000010 0000001c 00000000" + C + "7061f1dd 0000aa55");
const std::string REQUEST_34 =
    from_hex("000055aa 00000001 00000010 00000034" + C +
             "8ea43373cd79023b497ede47d2a76f3a89ec7a25cbe935b55763f0d1a1a3b0bb 0000aa55");

std::string with(std::string frame, size_t at, const std::string& digits) {
    return frame.replace(at, from_hex(digits).size(), from_hex(digits));
}

std::string flipped(std::string frame, size_t at) {
    frame[at] ^= 1;
    return frame;
}

std::string wrapped(LAN_FORM_E form, const LAN_FRAME_S& frame, std::string_view key) {
    std::string bytes;
    EXPECT_EQ(lan_frame_wrap(form, frame, key, bytes), 0);
    return bytes;
}

TEST(LanFrame, WritesAndOpensEveryForm) {
    const std::string coded = from_hex("000055aa 00000001 00000010 00000038 00000102" + C);
    const struct {
        LAN_FORM_E form;
        uint32_t ret_code;
        std::string payload, bytes;
    } cases[] = {
        {LAN_FORM_LPV35, 0, "{}", REQUEST_35},
        {LAN_FORM_LPV35, 0, lan_frame_with_word(1, "{}"), ERROR_35},
        {LAN_FORM_CRC, 0, from_hex(C), REQUEST_33},
        {LAN_FORM_CODE_CRC, 0, from_hex(C), RESPONSE_33},
        {LAN_FORM_HMAC, 0, from_hex(C), REQUEST_34},
        {LAN_FORM_CODE_HMAC, 0x102, from_hex(C),
         coded + cloud_hmac(KEY, coded) + from_hex("0000aa55")},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        std::string bytes;
        ASSERT_EQ(lan_frame_wrap(c.form, {1, 16, c.ret_code, c.payload}, KEY, bytes, IV), 0);
        EXPECT_EQ(cloud_hex(bytes), cloud_hex(c.bytes));
        LAN_FRAME_S frame;
        ASSERT_EQ(lan_frame_open(c.form, c.bytes, KEY, frame), 0);
        EXPECT_EQ(std::tie(frame.sequence, frame.type, frame.ret_code, frame.payload),
                  std::make_tuple(1u, 16u, c.ret_code, c.payload));
        ASSERT_EQ(lan_frame_open(c.form, wrapped(c.form, {}, KEY), KEY, frame), 0);
        EXPECT_EQ(frame.payload, "");
    }
    EXPECT_NE(wrapped(LAN_FORM_LPV35, {}, KEY), wrapped(LAN_FORM_LPV35, {}, KEY)) << "the same IV";
}

TEST(LanFrame, RefusesSpoiltFrames) {
    const std::string short_35 = with(REQUEST_35, 14, "0000001b").erase(30, 3);
    const struct {
        const char* what;
        LAN_FORM_E form;
        std::string bytes;
        int ret;
    } cases[] = {
        {"length 0", LAN_FORM_LPV35, with(REQUEST_35, 14, "00000000").erase(18, 30), -1},
        {"length 27", LAN_FORM_LPV35, short_35, -1},
        {"length that wraps", LAN_FORM_LPV35, with(REQUEST_35, 14, "ffffffea"), -1},
        {"length one off", LAN_FORM_LPV35, flipped(REQUEST_35, 17), -1},
        {"only head and tail", LAN_FORM_LPV35, from_hex("00006699 00009966"), -1},
        {"cut off", LAN_FORM_LPV35, REQUEST_35.substr(0, 40), -912},
        {"head", LAN_FORM_LPV35, REQUEST_33, -912},
        {"tail", LAN_FORM_LPV35, flipped(REQUEST_35, 51), -912},
        {"reserved", LAN_FORM_LPV35, flipped(REQUEST_35, 4), NOT_AUTHENTIC},
        {"sequence", LAN_FORM_LPV35, flipped(REQUEST_35, 9), NOT_AUTHENTIC},
        {"type", LAN_FORM_LPV35, flipped(REQUEST_35, 13), NOT_AUTHENTIC},
        {"text", LAN_FORM_LPV35, flipped(REQUEST_35, 30), NOT_AUTHENTIC},
        {"tag", LAN_FORM_LPV35, flipped(REQUEST_35, 47), NOT_AUTHENTIC},
        {"nothing", LAN_FORM_CRC, "", -2},
        {"55AA head", LAN_FORM_CRC, REQUEST_35, -2},
        {"55AA length 0", LAN_FORM_CRC, with(REQUEST_33, 12, "00000000"), -2},
        {"55AA length that wraps", LAN_FORM_CRC, with(REQUEST_33, 12, "fffffff4"), -2},
        {"55AA cut off", LAN_FORM_CRC, REQUEST_33.substr(0, 39), -2},
        {"55AA tail", LAN_FORM_CRC, flipped(REQUEST_33, 39), -2},
        {"no room for a code", LAN_FORM_CODE_CRC, wrapped(LAN_FORM_CRC, {}, {}), -2},
        {"no room for an HMAC", LAN_FORM_HMAC, REQUEST_33, -2},
        {"HMAC", LAN_FORM_HMAC, flipped(REQUEST_34, 20), -1},
        {"the CRC is not looked at", LAN_FORM_CRC, flipped(REQUEST_33, 33), 0},
    };
    LAN_FRAME_S frame;
    for (const auto& c : cases) {
        const std::vector<char> exact(c.bytes.begin(), c.bytes.end());  // for the sanitizer
        EXPECT_EQ(lan_frame_open(c.form, {exact.data(), exact.size()}, KEY, frame), c.ret)
            << c.what;
    }
    std::string bytes;
    EXPECT_EQ(lan_frame_open(LAN_FORM_LPV35, REQUEST_35, "", frame), -2);
    EXPECT_EQ(lan_frame_wrap(LAN_FORM_HMAC, {}, "", bytes), -2);
}

TEST(LanFrame, CutsTheSameFramesWhereverAStreamIsSplit) {
    const struct {
        LAN_FORM_E form;
        size_t length_at;
    } families[] = {{LAN_FORM_LPV35, 14}, {LAN_FORM_CRC, 12}};
    for (const auto& [form, length_at] : families) {
        const std::string one = wrapped(form, {1, 7, 0, "one"}, KEY);
        const std::string two = wrapped(form, {2, 7, 0, one}, KEY);
        const std::string overlong = wrapped(form, {3, 7, 0, std::string(200, 'x')}, KEY);
        const std::string stream = "rubbish\0\0"s + one + overlong +
                                   with(one, length_at, "00000002") +
                                   with(one, length_at, "ffffffff") + one.substr(0, 20) + two + one;
        for (size_t step = 1; step <= stream.size(); step++) {
            LanFrameCutter cutter(lan_form_head(form), two.size());
            std::vector<std::string> frames;
            for (size_t at = 0; at < stream.size(); at += step) {
                cutter.add(std::string_view(stream).substr(at, step));
                while (auto frame = cutter.next()) frames.push_back(*frame);
            }
            // The head that was cut off claims the length of `one`, whose tail `two` lacks there.
            ASSERT_EQ(frames, (std::vector{one, two, one})) << form << " in steps of " << step;
        }
    }
}

TEST(LanFrame, PacksByVersion) {
    const struct {
        bool response;
        const char* pv;
        std::string bytes;
    } cases[] = {{false, "3.3", REQUEST_33},
                 {false, "3.4", REQUEST_34},
                 {true, "3.3", RESPONSE_33},
                 {true, "3.4", RESPONSE_33}};
    std::string bytes;
    for (const auto& c : cases) {
        const auto pack = c.response ? gw_ty_lan_frame_pack_v2 : gw_ty_lan_frame_pack;
        ASSERT_EQ(pack({1, 16, "{}", true, KEY, c.pv}, bytes), 0);
        EXPECT_EQ(bytes, c.bytes) << c.pv;
    }
    ASSERT_EQ(gw_ty_lan_frame_pack({1, 16, from_hex(C), false, {}, "3.3"}, bytes), 0);
    EXPECT_EQ(bytes, REQUEST_33);
    EXPECT_EQ(gw_ty_lan_frame_pack({1, 9, "", true, KEY, "3.3"}, bytes), 0);
    EXPECT_EQ(gw_ty_lan_frame_pack_v2({1, 9, "", true, KEY, "3.3"}, bytes), -2);
    EXPECT_EQ(gw_ty_lan_frame_pack({1, 9, "", true, {}, "3.5"}, bytes), -2);
    EXPECT_EQ(gw_ty_lan_frame_pack({1, 9, "", true, KEY, "3.2"}, bytes), -4);

    LPV35_RET_FRAME_S answer;
    ASSERT_EQ(gw_ty_lan_frame_unpack35(KEY, ERROR_35, answer), 0);
    EXPECT_EQ(answer.ret_code, 0x01000000u);
    EXPECT_EQ(answer.data, "\1\0\0\0{}"s);
    EXPECT_EQ(gw_ty_lan_frame_unpack35(KEY, REQUEST_35, answer), -1) << "no room for the word";

    std::string text;
    EXPECT_EQ(
        lan_pro_cntl_frame_decode(wrapped(LAN_FORM_LPV35, {0, 0, 0, "{{}}x"}, KEY), KEY, text), 4);
    EXPECT_EQ(text, "{{}}");
    EXPECT_EQ(lan_pro_cntl_frame_decode(wrapped(LAN_FORM_LPV35, {}, KEY), KEY, text), -1);
}

TEST(LanFrame, CarriesTheMessagesBetweenGateways) {
    const auto type_of = [](std::string_view frame) {
        uint32_t type = 0;
        return gw_ty_lan_frame_get_type(frame, type) == 0 ? int(type) : -2;
    };
    const auto keep_alive = [](const char* version) {
        gw_cntl_update([&](GW_CNTL_S& gw) { return gw.gw_if.lpv = version, 0; });
        std::string frame;
        EXPECT_EQ(gw_ty_lan_frame_pack_ka("{}", frame), 0);
        return frame;
    };
    std::string frame, text;
    EXPECT_EQ(type_of(keep_alive("3.5")), 19);
    EXPECT_EQ(type_of(keep_alive("3.4")), 35);
    EXPECT_EQ(type_of(REQUEST_35.substr(0, 12)), -2);
    ASSERT_EQ(gw_ty_lan_frame_unpack(keep_alive("3.5"), text), 0);
    EXPECT_EQ(text, "{}");
    ASSERT_EQ(gw_ty_lan_frame_unpack(keep_alive("3.4"), text), 0);
    EXPECT_EQ(text, "{}" + std::string(14, 14));
    EXPECT_EQ(gw_ty_lan_frame_unpack("other", text), -4);

    LPV35_FRAME_S search;
    ASSERT_EQ(gw_pack_pv35_search_msg("{}", frame), 0);
    ASSERT_EQ(lpv35_frame_parse(lan_default_key(), frame, search), 0);
    EXPECT_EQ(std::tie(search.sequence, search.type, search.data),
              std::make_tuple(1u, 37u, "{}\0"s));
    EXPECT_EQ(lpv35_frame_buf_len(search), frame.size());
    EXPECT_EQ(gw_ty_lan_frame_unpack(frame, text), -1) << "no room for the word";

    ASSERT_EQ(lan_encrpt_frame_key2(std::string(479, 'x'), frame), 0);
    EXPECT_EQ(type_of(frame), 19);
    EXPECT_EQ(lan_decrpt_frame_key2(frame, text), 0);
    EXPECT_EQ(text, std::string(479, 'x') + '\1');
    EXPECT_EQ(lan_decrpt_frame_key2(frame.substr(0, 100), text), -2);
    ASSERT_EQ(lan_encrpt_frame_key2(std::string(480, 'x'), frame), 0);
    EXPECT_EQ(lan_decrpt_frame_key2(frame, text), -2) << "above 512 bytes";
}

TEST(LanFrame, AStrangerCannotFloodTheLog) {
    int lines = 0;
    tal_log_create_manage_and_init(LOG_LEVEL_ERR, 256, [&](std::string_view) { lines++; });
    std::string text, heads;
    for (int i = 0; i < 721; i++) {
        EXPECT_NE(gw_ty_lan_frame_unpack(REQUEST_35, text), 0);
        EXPECT_NE(gw_ty_lan_frame_unpack(with(RESPONSE_33, 12, "00000000"), text), 0);
        heads += from_hex("00006699");
    }
    EXPECT_EQ(lines, 4);
    LanFrameCutter cutter(LAN_HEAD_LPV35, 4095);
    for (size_t at = 0; at < heads.size(); at += 40) {
        cutter.add(heads.substr(at, 40));
        EXPECT_FALSE(cutter.next());
    }
    EXPECT_EQ(lines, 5);
}

TEST(LanKeys, AreThoseThatPhonesMake) {
    gw_cntl_update([](GW_CNTL_S& gw) {
        gw.gw_bi.uuid = "rori0123456789ab";
        gw.gw_bi.auth_key = "0123456789abcdef0123456789abcdef";
        return 0;
    });
    EXPECT_EQ(cloud_hex(lan_default_key()), "c7a6c04f099f266d377299a5a18b7754");
    EXPECT_EQ(cloud_hex(lan_key_to_receive(66, {})), "3cdc474a71929b0af6b12ba775387a6b");
    EXPECT_EQ(cloud_hex(lan_key_to_send(12, {})), "82ed437b1bd94bb6b4eed3909305e78d");

    std::string key, mixed;
    ASSERT_EQ(lan_session_key("3.5", KEY, "aaaaaaaabbbbbbbb", "0011223344556677", key), 0);
    EXPECT_EQ(cloud_hex(key), "d0137af6c2404d6626a245699136c6ee");
    ASSERT_EQ(lan_session_key("3.4", KEY, "aaaaaaaabbbbbbbb", "0011223344556677", key), 0);
    ASSERT_EQ(lan_ecb_decrypt(KEY, key, mixed), 0);
    EXPECT_EQ(mixed, "QQPPSSRRVVWWTTUU");
    EXPECT_EQ(lan_session_key("3.3", KEY, mixed, mixed, key), -4);
}

TEST(LanKeys, ComeFromTheSettingsAndAreNeverMadeOfNothing) {
    const JSON_PTR config(cJSON_Parse(R"({"rori":{"lan":{"key":"rori-lan-type-66"}}})"));
    ASSERT_EQ(rori_set_config(config.get()), 0);
    EXPECT_EQ(cloud_hex(lan_default_key()), "3cdc474a71929b0af6b12ba775387a6b");
    EXPECT_EQ(lan_key_to_receive(12, {}), "") << "no auth key";
    gw_cntl_update([](GW_CNTL_S& gw) { return gw.gw_wsm.stat = GW_STAT_ACTIVE, 0; });
    EXPECT_EQ(lan_key_to_receive(3, {}), "") << "a member whose records are lost";
    EXPECT_EQ(lan_key_to_send(64, {}), "");
}

TEST(LanFrame, SurvivesSpoiltInput) {
    const LAN_FORM_E forms[] = {LAN_FORM_LPV35, LAN_FORM_CRC, LAN_FORM_CODE_CRC, LAN_FORM_HMAC,
                                LAN_FORM_CODE_HMAC};
    fuzz([&](Mutator& mutate) {
        const LAN_FORM_E form = mutate.pick(forms);
        const std::string key = lan_default_key();
        std::string stream, text;
        EXPECT_EQ(lan_frame_wrap(form, {1, 19, 0, mutate.text(lan_frame_with_word(0, "{}"))}, key,
                                 stream, IV),
                  0);
        if (mutate.one_in(2)) stream = mutate.text(stream + stream);
        (void)gw_ty_lan_frame_unpack(stream, text);
        (void)lan_pro_cntl_frame_decode(stream, key, text);
        (void)lan_decrpt_frame_key2(stream, text);

        LanFrameCutter cutter(lan_form_head(form), 4095);
        bool has_opened = false;
        LAN_FRAME_S frame;
        for (size_t at = 0, step = 1 + mutate.below(64); at < stream.size(); at += step) {
            cutter.add(std::string_view(stream).substr(at, step));
            while (const auto bytes = cutter.next())
                has_opened |= lan_frame_open(form, *bytes, key, frame) == 0;
        }
        return has_opened;
    });
}

}  // namespace
