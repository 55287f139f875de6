// The few 802.11 frames that provisioning reads and sends. Pure.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "runtime/bytes.h"
#include "wifi_provisioning/link/tkl_wifi.h"

// The first byte of a frame.
enum AIR_TYPE_E : uint8_t {
    AIR_DATA_BIT = 0x08,
    AIR_PROBE_REQUEST = 0x40,
    AIR_BEACON = 0x80,
    AIR_AUTHENTICATION = 0xB0,
};

enum AIR_ELEMENT_E : uint8_t { AIR_SSID = 0, AIR_RATES = 1, AIR_CHANNEL = 3, AIR_VENDOR = 221 };

constexpr WIFI_MAC AIR_EVERYBODY = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

struct AIR_HEAD_S {
    uint8_t type = 0;
    uint8_t flags = 0;
    WIFI_MAC address1{}, address2{}, address3{};
    uint16_t sequence = 0;  // 12 bits
};
AIR_HEAD_S air_read_head(ByteReader& in);
ByteWriter air_write_head(const AIR_HEAD_S& head);

// Makes the reader bad when the next element is another one.
std::span<const uint8_t> air_read_element(ByteReader& in, AIR_ELEMENT_E id);
// The same, and logs another element in the SSID's place.
std::string_view air_read_ssid(ByteReader& in);
void air_write_element(ByteWriter& out, uint8_t id, std::span<const uint8_t> body);

// The authentication request that a sniffing gateway sends to routers. Its mark tells
// the access point of another gateway that no phone has come.
std::vector<uint8_t> air_filter_frame(const WIFI_MAC& bssid, const WIFI_MAC& source);
bool air_is_filter_frame(std::span<const uint8_t> frame);

// Whether the address is of a device like this one: such are neither phones nor routers.
bool air_is_own_kind(const WIFI_MAC& address);
