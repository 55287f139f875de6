#include "svc_bt/ble_frame.h"

#include <gmock/gmock.h>

#include "runtime/uni_codec.h"
#include "svc_bt/ble_adv.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tests/mutator.h"

namespace {

constexpr char UUID[] = "rori0123456789ab";
constexpr BLE_BLOCK IV = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
const BLE_KEYS_S KEYS = {.auth_key = ble_bytes_of<32>("0123456789abcdef0123456789abcdef"),
                         .login_key = ble_bytes_of<6>("0123456789abcdef"),
                         .pair_rand = ble_bytes_of<6>("aabbcc"),
                         .regist_key = IV};
using PACKETS = std::vector<BLE_BYTES>;

std::string hex(std::span<const uint8_t> bytes) {
    return cloud_hex(text_of(bytes));
}

BLE_BYTES plain(uint32_t sn, uint16_t cmd, const BLE_BYTES& data, int claims_more = 0) {
    ByteWriter out;
    out.be32(sn).be32(0).be16(cmd).be16(uint16_t(data.size() + claims_more)).bytes(data);
    return out.be16(rori_crc16(out.view())).take();
}

BLE_BYTES sealed(const BLE_BYTES& text, uint8_t mode = BLE_MODE_LOGIN,
                 const BLE_KEYS_S& keys = KEYS) {
    BLE_BYTES frame;
    EXPECT_EQ(rori_ble_encrypt(keys, mode, IV, text, frame), 0);
    return frame;
}

PACKETS cut(const BLE_BYTES& frame) {
    return rori_ble_mutli_tsf_encode(frame, 0);
}

struct Gateway {
    explicit Gateway(const BLE_KEYS_S& keys = KEYS) { transport.keys = keys; }
    int feed(const PACKETS& packets, BLE_GATE_S gate = {true, true}) {
        int ret = OPRT_BLE_MORE;
        for (size_t i = 0; i < packets.size() && ret == OPRT_BLE_MORE; i++)
            ret = transport.ty_ble_rx_proc(packets[i], gate, command);
        return ret;
    }

    BleTransport transport;
    BLE_COMMAND_S command;
};

TEST(BleFrame, HasTheAgreedKeysAndBytes) {
    const char* expected[] = {
        "", "ea98dc55ca4a1751eae11ab61d85a77b", "2bea75606d01547d5b5e5cf8a5e1b015",
        "", "d6a9a933c8aafc51e55ac0662b6e4d4a", "f356b8f49e12657c56b956943cf4db7d",
        ""};
    for (uint8_t mode = 1; mode < std::size(expected); mode++) {
        BLE_BLOCK key;
        EXPECT_EQ(ble_key_generate(KEYS, mode, key) ? hex(key) : "", expected[mode]);
    }
    const BLE_BYTES request = plain(1, 0, {});
    EXPECT_EQ(hex(request), "0000000100000000000000009269");
    const PACKETS packets = cut(sealed(request, BLE_MODE_AUTH));
    ASSERT_EQ(packets.size(), 2u);
    EXPECT_EQ(hex(packets[0]), "00213001000102030405060708090a0b0c0d0e0f");
    EXPECT_EQ(hex(packets[1]), "010576eaeae98d14bbb17ce904310a9bda");
    Gateway gateway({.auth_key = KEYS.auth_key});
    EXPECT_EQ(gateway.feed(packets, {}), 0);
    EXPECT_EQ(gateway.command, (BLE_COMMAND_S{1, 0, {}, BLE_MODE_AUTH}));
}

TEST(BleFrame, AdvertisesItsProductOnlyWhileUnbound) {
    const BLE_IDENTITY_S identity = ble_identity_of(UUID, "homegateway00001", 0);
    const auto unbound = rori_ble_adv_build(identity, {.has_cable = true});
    EXPECT_EQ(hex(unbound.advertising),
              "020106030201a2141601a200" + hex(bytes_of("homegateway00001")));
    EXPECT_EQ(hex(unbound.scan_response),
              "0309545919ffd007010300020c00a27048dc6b6d4b7299914c721873fdd4");
    const auto bound = rori_ble_adv_build(identity, {true, KEYS.login_key, true});
    EXPECT_EQ(hex(bound.advertising), "020106030201a2141601a20018583434cbab19dc926cbef1aece465a");
    EXPECT_EQ(hex(bound.scan_response),
              "0309545919ffd007800300000c009607c7775228e9c9751a9e44e5d6cb16");

    const BLE_IDENTITY_S packed = ble_identity_of("0123-Z2a000000000000", "seventeen-letters", 1);
    EXPECT_EQ(hex(packed.device_id), "00108303d08a000000000000000000ff");
    EXPECT_EQ(hex(rori_ble_adv_build(packed, {}).advertising), "020106030201a2041601a200");
}

TEST(BleFrame, CarriesTheLongestFrameThoughPacketsAreRepeated) {
    Gateway sender, receiver;
    PACKETS packets, twice;
    BLE_COMMAND_S command = {0, 0x21, BLE_BYTES(979, 7), BLE_MODE_LOGIN_PAIRED};
    EXPECT_EQ(sender.transport.rori_ble_data_packaging(command, packets), -1);
    command.data.pop_back();
    ASSERT_EQ(sender.transport.rori_ble_data_packaging(command, packets), 0);
    for (const BLE_BYTES& packet : packets) twice.insert(twice.end(), 2, packet);
    EXPECT_EQ(receiver.feed(twice), 0);
    command.sn = 1;
    EXPECT_EQ(receiver.command, command);
}

TEST(BleFrame, RefusesWhatIsSpoiltAndTakesTheNextGoodOne) {
    const BLE_BYTES text = plain(5, BLE_CMD_UNBIND, BLE_BYTES(20, 1));
    const BLE_BYTES frame = sealed(text);
    const PACKETS good = cut(frame);
    const auto changed = [](auto bytes, size_t at, uint8_t value) {
        return bytes[at] = value, bytes;
    };
    const struct {
        const char* what;
        PACKETS packets;
        int ret = -2;
        BLE_GATE_S gate = {true, true};
    } cases[] = {
        {"empty", {{}}},
        {"cut head", {{0, 0x80}}},
        {"endless number", {BLE_BYTES(20, 0xFF)}},
        {"total of 0", {{0, 0, 0x30}}},
        {"total of 1025", {{0, 0x81, 0x08, 0x30, 1}}},
        {"none begun", {good[1]}, OPRT_BLE_OUT_OF_ORDER},
        {"one left out", {good[0], good[2]}, OPRT_BLE_OUT_OF_ORDER},
        {"version 1", {changed(good[0], 2, 0x10), good[1], good[2], good[3]}},
        {"mode 3", cut(changed(frame, 0, 3))},
        {"mode 6", cut(changed(frame, 0, 6))},
        {"plain while bound", cut(sealed(text, BLE_MODE_PLAIN))},
        {"no block", cut({frame.begin(), frame.begin() + 17})},
        {"half a block", cut({frame.begin(), frame.end() - 8})},
        {"wrong CRC", cut(sealed(changed(text, 12, 2)))},
        {"length beyond the text", cut(sealed(plain(5, 5, {}, 3)))},
        {"not paired", cut(sealed(plain(2, BLE_CMD_UNBIND, {}))), -2, {}},
        {"old number", cut(sealed(plain(1, 0, {}))), OPRT_BLE_OLD_NUMBER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Gateway gateway;
        ASSERT_EQ(gateway.feed(cut(sealed(plain(1, 0, {1, 2})))), 0);
        EXPECT_EQ(gateway.feed(c.packets, c.gate), c.ret);
        EXPECT_EQ(gateway.feed(good), 0);
        EXPECT_EQ(gateway.command.data, BLE_BYTES(20, 1));
    }
    EXPECT_EQ(Gateway(BLE_KEYS_S{}).feed(cut(sealed(text, BLE_MODE_LOGIN, {}))), -2);  // six zeros
}

TEST(BleFrame, SurvivesSpoiltInput) {
    const uint8_t modes[] = {BLE_MODE_PLAIN, BLE_MODE_AUTH, BLE_MODE_LOGIN, BLE_MODE_LOGIN_PAIRED};
    fuzz([&](Mutator& mutate) {
        BLE_BYTES text = plain(5, BLE_CMD_NET_CONFIG, BLE_BYTES(mutate.below(40), 1));
        text.resize(text.size() - 2);
        text = mutate.bytes(text);
        text.resize(std::min<size_t>(text.size(), 900));
        text = ByteWriter().bytes(text).be16(rori_crc16(text)).take();
        const BLE_BYTES frame = sealed(text, mutate.pick(modes));
        PACKETS packets = cut(mutate.one_in(4) ? mutate.bytes(frame) : frame);
        for (BLE_BYTES& packet : packets)
            if (mutate.one_in(8)) packet = mutate.bytes(packet);
        return Gateway().feed(packets, {mutate.one_in(2), true}) == 0;
    });
}

}  // namespace
