// The catalogue: what a simulated device is, as data. A new kind is a row.
//
// A row names clusters, and each brings its usual attributes. Every device has
// Basic, Identify and the OTA client on its first endpoint, and a mains device
// Groups and Scenes on each, but for the endpoint of a Green Power proxy. A maker
// whose name begins with "_TZ" has habits of its own, see device.h.
#pragma once

#include <compare>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "tools/radio/radio_frame.h"

// On this cluster an "attribute" is a DP: its id, the type of its record (0 raw,
// 1 bool, 2 value, 3 text, 4 enum, 5 bitmap) and its bytes, most significant first.
constexpr uint16_t RADIO_DP_CLUSTER = 0xEF00;

// The devices' maker code, and the type of the images that they take.
constexpr uint16_t RADIO_MAKER_CODE = 0x1002, RADIO_IMAGE_TYPE = 0x1602;

constexpr uint16_t RADIO_GREEN_POWER_PROFILE = 0xA1E0;

struct RADIO_ATTR_S {
    uint16_t cluster = 0;
    uint16_t id = 0;
    uint8_t endpoint = 1;
    uint16_t maker = 0;  // the code under which it is read and written; 0: none

    auto operator<=>(const RADIO_ATTR_S&) const = default;
};

struct RADIO_VALUE_S {
    RADIO_ATTR_S at{};
    uint8_t type = 0;
    RADIO_BYTES bytes{};  // as in a frame: least significant first, a text with its length
    bool writable = true;
    bool reported = true;  // a change is told, also if nobody has configured that
};

struct RADIO_ENDPOINT_S {
    uint8_t number = 1;
    uint16_t device_id = 0;
    std::vector<uint16_t> servers{};
    std::vector<uint16_t> clients{};
    uint16_t profile = RADIO_HOME_PROFILE;
};

// A switch without a battery. Its commissioning command carries `head` and `payload`.
struct RADIO_GREEN_POWER_S {
    uint32_t source_id = 0;  // 0: the device is none
    RADIO_BYTES payload{};   // the maker's part, with its check byte
    RADIO_BYTES head{2, 0};  // device id, options, and what the options announce
};

struct RADIO_DEVICE_S {
    std::string kind = "device";
    std::string maker{};
    std::string model{};
    bool sleepy = false;
    std::vector<RADIO_ENDPOINT_S> endpoints{};
    // Beside the usual ones, or in their place. Without a type: the device lacks it.
    std::vector<RADIO_VALUE_S> attributes{};
    RADIO_BYTES link_key{};      // 16 bytes; none: the standard's well-known key
    RADIO_BYTES install_code{};  // with its CRC; gives the link key
    RADIO_GREEN_POWER_S green_power{};
    std::string role{};  // see role.h
};

std::span<const RADIO_DEVICE_S> radio_catalogue();
std::optional<RADIO_DEVICE_S> radio_kind(std::string_view kind);  // a copy, to start a row from

// The row with all clusters and attributes that go without saying.
RADIO_DEVICE_S radio_complete(RADIO_DEVICE_S row);
bool radio_has_habits(const RADIO_DEVICE_S& row);  // those of the maker "_TZ"
