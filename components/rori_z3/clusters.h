// The numbers of the profiles and clusters that the device layer speaks.
#pragma once

#include <cstdint>

enum Z3_PROFILE_E : uint16_t {
    Z3_PROFILE_HA = 0x0104,
    Z3_PROFILE_GREEN_POWER = 0xA1E0,
    Z3_PROFILE_ZLL = 0xC05E,
};

enum Z3_CLUSTER_E : uint16_t {
    Z3_CLUSTER_BASIC = 0x0000,
    Z3_CLUSTER_POWER_CONFIG = 0x0001,
    Z3_CLUSTER_GROUPS = 0x0004,
    Z3_CLUSTER_SCENES = 0x0005,
    Z3_CLUSTER_ON_OFF = 0x0006,
    Z3_CLUSTER_LEVEL = 0x0008,
    Z3_CLUSTER_OTA = 0x0019,
    Z3_CLUSTER_GREEN_POWER = 0x0021,
    Z3_CLUSTER_THERMOSTAT = 0x0201,
    Z3_CLUSTER_FAN = 0x0202,
    Z3_CLUSTER_COLOUR = 0x0300,
    Z3_CLUSTER_TEMPERATURE = 0x0402,
    Z3_CLUSTER_HUMIDITY = 0x0405,
    Z3_CLUSTER_ELECTRICAL = 0x0B04,

    Z3_CLUSTER_BLOCK_TRANSFER = 0xED00,
    Z3_CLUSTER_WAKE = 0xEE00,     // a sleeper is listening now
    Z3_CLUSTER_PRIVATE = 0xEF00,  // data points as they are
    Z3_CLUSTER_ABILITIES = 0xFC03,
};

constexpr uint8_t Z3_ENDPOINT_ALL = 0xFF;
