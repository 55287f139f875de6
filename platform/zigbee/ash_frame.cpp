/*
 * Turns frames into line bytes and line bytes back into frames. Encoding runs in a fixed order:
 * control byte, scrambled data, CRC over both, then escaping and the closing flag. AshDecoder
 * undoes this from the other end: take() unescapes into bytes_ until a flag comes, then
 * end_frame() checks the CRC and has parse() sort the control byte and unscramble. An error sticks
 * in the decoder's flags until the next ASH_FLAG or ASH_CANCEL clears them.
 */
#include "platform/zigbee/ash_frame.h"

#include <array>

namespace {

constexpr uint8_t ESCAPE = 0x7D, XON = 0x11, XOFF = 0x13, SUBSTITUTE = 0x18, WAKE = 0xFF;
constexpr uint8_t ESCAPE_BIT = 0x20;
constexpr uint8_t ACK = 0x80, NAK = 0xA0, RST = 0xC0, RSTACK = 0xC1, ERROR = 0xC2;
constexpr uint8_t REPEATED_BIT = 0x08;
constexpr uint16_t CRC_START = 0xFFFF;
constexpr size_t CRC_SIZE = 2, FRAME_MAX = 1 + ASH_DATA_MAX + CRC_SIZE;

constexpr auto CRC_TABLE = [] {
    std::array<uint16_t, 256> table{};
    for (unsigned i = 0; i < table.size(); ++i) {
        // Bits that move above bit 15 do no harm: the test looks at 0x8000 alone and the cast cuts
        // them off. Entry 1 starts as 0x0100, is 0x8000 after seven shifts, and the eighth leaves
        // 0x1021.
        unsigned crc = i << 8;
        for (int bit = 0; bit < 8; ++bit) crc = crc & 0x8000 ? crc << 1 ^ 0x1021 : crc << 1;
        table[i] = uint16_t(crc);
    }
    return table;
}();

// Its own inverse.
void scramble(std::span<uint8_t> data) {
    // The mask depends on the position, not on the data, so a second pass restores the bytes. It
    // runs 0x42, 0x21, 0xA8, 0x54 and starts anew for each call.
    uint8_t mask = 0x42;
    for (uint8_t& byte : data) {
        byte ^= mask;
        mask = mask & 1 ? mask >> 1 ^ 0xB8 : mask >> 1;
    }
}

bool is_reserved(uint8_t byte) {
    return byte == ASH_FLAG || byte == ESCAPE || byte == XON || byte == XOFF ||
           byte == SUBSTITUTE || byte == ASH_CANCEL;
}

uint8_t control_of(const ASH_FRAME_S& frame) {
    const uint8_t ack = frame.ack & 7;
    switch (frame.type) {
        case ASH_TYPE_E::data:
            // Number 3, repeated, ack 5 gives 0x30 | 0x08 | 5 = 0x3D; parse() takes it apart
            // again.
            return uint8_t((frame.number & 7) << 4 | (frame.repeated ? REPEATED_BIT : 0) | ack);
        case ASH_TYPE_E::ack:
            return ACK | ack;
        case ASH_TYPE_E::nak:
            return NAK | ack;
        case ASH_TYPE_E::rst:
            return RST;
        case ASH_TYPE_E::rstack:
            return RSTACK;
        case ASH_TYPE_E::error:
            break;
    }
    return ERROR;
}

// A control byte belongs to the kind whose `control` is left after masking. No two rows match the
// same byte, so their order is free, and a wrong length can fail at once.
struct KIND_S {
    uint8_t mask, control;
    ASH_TYPE_E type;
    size_t data_min, data_max;
};
constexpr KIND_S KINDS[] = {
    {0x80, 0x00, ASH_TYPE_E::data, ASH_DATA_MIN, ASH_DATA_MAX},
    {0xE0, ACK, ASH_TYPE_E::ack, 0, 0},
    {0xE0, NAK, ASH_TYPE_E::nak, 0, 0},
    {0xFF, RST, ASH_TYPE_E::rst, 0, 0},
    {0xFF, RSTACK, ASH_TYPE_E::rstack, 2, 2},
    {0xFF, ERROR, ASH_TYPE_E::error, 2, 2},
};

bool parse(uint8_t control, std::span<const uint8_t> data, ASH_FRAME_S& frame) {
    for (const KIND_S& kind : KINDS) {
        if ((control & kind.mask) != kind.control) continue;
        if (data.size() < kind.data_min || data.size() > kind.data_max) return false;
        const bool is_data = kind.type == ASH_TYPE_E::data;
        frame.type = kind.type;
        frame.number = is_data ? control >> 4 : 0;
        frame.ack = control < RST ? control & 7 : 0;
        frame.repeated = is_data && (control & REPEATED_BIT);
        frame.data.assign(data.begin(), data.end());
        if (is_data) scramble(frame.data);
        return true;
    }
    return false;
}

}  // namespace

uint16_t zb_crc16(std::span<const uint8_t> bytes, uint16_t start) {
    uint16_t crc = start;
    for (const uint8_t byte : bytes) crc = uint16_t(crc << 8 ^ CRC_TABLE[crc >> 8 ^ byte]);
    return crc;
}

void ash_frame_encode(const ASH_FRAME_S& frame, std::vector<uint8_t>& line) {
    std::vector<uint8_t> plain;
    plain.reserve(1 + frame.data.size() + CRC_SIZE);
    plain.push_back(control_of(frame));
    for (const uint8_t byte : frame.data) plain.push_back(byte);
    if (frame.type == ASH_TYPE_E::data) scramble(std::span(plain).subspan(1));
    // Over the scrambled but not yet escaped bytes, as the decoder sees them. With the high byte
    // sent first, the CRC over the frame and its own CRC is 0, which end_frame() tests.
    const uint16_t crc = zb_crc16(plain, CRC_START);
    plain.push_back(uint8_t(crc >> 8));
    plain.push_back(uint8_t(crc));

    // Put in outside the loop, which would escape it.
    if (frame.type == ASH_TYPE_E::rst) line.push_back(ASH_CANCEL);
    for (const uint8_t byte : plain) {
        if (is_reserved(byte)) line.push_back(ESCAPE);
        line.push_back(is_reserved(byte) ? byte ^ ESCAPE_BIT : byte);
    }
    line.push_back(ASH_FLAG);
}

ASH_READ_E AshDecoder::take(uint8_t byte) {
    switch (byte) {
        case ASH_FLAG:
            return end_frame();
        case ASH_CANCEL:
            begin_frame();
            return ASH_READ_E::more;
        case SUBSTITUTE:
            spoilt_ = true;
            return ASH_READ_E::more;
        case ESCAPE:
            escaped_ = true;
            return ASH_READ_E::more;
        case XON:
        case XOFF:
            return ASH_READ_E::more;
    }
    // WAKE is dropped just in front of a frame; later, or after an ESCAPE, it is an ordinary byte.
    if (skipping_ || (byte == WAKE && bytes_.empty() && !escaped_)) return ASH_READ_E::more;
    // A full frame has 1 + 220 + 2 = 223 unescaped bytes, so the 224th is the one that is
    // reported.
    if (bytes_.size() == FRAME_MAX) {
        skipping_ = true;
        return ASH_READ_E::too_long;
    }
    bytes_.push_back(escaped_ ? byte ^ ESCAPE_BIT : byte);
    escaped_ = false;
    return ASH_READ_E::more;
}

ASH_READ_E AshDecoder::end_frame() {
    ASH_READ_E result = ASH_READ_E::bad;
    // Flags in a row are no error, and a frame that was too long has been reported already.
    if (skipping_ || (bytes_.empty() && !spoilt_)) {
        result = ASH_READ_E::more;
    } else if (!spoilt_ && bytes_.size() > CRC_SIZE && zb_crc16(bytes_, CRC_START) == 0 &&
               parse(bytes_[0], std::span(bytes_).subspan(1, bytes_.size() - 1 - CRC_SIZE),
                     frame_)) {
        result = ASH_READ_E::frame;
    }
    begin_frame();
    return result;
}

void AshDecoder::begin_frame() {
    bytes_.clear();
    escaped_ = spoilt_ = skipping_ = false;
}
