/*
 * Holds the messages of the cloud and of the LAN to their bytes on the wire. A message is a
 * readable head of 15 bytes (version, four zero bytes, serial, source) and then the text, which is
 * sealed for the cloud, encrypted in blocks for LAN version 3.3 and plain for 3.5. The overloads
 * with a leading 1 are for the cloud's road, those without it for the LAN's, and neither may take
 * what it can't verify. ReplayWindow is tested apart, on bare pairs of source and serial.
 */
#include "svc_rori_cloud/cloud_envelope.h"

#include <gtest/gtest.h>

#include "hex_bytes.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

constexpr const char* LOCAL = "LocalKey01234567";
// The length is given because the first byte is zero: without it the string would end there and be
// empty.
const std::string IV("\x00\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0a\x0b", 12);

// What a message on the wire looks like, byte for byte.
void expect_wire(const PROTOCOL_HEAD_S& head, const std::string& key, const std::string& text,
                 const char* wire) {
    // The head goes in front of the sealed part and is also its extra data. It stays readable on
    // the way, but a change to it makes the opening fail.
    const std::string front = protocol_head(head);
    // For the first message below, the head is "2.3" as 322e33, then 00000000, serial 00001234 and
    // source 0a0b0c0d. The IV follows from byte 15 on.
    EXPECT_EQ(cloud_hex(front + cloud_seal_iv(key, IV, front, text)), wire);
    std::string got_text;
    PROTOCOL_HEAD_S got;
    ASSERT_EQ(rori_parse_protocol_data(1, "2.3", from_hex(wire), key, got_text, &got), 0);
    EXPECT_EQ(got_text, text);
    EXPECT_EQ(got.serial, head.serial);
    EXPECT_EQ(got.source, head.source);
}

TEST(CloudEnvelope, KeepsTheFormatOfCommands) {
    expect_wire(
        {"2.3", 0x1234, 0x0A0B0C0D}, LOCAL,
        protocol_text(5, 1709251200, R"({"devId":"gw0123456789abcdef01","dps":{"1":true}})"),
        "322e3300000000000012340a0b0c0d000102030405060708090a0b19391ea9359ef0f08d983a7005624f0a849e"
        "e51247dd2adf86b5da7a610cbb2a965bb7eafe049de07ad153dceb8c5001b797dd5f0d6f8ede9ca3c472a49fc0"
        "56a421fd5903befa37ff3facc470ad35fc6532b2022338f0ad133bdc090adb49b87fd64b847e34");
}

TEST(CloudEnvelope, KeepsTheFormatOfDirectMessages) {
    expect_wire(
        {"2.3", 1, 7}, cloud_key("0123456789abcdef0123456789abcdef", "direct"),
        protocol_text(46, 1709251200, R"({"region":"AY","token":"abcdefgh","env":"pro"})"),
        "322e33000000000000000100000007000102030405060708090a0bd0cde97f8aae44a3be254191566560d018ee"
        "de4c45416645a2406208ab94a38080f23e68ff9d355283aee36fce36d8eb23b52b88c3bd3cfa01b56bbd338a93"
        "ca8241fb949747c97c93515a2f0e6de720f8c2d71886cd0dbfd4cf8f644b612ac4e96386ac");
}

TEST(CloudEnvelope, LeavesLanMessagesReadable) {
    std::string wire;
    ASSERT_EQ(rori_pack_protocol_data("3.5", R"({"dps":{"1":true}})", 4, 0x1234, 9, "", wire), 0);
    // The source was given as 9 but is written as 1, while the serial 0x1234 goes out unchanged.
    EXPECT_EQ(cloud_hex(wire.substr(0, 15)), "332e35000000000000123400000001");
    // The packed text holds the current time, so its beginning and end are compared and the digits
    // between them are left out. The fixed time further down allows a comparison of the whole.
    EXPECT_TRUE(wire.substr(15).starts_with(R"({"protocol":4,"t":)"));
    EXPECT_TRUE(wire.ends_with(R"(,"data":{"dps":{"1":true}}})"));
    std::string text;
    ASSERT_EQ(rori_parse_protocol_data("3.5", wire, "", text), 0);
    EXPECT_EQ(text, wire.substr(15));

    const std::string known = from_hex(
        "332e350000000000001234000000017b2270726f746f636f6c223a342c2274223a313730393235313230302c22"
        "64617461223a7b22647073223a7b2231223a747275657d7d7d");
    text = protocol_text(4, 1709251200, R"({"dps":{"1":true}})");
    EXPECT_EQ(protocol_head({"3.5", 0x1234, 1}) + text, known);
    std::string got;
    ASSERT_EQ(rori_parse_protocol_data("3.5", known, "", got), 0);
    EXPECT_EQ(got, text);
}

TEST(CloudEnvelope, EncryptsCommandsForOlderLanDevices) {
    std::string wire;
    ASSERT_EQ(rori_pack_protocol_data("3.3", R"({"dps":{"1":true}})", 5, 0x1234, 0, LOCAL, wire),
              0);
    EXPECT_EQ(cloud_hex(wire.substr(0, 15)), "332e33000000000000123400000000");
    // The cipher works on blocks of 16 bytes, so what follows the head is padded to a multiple of
    // 16.
    EXPECT_EQ((wire.size() - 15) % 16, 0U);
    std::string text;
    ASSERT_EQ(rori_parse_protocol_data("3.3", wire, LOCAL, text), 0);
    // Version 3.3 adds "t" behind the members of the command itself; it has neither the "protocol"
    // nor the "data" around them that 3.5 has.
    EXPECT_TRUE(text.starts_with(R"({"dps":{"1":true},"t":)")) << text;
    EXPECT_NE(rori_parse_protocol_data("3.3", wire, "OtherKey01234567", text), 0);
    // 20 bytes leave 5 behind the head, less than one block.
    EXPECT_NE(rori_parse_protocol_data("3.3", wire.substr(0, 20), LOCAL, text), 0);
    // "7" is valid JSON but no object, so there is no place to add the time.
    EXPECT_EQ(rori_pack_protocol_data("3.3", "7", 5, 1, 0, LOCAL, wire), -1);
}

TEST(CloudEnvelope, OpensOnlyWholeMessagesOfItsOwnRoad) {
    std::string wire;
    // The members of the second JSON text end up beside "data", not inside it, as the last check
    // on this message shows.
    ASSERT_EQ(
        rori_pack_special_protocol_data(1, "2.3", "{}", R"({"type":"x"})", 11, 1, 2, LOCAL, wire),
        0);
    std::string text;
    for (size_t size = 0; size < wire.size(); size++)
        EXPECT_NE(rori_parse_protocol_data(1, "2.3", wire.substr(0, size), LOCAL, text), 0) << size;
    // Covers the head as well as the sealed part: a flipped bit in the version, serial or source
    // is refused like one in the text.
    for (size_t at = 0; at < wire.size(); at++) {
        std::string flipped = wire;
        flipped[at] ^= 1;
        EXPECT_NE(rori_parse_protocol_data(1, "2.3", flipped, LOCAL, text), 0) << at;
    }
    EXPECT_EQ(text, "");
    ASSERT_EQ(rori_parse_special_protocol_data(1, "2.3", wire, LOCAL, text), 0);
    EXPECT_TRUE(text.ends_with(R"(,"data":{},"type":"x"})")) << text;

    // A readable LAN message must not pass for one of the cloud.
    std::string lan;
    ASSERT_EQ(rori_pack_protocol_data("3.5", "{}", 5, 1, 1, "", lan), 0);
    // Refused under its own version and under the cloud's. Otherwise somebody on the LAN could
    // give orders in the cloud's name without a key.
    EXPECT_EQ(rori_parse_protocol_data(1, "3.5", lan, LOCAL, text), -1);
    EXPECT_EQ(rori_parse_protocol_data(1, "2.3", lan, LOCAL, text), -1);
    EXPECT_EQ(rori_pack_protocol_data(1, "9.9", "{}", 5, 1, 1, LOCAL, lan), -1);
    EXPECT_EQ(rori_pack_protocol_data(1, "2.3", "{}", 5, 1, 1, "short", lan), -2);
}

// The steps share one window, so their order matters. For each source the window knows the highest
// serial and which of those shortly before it have come. With 165 as the highest, 104 is 61 back
// and new, so it is taken; 102 has been here, and 100 is too far back to tell. Five sources fit,
// and a sixth replaces the one not heard for the longest time. Serials are compared across the end
// of 32 bits: after 4294967295, 1 is two ahead and 0 is one back.
TEST(ReplayWindow, TakesEachMessageOnce) {
    const struct {
        const char* what;
        uint32_t source;
        uint32_t serial;
        bool accepted;
    } steps[] = {
        {"first", 1, 100, true},
        {"again", 1, 100, false},
        {"overtook another", 1, 102, true},
        {"overtaken", 1, 101, true},
        {"overtaken again", 1, 101, false},
        {"far ahead", 1, 165, true},
        {"63 back, here before", 1, 102, false},
        {"64 back, here before", 1, 101, false},
        {"61 back, new", 1, 104, true},
        {"65 back", 1, 100, false},
        {"64 ahead", 1, 229, true},
        {"64 back, was the highest", 1, 165, false},
        {"very far ahead", 1, 2000000000, true},
        {"all marks gone", 1, 1999999999, true},
        {"restarted sender", 2, 5, true},
        {"third source", 3, 5, true},
        {"fourth source", 4, 5, true},
        {"fifth source", 5, 5, true},
        {"the first still counts", 1, 2000000000, false},
        {"heard again, so no longer the oldest", 1, 2000000001, true},
        {"sixth source, takes the place of the second", 6, 5, true},
        {"the first still counts", 1, 2000000001, false},
        {"the second is forgotten", 2, 5, true},
        {"a source near its last serial", 7, 4294967295, true},
        {"counts on from 0", 7, 1, true},
        {"overtaken", 7, 0, true},
        {"here before, from before the end", 7, 4294967295, false},
    };
    ReplayWindow window;
    for (const auto& s : steps) {
        SCOPED_TRACE(s.what);
        EXPECT_EQ(window.accept(s.source, s.serial), s.accepted);
    }
}

}  // namespace
