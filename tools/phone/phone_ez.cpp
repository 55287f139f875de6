/*
 * Spells the router's name, its password and a token as a round of numbers and sends that round
 * over the simulated air until stopped. In the broadcast encoding a number becomes a frame's
 * length, in the multicast encoding the last three bytes of its target address. PhoneEz prepares
 * all frames of the round first; its thread then works on copies and adds what differs per
 * sending: direction, sequence number and base length.
 */
#include "tools/phone/phone_ez.h"

#include <algorithm>

#include "runtime/aes128.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "runtime/uni_codec.h"

namespace {

constexpr uint32_t FRAME_GAP_MS = 5;
constexpr int64_t CATCH_UP_MS = 100;  // a fast clock needs several frames after each sleep
constexpr size_t BASES[] = {74, 76};  // to the router, and from it
// Three cipher blocks. With the 6 bytes before them they fill 54 / 2 = 27 groups, codes 0x00 to
// 0x1A; a fourth block would need 35 and run into the token's codes from 0x20.
constexpr size_t MULTICAST_PASSWD_MAX = 48;
constexpr std::string_view MULTICAST_KEY = "k2v8m4q7w1x5z9r3";

// Takes the lowest bit of each byte first and starts from 0. The single byte 0x01 gives 0x5E.
uint8_t crc8(std::string_view bytes) {
    unsigned crc = 0;
    for (const uint8_t byte : bytes_of(bytes))
        for (int bit = 0; bit < 8; bit++)
            crc = (crc ^ byte >> bit) & 1 ? crc >> 1 ^ 0x8C : crc >> 1;
    return uint8_t(crc);
}

// The mark tells the position of each nibble: 0x35 as the first byte becomes 0x13, 0x25. Three
// bytes end at 0x6F at most, below the values from 0x80 that the data groups use.
void add_nibbles(std::vector<uint16_t>& round, std::initializer_list<uint8_t> bytes) {
    uint16_t mark = 0;
    for (const uint8_t byte : bytes)
        for (const int nibble : {byte >> 4, byte & 0x0F})
            round.push_back(uint16_t((mark += 0x10) + nibble));
}

// Each group is a running code above two bytes in little-endian order. A name of 5 bytes makes 1 +
// 1 + 4 + 5 and one to fill up, so 12 bytes in codes 0x40 to 0x45, the first being 0x400500. The
// checksum covers the plain text, also where the sent bytes are encrypted.
void add_field(std::vector<uint32_t>& round, uint32_t code, std::string_view plain,
               std::string_view sent) {
    ByteWriter field;
    field.u8(0).u8(uint8_t(sent.size())).le32(uni_crc32(bytes_of(plain))).text(sent);
    field.fill(sent.size() % 2);
    for (ByteReader in(field.view()); in.left() > 0;) round.push_back(code++ << 16 | in.le16());
}

}  // namespace

std::vector<uint16_t> ez_broadcast_round(std::string_view ssid, std::string_view passwd,
                                         std::string_view token) {
    std::string data = char(passwd.size()) + std::string(passwd) + char(token.size()) +
                       std::string(token) + std::string(ssid);
    // Taken before the data is filled up to whole groups, so it counts the real bytes. A password
    // of 8, a token of 14 and a name of 5 give 29, sent as 8 groups.
    const auto total = uint8_t(data.size());
    const uint8_t total_crc = crc8(std::string(1, char(total)));
    std::vector<uint16_t> round;
    for (int i = 0; i < 4; i++) round.insert(round.end(), {1, 3, 6, 10});
    add_nibbles(round, {total, total_crc});
    add_nibbles(round, {total, total_crc, crc8(data)});
    data.resize((data.size() + 3) / 4 * 4);
    // The ranges keep the kinds apart: checksum and index lie in 0x80 to 0xFF, data bytes in 0x100
    // to 0x1FF. Setting 0x80 leaves seven bits of the checksum.
    for (size_t index = 0; index < data.size() / 4; index++) {
        const std::string group = data.substr(4 * index, 4);
        round.push_back(0x80 | crc8(char(index) + group));
        round.push_back(uint16_t(0x80 | index));
        for (const uint8_t byte : bytes_of(group)) round.push_back(0x100 | byte);
    }
    return round;
}

std::vector<uint32_t> ez_multicast_round(std::string_view ssid, std::string_view passwd,
                                         std::string_view token) {
    if (passwd.size() > MULTICAST_PASSWD_MAX) return {};
    auto sealed = ByteWriter().padded_text(passwd, (passwd.size() + 15) / 16 * 16).take();
    (void)aes128_cbc_encode_raw(sealed, bytes_of(MULTICAST_KEY).first<16>(),
                                std::array<uint8_t, 16>{}, sealed);  // an empty one stays empty
    std::vector<uint32_t> round = {0x785954, 0x795453, 0x7A3130};
    add_field(round, 0x40, ssid, ssid);
    add_field(round, 0x00, passwd, text_of(sealed));
    add_field(round, 0x20, token, token);
    return round;
}

// The order of the three addresses depends on the direction, as in 802.11. The header takes 24
// bytes, so length must not be smaller. The low four bits beside the sequence number belong to the
// fragment number and stay 0.
std::vector<uint8_t> ez_frame(const EZ_FRAME_S& frame) {
    constexpr uint8_t PROTECTED = 0x40;
    ByteWriter out;
    out.u8(0x08).u8(PROTECTED | (frame.from_ds ? 2 : 1)).le16(0);
    if (frame.from_ds) out.bytes(frame.to).bytes(frame.bssid).bytes(frame.from);
    if (!frame.from_ds) out.bytes(frame.bssid).bytes(frame.from).bytes(frame.to);
    out.le16(uint16_t(frame.sequence << 4));
    return out.fill(frame.length - out.size()).take();
}

bool PhoneEz::ez_start(PHONE_EZ_E encoding, const AIR_ROUTER_S& router, std::string_view token) {
    std::vector<EZ_FRAME_S> round;
    if (encoding == PHONE_BROADCAST)
        for (const uint16_t value : ez_broadcast_round(router.ssid, router.passwd, token))
            round.push_back({.length = value});
    else
        for (const uint32_t group : ez_multicast_round(router.ssid, router.passwd, token))
            round.push_back(
                {{1, 0, 0x5E, uint8_t(group >> 16), uint8_t(group >> 8), uint8_t(group)}});
    if (round.empty()) return false;

    // Assigning stops and joins the thread of an earlier start, though the new one is already
    // running by then.
    sender_ = std::jthread([round, router](const std::stop_token& stop) {
        const AirSender air(AIR_TO_GATEWAY);
        int64_t due_ms = plat_now_ms();
        for (size_t count = 0; !stop.stop_requested(); count++) {
            for (const bool from_ds : {false, true}) {
                EZ_FRAME_S frame = round[count % round.size()];
                frame.bssid = router.bssid;
                frame.from_ds = from_ds;
                frame.sequence = uint16_t(count + (from_ds ? 1000 : 0));
                frame.length += BASES[from_ds];
                air.send(router.channel, ez_frame(frame));
            }
            // Limits the arrears to 100 ms: after a long stall about 20 steps follow without a
            // sleep, and the rest is dropped.
            due_ms = std::max(due_ms + FRAME_GAP_MS, plat_now_ms() - CATCH_UP_MS);
            if (const int64_t left_ms = due_ms - plat_now_ms(); left_ms > 0)
                tal_system_sleep(uint32_t(left_ms));
        }
    });
    return true;
}
