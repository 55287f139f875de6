// What travels between the gateway and one simulated device.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

using RADIO_BYTES = std::vector<uint8_t>;
using RADIO_EUI = std::array<uint8_t, 8>;  // least significant byte first, as on the line
using RADIO_KEY = std::array<uint8_t, 16>;

constexpr uint16_t RADIO_HOME_PROFILE = 0x0104;
constexpr uint8_t RADIO_ALL_ENDPOINTS = 0xFF;
constexpr size_t RADIO_FRAME_MAX = 196;  // more does not fit into a frame of the serial line

enum class RADIO_TO_E { one, group, all };

struct RADIO_FRAME_S {
    uint16_t cluster = 0;
    RADIO_BYTES bytes{};   // with the ZCL header, or the ZDO's sequence byte
    uint8_t endpoint = 1;  // the device's; 0 is the ZDO, and then `profile` does not count
    RADIO_TO_E to = RADIO_TO_E::one;
    uint16_t group = 0;
    uint16_t profile = RADIO_HOME_PROFILE;
    uint8_t host_endpoint = 1;
    uint16_t options = 0x0040;  // of the APS frame

    // The ZCL header; 0 or nothing when the bytes are too few.
    bool specific() const { return at(0) & 1; }  // a command of the cluster, not a global one
    uint16_t maker() const { return header() == 5 ? uint16_t(at(1) | at(2) << 8) : 0; }
    uint8_t sequence() const { return at(header() - 2); }
    uint8_t command() const { return at(header() - 1); }
    RADIO_BYTES payload() const {
        if (bytes.size() <= header()) return {};
        return {bytes.begin() + ptrdiff_t(header()), bytes.end()};
    }
    size_t header() const { return at(0) & 4 ? 5 : 3; }

private:
    uint8_t at(size_t index) const { return index < bytes.size() ? bytes[index] : 0; }
};
