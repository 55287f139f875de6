// Bytes written as hexadecimal digits; blanks between them don't count.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/uni_codec.h"

inline std::vector<uint8_t> hex_bytes(std::string_view digits) {
    std::string packed(digits);
    std::erase(packed, ' ');
    return uni_ascs_to_hex(packed);
}

// The same bytes in a string.
inline std::string from_hex(std::string_view digits) {
    const std::vector<uint8_t> bytes = hex_bytes(digits);
    return {bytes.begin(), bytes.end()};
}
