// The words of the radio kit: addresses, keys, statuses, messages.
//
// The kit is our own small layer over a Zigbee co-processor that speaks EZSP on
// a serial line. It knows no gateway, and has no thread, lock, port or store:
// everything in this folder is called from the host's loop alone, and reaches
// upwards only through the hooks of framework.h.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

using EUI64 = std::array<uint8_t, 8>;  // least significant byte first
using ZB_KEY = std::array<uint8_t, 16>;
using ZB_BYTES = std::span<const uint8_t>;

constexpr EUI64 ZB_EUI64_ANY = {0xFF, 0xFF, 0xFF, 0xFF,
                                0xFF, 0xFF, 0xFF, 0xFF};  // no device has it

std::string zb_eui64_text(const EUI64& eui64);  // 16 lower-case digits, most significant first

constexpr uint16_t ZB_COORDINATOR = 0x0000;
constexpr uint16_t ZB_NO_NODE = 0xFFFF;
constexpr uint16_t ZB_LOST_NODE = 0xFFFE;      // of a device whose node id another one has now
constexpr uint16_t ZB_BROADCAST_MIN = 0xFFF8;  // no node has an id from here on
constexpr uint16_t ZB_BROADCAST_ROUTERS = 0xFFFC;
constexpr uint16_t ZB_BROADCAST_AWAKE = 0xFFFD;

constexpr uint8_t ZB_HOME_ENDPOINT = 1, ZB_GP_ENDPOINT = 242;
constexpr uint16_t ZB_HOME_PROFILE = 0x0104, ZB_GP_PROFILE = 0xA1E0;

// Results of the kit are the co-processor's status bytes, not negative codes.
using EmberStatus = int;
constexpr EmberStatus ZB_OK = 0x00;
constexpr EmberStatus ZB_FAILED = 0x01;  // also: the co-processor did not answer
constexpr EmberStatus ZB_BAD_ARGUMENT = 0x02;
constexpr EmberStatus ZB_SLEEPER_AWAY = 0x42;
constexpr EmberStatus ZB_DELIVERY_FAILED = 0x66;
constexpr EmberStatus ZB_INVALID_CALL = 0x70;
constexpr EmberStatus EMBER_MAX_MESSAGE_LIMIT_REACHED = 0x72;
constexpr EmberStatus ZB_MESSAGE_TOO_LONG = 0x74;
constexpr EmberStatus ZB_NETWORK_UP = 0x90;
constexpr EmberStatus ZB_NETWORK_DOWN = 0x91;
constexpr EmberStatus ZB_NOT_JOINED = 0x93;
constexpr EmberStatus ZB_NETWORK_BUSY = 0xA1;
constexpr EmberStatus ZB_BAD_CRC = 0xBD;

using EmberNetworkStatus = int;
constexpr EmberNetworkStatus ZB_NO_NETWORK = 0;
constexpr EmberNetworkStatus ZB_JOINED = 2;
constexpr EmberNetworkStatus ZB_STATE_UNKNOWN = 255;  // the co-processor did not answer

struct ZB_NETWORK_PARAMETERS_S {
    EUI64 extended_pan_id{};
    uint16_t pan_id = 0;
    int8_t power_dbm = 0;
    uint8_t channel = 0;
    uint8_t update_id = 0;
    uint32_t channel_mask = 0;
};

constexpr uint16_t ZB_APS_RETRY = 0x0040;
constexpr uint16_t ZB_APS_ADDRESS_DISCOVERY = 0x1000;
constexpr uint16_t ZB_APS_USUAL = ZB_APS_RETRY | ZB_APS_ADDRESS_DISCOVERY;

struct ZB_APS_S {
    uint16_t profile = 0;
    uint16_t cluster = 0;
    uint8_t source_endpoint = 0;
    uint8_t destination_endpoint = 0;
    uint16_t options = 0;
    uint16_t group = 0;
    uint8_t sequence = 0;
};

enum class ZB_CAST_E { unicast, group, broadcast };

// A received message. Its bytes are borrowed for the length of the call.
struct ZB_MESSAGE_S {
    ZB_CAST_E cast = ZB_CAST_E::unicast;
    ZB_APS_S aps{};
    uint8_t lqi = 0;  // of the last hop
    int8_t rssi = 0;
    uint16_t sender = 0;
    ZB_BYTES bytes{};  // all behind the APS header; ZDO: from the sequence number on
};

// A received message with its ZCL header taken apart.
struct ZB_COMMAND_S : ZB_MESSAGE_S {
    bool cluster_specific = false;  // else a global command
    bool to_client = false;
    bool no_default_response = false;
    std::optional<uint16_t> maker{};  // of a manufacturer-specific command
    uint8_t sequence = 0;
    uint8_t id = 0;
    ZB_BYTES payload{};
    bool answered = false;  // so no default response follows
};

// The end of a send.
struct ZB_SENT_S {
    ZB_CAST_E cast = ZB_CAST_E::unicast;
    uint16_t destination = 0;  // node, group or broadcast address
    ZB_APS_S aps{};
    EmberStatus status = ZB_OK;
    ZB_BYTES bytes{};
};

// What the trust centre is told about a device.
enum : uint8_t {
    ZB_JOIN_SECURED_REJOIN = 0,
    ZB_JOIN_UNSECURED_JOIN = 1,
    ZB_JOIN_DEVICE_LEFT = 2,
    ZB_JOIN_UNSECURED_REJOIN = 3,
};
struct ZB_JOIN_S {
    uint16_t node = 0;
    EUI64 eui64{};
    uint8_t status = 0;
    uint8_t decision = 0;
    uint16_t parent = 0;
};

// How the exchange of a link key ended.
enum : uint8_t { ZB_KEY_TIMEOUT = 0x32, ZB_KEY_FAILED = 0x33, ZB_KEY_VERIFIED = 0x34 };

// A network that was heard, or the energy on a channel: PAN id 0xFFFF, LQI 255.
struct ZB_SCAN_RESULT_S {
    uint16_t pan_id = 0xFFFF;
    uint8_t channel = 0;
    int8_t rssi = 0;
    uint8_t lqi = 255;
};

// A Green Power device: a switch without battery, and without node id.
enum : uint8_t { ZB_GP_BY_SOURCE_ID = 0, ZB_GP_BY_IEEE = 2 };
struct ZB_GPD_ADDRESS_S {
    EUI64 id{};  // a source id is the four low bytes, the others are 0
    uint8_t application = ZB_GP_BY_SOURCE_ID;
    uint8_t endpoint = 0;  // only with ZB_GP_BY_IEEE

    uint32_t source_id() const {
        return uint32_t{id[3]} << 24 | uint32_t{id[2]} << 16 | uint32_t{id[1]} << 8 | id[0];
    }
};

// What a device says about itself when it is commissioned, filled up with zeros.
using ZB_GP_RECORD = std::array<uint8_t, 56>;

struct ZB_OTA_ID_S {
    uint16_t maker = 0;
    uint16_t image_type = 0;
    uint32_t version = 0;

    bool operator==(const ZB_OTA_ID_S&) const = default;
};
