// ASH frames: the envelope of everything on the serial line to the radio.
//
// A frame is a control byte, data, a CRC-16 and the flag 0x7E. The data of a
// DATA frame are scrambled, and bytes that mean something to the line are
// escaped. This is the codec alone, the same for both ends; ash_link.h has the
// host's rules for acknowledging and repeating.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

constexpr uint8_t ASH_FLAG = 0x7E;
constexpr uint8_t ASH_CANCEL = 0x1A;  // discards what the line has carried since the last flag
constexpr uint8_t ASH_VERSION = 2;
constexpr size_t ASH_DATA_MIN = 3, ASH_DATA_MAX = 220;

enum class ASH_TYPE_E { data, ack, nak, rst, rstack, error };

struct ASH_FRAME_S {
    ASH_TYPE_E type = ASH_TYPE_E::data;
    uint8_t number = 0;           // DATA: its own, modulo 8
    uint8_t ack = 0;              // DATA, ACK, NAK: the number that the sender expects next
    bool repeated = false;        // DATA
    std::vector<uint8_t> data{};  // DATA: plain; RSTACK, ERROR: {version, reason}

    bool operator==(const ASH_FRAME_S&) const = default;
};

// Polynomial 0x1021, not reflected. ASH starts at 0xFFFF, XMODEM at 0.
uint16_t zb_crc16(std::span<const uint8_t> bytes, uint16_t start);

// Appends the frame as it goes on the line; RST has ASH_CANCEL in front.
void ash_frame_encode(const ASH_FRAME_S& frame, std::vector<uint8_t>& line);

enum class ASH_READ_E {
    more,      // nothing has ended yet
    frame,     // a sound frame has ended
    bad,       // a frame has ended that is spoilt, or has a wrong CRC, control byte or length
    too_long,  // no flag came in time; told once, the rest up to the flag is skipped
};

// Takes the line's bytes one by one.
class AshDecoder final {
public:
    ASH_READ_E take(uint8_t byte);
    const ASH_FRAME_S& frame() const { return frame_; }  // the last sound one

private:
    ASH_READ_E end_frame();
    void begin_frame();

    std::vector<uint8_t> bytes_;
    bool escaped_ = false;
    bool spoilt_ = false;
    bool skipping_ = false;
    ASH_FRAME_S frame_;
};
