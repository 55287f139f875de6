// Hexadecimal text from outside. Pure.
#pragma once

#include <string_view>

// Ask before uni_ascs_to_hex, which takes any other character for a 0.
constexpr bool is_hex_text(std::string_view text) {
    return text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}
