// Bytes as the tests of the radio write them: "7E 01".
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/uni_codec.h"
#include "tests/hex_bytes.h"

inline std::vector<uint8_t> hex(std::string_view text) {
    return hex_bytes(text);
}

inline std::string hex_text(std::span<const uint8_t> bytes) {
    std::string text;
    for (const uint8_t& byte : bytes)
        text += (text.empty() ? "" : " ") + uni_hex_to_ascs({&byte, 1});
    return text;
}
