// Bytes written as digits, for the tests of the host's messages.
#pragma once

#include <string>
#include <vector>

#include "runtime/uni_codec.h"
#include "tal_zigbee_host_slabs/host_message.h"

using BYTES = std::vector<uint8_t>;

// Blanks don't count.
inline BYTES bytes_from(std::string digits) {
    std::erase(digits, ' ');
    return uni_ascs_to_hex(digits);
}

inline std::string zeros(size_t count) {
    return std::string(2 * count, '0');
}

inline const std::string LAMP_ID = "1122334455667788";
constexpr EUI64 LAMP = {0x88, 0x77, 0x66, 0x55, 0x44, 0x33, 0x22, 0x11};
