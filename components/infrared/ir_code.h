// Infrared codes as texts, and the pulses that they stand for.
//
// A library's code is a head, which all keys of a remote share, and a key code:
//
//   02 0ED8 0000000000 05 0014 0014 003C 0096 1130        01 %$ 0003 A0 @^
//   mode, 10 Hz, unused, a table of lengths in periods    times to send, then tokens
//
// A token is a symbol, which names an entry of the table, or a run of bits: their number,
// then their bytes. Each bit is a mark and a space. Pure functions, but for the statistic.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr size_t IR_TIMINGS_MAX = 1024;
constexpr size_t IR_LEARNED_MAX_BYTES = 2 * IR_TIMINGS_MAX;
constexpr uint16_t IR_PULSE_MAX_US = 65000;
constexpr uint32_t IR_LEARNED_HZ = 38000;
constexpr uint16_t IR_KEY_DELAY_MS = 300;

using IR_TIMINGS = std::vector<uint16_t>;  // marks and spaces in turn, a mark first

struct TY_IR_TIMECODE_S {
    IR_TIMINGS timings = {};  // microseconds; none: there is nothing to send
    uint8_t send_count = 1;
    uint32_t feq = IR_LEARNED_HZ;
    uint16_t delay = IR_KEY_DELAY_MS;  // after the key
    bool operator==(const TY_IR_TIMECODE_S&) const = default;
};

// In periods of the carrier. None for a text that ends inside a field, and for
// IR_TIMINGS_MAX or more.
IR_TIMINGS rori_ir_code_decode(std::string_view head, std::string_view key_code,
                               uint8_t& send_count, uint16_t& feq_10hz);
int rori_ir_lib2timecode(std::string_view head, std::string_view key_code,
                         TY_IR_TIMECODE_S& out);  // -2: an empty text
uint16_t rori_ir_code_to_us(uint16_t periods, uint32_t feq_hz);

// The inverse. 1, or 0 when a timing has no symbol or the text is longer than `max_size`.
int rori_ir_code_encode(uint8_t send_count, std::span<const uint16_t> timings,
                        std::string_view head, std::string& key_code, size_t max_size);

// The pulses of a learned code, two bytes each with the low one first.
IR_TIMINGS ir_code_timings_of(std::span<const uint8_t> bytes);
// Of hexadecimal digits, up to the first other character.
std::vector<uint8_t> ir_code_hex_bytes(std::string_view text);
// Of base64; none when it is invalid or more than IR_LEARNED_MAX_BYTES.
std::vector<uint8_t> ir_code_learned_bytes(std::string_view text);

// For who studies a remote: counts the first 33 distinct values since the reset, and logs them.
void rori_ir_code_stat(std::span<const uint16_t> timings);
void rori_ir_code_stat_reset();
