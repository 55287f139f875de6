// Hexadecimal text beside that of uni_codec.h: the check of one from outside, and the
// lower case that most peers want. Pure.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// Ask before uni_ascs_to_hex, which takes any other character for a 0.
constexpr bool is_hex_text(std::string_view text) {
    return text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

// Two digits a byte.
inline std::string lower_hex(std::span<const uint8_t> bytes) {
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string text;
    text.reserve(2 * bytes.size());
    for (const uint8_t byte : bytes) text += {DIGITS[byte >> 4], DIGITS[byte & 0x0F]};
    return text;
}
