// The descriptor words: all that the gateway remembers of what a Zigbee device is.
//
//   uddd    bits 0-7 subtype, 8-15 category, 16-19 profile kind, 20-31 flags
//   uddd2   bits 0-23 belong to the translation engine, 24-30 flags
//
// They are made when the device joins and stored in its record, so no number
// here may change. Every choice of an encoder or a decoder goes by them.
#pragma once

#include <cstdint>

enum Z3_PROFILE_KIND_E : uint8_t {
    Z3_KIND_HA = 0,
    Z3_KIND_ZLL = 1,
    Z3_KIND_BRIDGED = 2,  // another maker's devices behind a bridge, and that bridge
    Z3_KIND_GREEN_POWER = 3,
};

// Of Z3_KIND_HA.
enum Z3_CATEGORY_E : uint8_t {
    Z3_CAT_IAS_ZONE = 0,
    Z3_CAT_TEMPERATURE = 1,
    Z3_CAT_ON_OFF_LIGHT = 2,
    Z3_CAT_SMART_PLUG = 3,
    Z3_CAT_OUTLET = 4,
    Z3_CAT_HEAT_COOL = 5,
    Z3_CAT_THERMOSTAT = 6,
    Z3_CAT_COVERING = 7,
    Z3_CAT_SCENE_PANEL = 8,
    Z3_CAT_LOCK = 9,
    Z3_CAT_ILLUMINANCE = 10,
    Z3_CAT_DIMMABLE_LIGHT = 11,
    Z3_CAT_COLOUR_LIGHT = 12,
    Z3_CAT_SWITCH = 13,
    Z3_CAT_OCCUPANCY = 14,
    Z3_CAT_SIREN = 15,
    Z3_CAT_SHADE = 16,
    Z3_CAT_SIMPLE_SENSOR = 17,
    Z3_CAT_REMOTE = 18,
    Z3_CAT_LIGHT_SENSOR = 19,
    Z3_CAT_INFRARED = 20,
};

// Of Z3_KIND_ZLL.
enum Z3_ZLL_CATEGORY_E : uint8_t {
    Z3_ZLL_COLOUR = 0,
    Z3_ZLL_EXTENDED_COLOUR = 1,
    Z3_ZLL_COLOUR_TEMPERATURE = 2,
    Z3_ZLL_DIMMABLE = 3,
    Z3_ZLL_ON_OFF = 4,
    Z3_ZLL_PLUG = 5,
};

// Of Z3_KIND_GREEN_POWER: the one category that is handled, and its subtypes.
constexpr uint8_t Z3_GP_SWITCH = 2;
enum Z3_GP_MODEL_E : uint8_t { Z3_GP_OTHER = 0, Z3_GP_VOZI01 = 1, Z3_GP_RERE01 = 2 };

constexpr uint32_t UDDD_SUBTYPE_BIT7 = 1U << 7;  // a dimmer switch, a bridge's child, ...
constexpr uint32_t UDDD_TY_PRO = 1U << 20;       // data points on the private cluster
constexpr uint32_t UDDD_STD_DP = 1U << 21;
constexpr uint32_t UDDD_RESET_CMD = 1U << 22;
constexpr uint32_t UDDD_MCU_UPDATE = 1U << 23;
constexpr uint32_t UDDD_SLEEPY = 1U << 24;
constexpr uint32_t UDDD_OTA_VERSION = 1U << 25;  // its version is the Basic application version
constexpr uint32_t UDDD_ENCRYPT = 1U << 26;
constexpr uint32_t UDDD_RELIABLE_VER_1 = 1U << 27;
constexpr uint32_t UDDD_RELIABLE = 1U << 30;
constexpr uint32_t UDDD_AUTHKEY = 1U << 31;

constexpr uint32_t UDDD2_ABILITY_16 = 1U << 24;  // these two have no reader here
constexpr uint32_t UDDD2_ABILITY_15 = 1U << 25;
constexpr uint32_t UDDD2_MCU_QUERY = 1U << 26;
constexpr uint32_t UDDD2_STD_DP39 = 1U << 27;
constexpr uint32_t UDDD2_BIG_DATA = 1U << 28;  // long frames go by block transfer
constexpr uint32_t UDDD2_BCAST_GRP_DEL = 1U << 29;
constexpr uint32_t UDDD2_FAST_JOINED = 1U << 30;

// --- the fields

constexpr uint32_t rori_z3_uddd_make(uint8_t kind, uint8_t category, uint8_t subtype) {
    return uint32_t(kind) << 16 | uint32_t(category) << 8 | subtype;
}
constexpr uint8_t rori_z3_uddd_subtype(uint32_t uddd) {
    return uint8_t(uddd);
}
constexpr uint8_t rori_z3_uddd_category(uint32_t uddd) {
    return uint8_t(uddd >> 8);
}
constexpr uint8_t rori_z3_uddd_kind(uint32_t uddd) {
    return uint8_t(uddd >> 16 & 0x0F);
}
// 0: no acknowledged commands.
constexpr uint8_t rori_z3_uddd_reliable_ver(uint32_t uddd) {
    return uint8_t(uddd >> 27 & 7);
}

// --- single bits

constexpr bool rori_z3_uddd_bit0(uint32_t uddd) {
    return uddd & 1;
}
constexpr bool rori_z3_uddd_bit1(uint32_t uddd) {
    return uddd & 2;
}
constexpr bool rori_z3_uddd_is_dimmable_switch(uint32_t uddd) {
    return uddd & UDDD_SUBTYPE_BIT7;
}
constexpr bool rori_z3_uddd_is_ty_pro(uint32_t uddd) {
    return uddd & UDDD_TY_PRO;
}
constexpr bool rori_z3_uddd_is_std_dp(uint32_t uddd) {
    return uddd & UDDD_STD_DP;
}
constexpr bool rori_z3_uddd_has_reset_cmd(uint32_t uddd) {
    return uddd & UDDD_RESET_CMD;
}
constexpr bool rori_z3_uddd_need_mcu_update(uint32_t uddd) {
    return uddd & UDDD_MCU_UPDATE;
}
constexpr bool rori_z3_uddd_is_sleepy(uint32_t uddd) {
    return uddd & UDDD_SLEEPY;
}
constexpr bool rori_z3_uddd_bit25(uint32_t uddd) {
    return uddd & UDDD_OTA_VERSION;
}
constexpr bool rori_z3_uddd_is_encrypt(uint32_t uddd) {
    return uddd & UDDD_ENCRYPT;
}
constexpr bool rori_z3_uddd_has_authkey(uint32_t uddd) {
    return uddd & UDDD_AUTHKEY;
}

constexpr bool rori_z3_uddd2_is_std_dp39(uint32_t uddd2) {
    return uddd2 & UDDD2_STD_DP39;
}
constexpr bool rori_z3_uddd2_is_big_data(uint32_t uddd2) {
    return uddd2 & UDDD2_BIG_DATA;
}
constexpr bool rori_z3_uddd2_is_bcast_grp_del(uint32_t uddd2) {
    return uddd2 & UDDD2_BCAST_GRP_DEL;
}
constexpr bool rori_z3_uddd2_is_fast_joined(uint32_t uddd2) {
    return uddd2 & UDDD2_FAST_JOINED;
}

// --- kinds of devices

constexpr bool rori_z3_uddd_is_std_reliable(uint32_t uddd) {
    constexpr uint32_t ALL = UDDD_STD_DP | UDDD_RELIABLE_VER_1 | UDDD_RELIABLE;
    return (uddd & ALL) == ALL;
}
constexpr bool rori_z3_uddd_is_encrypt_lock(uint32_t uddd) {
    return rori_z3_uddd_is_ty_pro(uddd) && rori_z3_uddd_is_encrypt(uddd) &&
           rori_z3_uddd_category(uddd) == Z3_CAT_LOCK;
}
constexpr bool rex_lock_is_encrypt_dev(uint32_t uddd) {
    return rori_z3_uddd_category(uddd) == Z3_CAT_LOCK && rori_z3_uddd_subtype(uddd) == 1;
}
constexpr bool rori_z3_uddd_is_mcu_query(uint32_t uddd, uint32_t uddd2) {
    return rori_z3_uddd_is_ty_pro(uddd) && (uddd2 & UDDD2_MCU_QUERY);
}
constexpr bool rori_z3_uddd_is_green_power(uint32_t uddd) {
    return rori_z3_uddd_kind(uddd) == Z3_KIND_GREEN_POWER;
}
constexpr bool rori_z3_uddd_is_bridge(uint32_t uddd) {
    return rori_z3_uddd_kind(uddd) == Z3_KIND_BRIDGED && !(uddd & UDDD_SUBTYPE_BIT7);
}
constexpr bool rori_z3_uddd_is_bridge_child(uint32_t uddd) {
    return rori_z3_uddd_kind(uddd) == Z3_KIND_BRIDGED && (uddd & UDDD_SUBTYPE_BIT7);
}
// It sends to groups and is no member that follows them.
constexpr bool rori_z3_uddd_is_group_sender(uint32_t uddd, uint32_t uddd2) {
    return rori_z3_uddd_category(uddd) == Z3_CAT_REMOTE || rori_z3_uddd2_is_bcast_grp_del(uddd2);
}

constexpr bool rori_z3_uddd_same_model(uint32_t a, uint32_t b) {
    return ((a ^ b) & 0x003FFFFF) == 0;
}

// Whether the cache of DP queries keeps this DP.
constexpr bool rori_z3_dp_is_cacheable(uint32_t uddd, uint8_t dpid) {
    const uint8_t category = rori_z3_uddd_category(uddd);
    const bool is_light = rori_z3_uddd_kind(uddd) == Z3_KIND_HA &&
                          (category == Z3_CAT_DIMMABLE_LIGHT || category == Z3_CAT_COLOUR_LIGHT);
    return dpid >= 81 && dpid <= 199 && !(is_light && dpid >= 89 && dpid <= 92);
}
