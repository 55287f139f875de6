// Text as bytes and bytes as text: the same memory, seen the other way.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

inline std::span<const uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

inline std::string_view text_of(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
