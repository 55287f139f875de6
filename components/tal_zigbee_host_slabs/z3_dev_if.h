// The join record: what the host has learnt of a device, as the device layer gets it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/zigbee/zigbee_types.h"

// A device's id is its EUI-64 as zb_eui64_text gives it. None unless the text is
// 16 hexadecimal digits, of either case.
std::optional<EUI64> z3_eui64_parse(std::string_view dev_id);

constexpr size_t Z3_DEV_IF_BYTES = 1132;
constexpr size_t Z3_MAX_ENDPOINTS = 20;
constexpr size_t Z3_MAX_CLUSTERS = 20;  // of one endpoint
constexpr size_t Z3_MAX_NAME = 32;      // characters of a maker or a model
constexpr size_t Z3_MAX_PID = 16;

// How far the interview has come; rori_gw_host_device_join.cpp has the moves.
enum Z3_DEV_STATUS_E : uint32_t {
    Z3_DEV_NEW = 0,
    Z3_DEV_READ_BASIC = 1,
    Z3_DEV_READ_FFC0 = 2,
    Z3_DEV_WAIT_ENDPOINTS = 3,
    Z3_DEV_WAIT_DESCRIPTORS = 4,
    Z3_DEV_READ_SPECIAL = 5,
    Z3_DEV_CONFIGURE = 6,
};

enum Z3_BIND_MSG_E : uint32_t {
    Z3_BIND_MSG_NOT_SENT = 0,
    Z3_BIND_MSG_FAILED = 1,  // or being sent
    Z3_BIND_MSG_SENT = 2,
};

// Bits of `attrFlags`: the Basic attributes that the device has answered.
enum Z3_ATTR_FLAG_E : uint8_t {
    Z3_ATTR_MANU_NAME = 0x01,
    Z3_ATTR_ZCL_VERSION = 0x02,
    Z3_ATTR_APP_VERSION = 0x04,
    Z3_ATTR_MODEL_ID = 0x08,
    Z3_ATTR_POWER_SOURCE = 0x10,
    Z3_ATTR_RESET_FACTORY = 0x20,  // 0xFFFE
    Z3_ATTR_RORI_NAME = 0x40,      // 0xFFC0, also when it was refused
};

constexpr uint8_t Z3_POWER_MAINS = 1;
constexpr uint8_t Z3_POWER_BATTERY = 3;

using Z3_CLUSTER_LIST = std::array<uint16_t, Z3_MAX_CLUSTERS>;

struct TY_Z3_DEV_IF_S {
    std::string nodeEuiStr;

    // One slot for each endpoint, the first `ucEndNum` in use.
    std::array<uint16_t, Z3_MAX_ENDPOINTS> profileId{};
    std::array<uint16_t, Z3_MAX_ENDPOINTS> devid{};
    std::array<uint8_t, Z3_MAX_ENDPOINTS> ucEnd{};
    uint8_t ucEndNum = 0;
    std::array<Z3_CLUSTER_LIST, Z3_MAX_ENDPOINTS> clusters{};  // servers, then clients, then 0
    uint16_t sdMask = 0;  // the slots, of the first 16, whose descriptor has come

    uint32_t dev_status = Z3_DEV_NEW;
    bool cSpcFlag = false;  // no special read is awaited
    bool basicDone = false;

    uint8_t zclver = 0;
    uint8_t appVer = 0;
    std::string manuName;
    std::string modeId;
    uint8_t power_source = 0;
    uint8_t ucType = 0;  // the kind of zone, plug, covering or occupancy sensor
    bool ucIsTypeVaild = false;

    uint32_t stepTime = 0;  // seconds of the steady clock
    uint8_t retryCnt = 0;
    uint16_t nodeId = 0;
    uint8_t attrFlags = 0;
    bool readOneByOne = false;
    uint8_t cRejoinFlag = 0;
    bool isFastJoin = false;  // known by its names: `uddd`, `uddd2`, `pid` and `sw_ver` are set
    uint32_t bindMsgState = Z3_BIND_MSG_NOT_SENT;
    uint32_t bindMsgTicks = 0;  // of 10 ms, since the first send failed

    uint32_t uddd = 0;
    uint32_t uddd2 = 0;
    std::string pid;
    std::string sw_ver;
    uint8_t resetFactoryFlag = 0;
    bool isOem = false;
    std::array<uint8_t, 8> abilityBits{};

    bool operator==(const TY_Z3_DEV_IF_S&) const = default;
};

// Z3_DEV_IF_BYTES bytes. A text that is too long for its field is cut.
std::vector<uint8_t> z3_dev_if_encode(const TY_Z3_DEV_IF_S& dev);
// None for fewer bytes, or for more than Z3_MAX_ENDPOINTS endpoints.
std::optional<TY_Z3_DEV_IF_S> z3_dev_if_decode(std::span<const uint8_t> bytes);

// The first endpoint slot in use that lists the cluster. Unused places hold 0,
// so almost every endpoint lists Basic.
std::optional<size_t> z3_dev_if_find_cluster(const TY_Z3_DEV_IF_S& dev, uint16_t cluster);
