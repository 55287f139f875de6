#include "rori_z3/models/status_reads.h"

#include "rori_z3/clusters.h"
#include "rori_z3/models/describe.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

using READ_S = Z3_STATUS_READ_S;

constexpr uint8_t ALL = Z3_ENDPOINT_ALL;

// --- to whom a row applies

bool always(uint32_t) {
    return true;
}

template <uint8_t... SUBTYPES>
bool subtype(uint32_t uddd) {
    return ((rori_z3_uddd_subtype(uddd) == SUBTYPES) || ...);
}

template <uint8_t... SUBTYPES>
bool other_than(uint32_t uddd) {
    return !subtype<SUBTYPES...>(uddd);
}

template <int BIT>
bool bit(uint32_t uddd) {
    return uddd >> BIT & 1;
}

template <auto... TESTS>
bool all(uint32_t uddd) {
    return (TESTS(uddd) && ...);
}

bool has_thermometer(uint32_t uddd) {
    return rori_z3_uddd_subtype(uddd) >> 4 == 1;
}

constexpr auto std_dp = rori_z3_uddd_is_std_dp;
constexpr auto dimmer = rori_z3_uddd_is_dimmable_switch;
constexpr auto plain_panel = all<std_dp, other_than<0x62, 0x63, 0x64>>;

// --- Home Automation

constexpr READ_S SENSORS[] = {
    {has_thermometer, Z3_CLUSTER_TEMPERATURE, 1, {0x0000}},
    {subtype<0x10>, Z3_CLUSTER_DIAGNOSTICS, 1, {0x011D}},
    {subtype<0x10>, Z3_CLUSTER_ILLUMINANCE, 1, {0x0000}},
    {always, Z3_CLUSTER_IAS_ZONE, 1, {0x0002, 0x0013, 0xF001, 0xF002}},
};

constexpr READ_S THERMOMETERS[] = {
    {subtype<1>, Z3_CLUSTER_HUMIDITY, ALL, {0x0000}},
    {subtype<3>, Z3_CLUSTER_HUMIDITY, 1, {0x0000}},
    {subtype<3>, Z3_CLUSTER_PM25, 1, {0x0000}},
    {subtype<3>, Z3_CLUSTER_FORMALDEHYDE, 1, {0x0000}},
    {subtype<3>, 0xFC81, 1, {0xF000, 0xF001, 0xF002, 0xF00A}},
    {always, Z3_CLUSTER_TEMPERATURE, ALL, {0x0000}},
};

constexpr READ_S ON_OFF_LIGHTS[] = {
    {subtype<0x80>, Z3_CLUSTER_ON_OFF, ALL, {0x0000, 0x5001, 0x5002}},
    {subtype<0x81>, Z3_CLUSTER_LEVEL, ALL, {0x0000}},
    {subtype<0x81>, Z3_CLUSTER_ON_OFF, ALL, {0x0000}},
    {subtype<0x82>, Z3_CLUSTER_ON_OFF, ALL, {0x0000, 0x5003}},
    {other_than<0x80, 0x81, 0x82>,
     Z3_CLUSTER_ON_OFF,
     ALL,
     {0x0000, 0x4001, 0x4002, 0x8001, 0x8002, 0x5000}},
};

constexpr READ_S PLUGS[] = {
    {always,
     Z3_CLUSTER_ON_OFF,
     ALL,
     {0x0000, 0x4001, 0x4002, 0x5000, 0x8000, 0x8001, 0x8002, 0x8003}},
    {bit<3>, Z3_CLUSTER_ELECTRICAL, ALL, {0x0508, 0x050B, 0x0505}},
    {bit<3>, Z3_CLUSTER_METERING, ALL, {0x0000}},
};

constexpr READ_S HEAT_COOL[] = {
    {bit<1>, Z3_CLUSTER_HUMIDITY, 1, {0x0000}},
    {bit<2>, Z3_CLUSTER_FAN, 1, {0x0000}},
    {bit<3>, Z3_CLUSTER_THERMOSTAT, 1, {0x0000, 0x0012, 0x001C, 0x9000, 0x9001, 0x9002, 0x9004}},
    {always, Z3_CLUSTER_ON_OFF, 1, {0x0000}},
};

constexpr READ_S THERMOSTATS[] = {
    {bit<3>,
     Z3_CLUSTER_THERMOSTAT,
     1,
     {0x0000, 0x0011, 0x0012, 0x001C, 0x9000, 0x9001, 0x9002, 0x9003, 0x9004}},
    {bit<1>, Z3_CLUSTER_HUMIDITY, 1, {0x0000}},
    {bit<2>, Z3_CLUSTER_FAN, 1, {0x0000, 0x9000, 0x9001, 0x9002, 0x9003, 0x9004}},
    {bit<7>, Z3_CLUSTER_ON_OFF, 1, {0x0000}},
};

constexpr READ_S QANDOR_THERMOSTATS[] = {
    {subtype<0x21>, Z3_CLUSTER_BASIC, 1, {0x8000, 0x8001, 0x8003}},
    {subtype<0x21>, Z3_CLUSTER_ON_OFF, 1, {0x0000}},
    {subtype<0x21>,
     Z3_CLUSTER_THERMOSTAT,
     1,
     {0x0000, 0x0012, 0x001C, 0x9003, 0x9004, 0x9006, 0x9007, 0x9008, 0x9009, 0x900A}},
    {subtype<0x21>, Z3_CLUSTER_FAN, 1, {0x0000, 0x9001}},

    {subtype<0x22>, Z3_CLUSTER_BASIC, 1, {0x8002, 0x8003}},
    {subtype<0x22>, Z3_CLUSTER_ON_OFF, 1, {0x0000}},
    {subtype<0x22>, Z3_CLUSTER_THERMOSTAT, 1, {0x0000, 0x0011, 0x0012, 0x001C, 0x9001}},
    {subtype<0x22>, Z3_CLUSTER_THERMOSTAT, 1, {0x9002, 0x9003, 0x9004, 0x9005, 0x9006}},
    {subtype<0x22>, Z3_CLUSTER_THERMOSTAT, 1, {0x9007, 0x9008, 0x9009, 0x900A, 0x900B}},
    {subtype<0x22>, Z3_CLUSTER_THERMOSTAT, 1, {0x900C, 0x900D, 0x900E, 0x900F}},
    {subtype<0x22>, Z3_CLUSTER_FAN, 1, {0x0000, 0x9000, 0x9001, 0x9002, 0x9003, 0x9004, 0x9005}},
    {subtype<0x22>, Z3_CLUSTER_FAN, 1, {0x9006, 0x9007, 0x9008, 0x9009, 0x900A, 0x900B}},

    {other_than<0x21, 0x22>, Z3_CLUSTER_FAN, 1, {0x9001}},
};

constexpr READ_S COVERINGS[] = {
    {always,
     Z3_CLUSTER_COVERING,
     ALL,
     {0x0008, 0x0017, 0xF000, 0xF001, 0xF002, 0xF003, 0x8000, 0x8001}},
    {always, Z3_CLUSTER_ON_OFF, 1, {0x5000}},
};

constexpr READ_S SCENE_PANELS[] = {
    {all<std_dp, subtype<0x64>>, Z3_CLUSTER_ON_OFF, 1, {0x8001}},
    {all<std_dp, subtype<0x64>>, Z3_CLUSTER_LEVEL, ALL, {0x0000}},
    {all<std_dp, subtype<0x64>>, Z3_CLUSTER_SHADE, ALL, {0x0011}},
    {all<std_dp, subtype<0x62, 0x63>>, Z3_CLUSTER_ON_OFF, ALL, {0x8001, 0x0000, 0x4001, 0x4002}},
    {plain_panel, Z3_CLUSTER_ON_OFF, 1, {0x8001, 0x5000, 0x8005}},
    {all<plain_panel, dimmer>, Z3_CLUSTER_ON_OFF, ALL, {0x0000, 0x4001, 0x4002}},
};

constexpr READ_S LOCKS[] = {{always, Z3_CLUSTER_DOOR_LOCK, 1, {0x0000, 0x0001}}};

constexpr READ_S LIGHTS[] = {
    {dimmer, Z3_CLUSTER_ON_OFF, ALL, {0x0000, 0x4001, 0x4002, 0x8001, 0x8002, 0xF000}},
    {subtype<0x8D, 0x8E>, Z3_CLUSTER_LEVEL, ALL, {0xF000, 0xFC04, 0xFC03, 0xFC02}},
    {all<dimmer, other_than<0x8D, 0x8E>>, Z3_CLUSTER_LEVEL, ALL, {0x0000, 0xFC00, 0xFC01, 0xFC02}},
    {dimmer, Z3_CLUSTER_COLOUR, ALL, {0xF000}},

    {subtype<0x00>, Z3_CLUSTER_COLOUR, 1, {0x0007}},
    {subtype<0x00>, Z3_CLUSTER_ON_OFF, 1, {0x0000}},
    {subtype<0x00>, Z3_CLUSTER_LEVEL, 1, {0x0000}},
    {subtype<0x00>, Z3_CLUSTER_LEVEL, 2, {0x0000}},
    {subtype<0x00>, Z3_CLUSTER_COLOUR, 2, {0x0000, 0x0001}},
    {subtype<0x00>, Z3_CLUSTER_LEVEL, 3, {0x0000}},

    {subtype<0x05, 0x06, 0x07>, Z3_CLUSTER_ON_OFF, 1, {0x0000, 0x4001, 0x4002}},
    {subtype<0x05>, Z3_CLUSTER_COLOUR, 1, {0xF002, 0xF00D}},
    {subtype<0x06, 0x07>, Z3_CLUSTER_COLOUR, 1, {0xF102, 0xF00D, 0xF013, 0xF014}},

    {subtype<0x0C>, Z3_CLUSTER_ON_OFF, 1, {0x0000}},
    {subtype<0x0C>, Z3_CLUSTER_LEVEL, 1, {0xF000}},
    {subtype<0x0C>, Z3_CLUSTER_COLOUR, 1, {0xE000}},
    {subtype<0x0C>, 0xE003, 1, {0xF012, 0xF013}},

    {subtype<0x10>, Z3_CLUSTER_ON_OFF, 0x40, {0x0000}},
    {subtype<0x10>, Z3_CLUSTER_LEVEL, 0x40, {0x0000}},
};

constexpr READ_S SIRENS[] = {
    {always, Z3_CLUSTER_IAS_ZONE, 1, {0x0002}},
    {always, Z3_CLUSTER_IAS_WD, 1, {0x0000, 0x0001, 0x0002, 0x0003, 0xE000, 0xF000}},
};

constexpr READ_S SIMPLE_SENSORS[] = {{always, Z3_CLUSTER_PM25, 1, {0x0000, 0x0004, 0x0008}}};

constexpr READ_S REMOTES[] = {
    {always, Z3_CLUSTER_ON_OFF, 1, {0x8004}},
    {always, 0xE001, 1, {0xD011}},
};

constexpr READ_S LIGHT_SENSORS[] = {
    {always, Z3_CLUSTER_HUMIDITY, ALL, {0x0000}},
    {always, Z3_CLUSTER_TEMPERATURE, ALL, {0x0000}},
    {always, Z3_CLUSTER_ILLUMINANCE, ALL, {0x0000, 0xF001}},
};

constexpr READ_S INFRARED[] = {{always, 0xE004, 1, {0x0000}}};

constexpr struct {
    uint8_t category;
    std::span<const READ_S> reads;
} HA_CATEGORIES[] = {
    {Z3_CAT_IAS_ZONE, SENSORS},
    {Z3_CAT_TEMPERATURE, THERMOMETERS},
    {Z3_CAT_ON_OFF_LIGHT, ON_OFF_LIGHTS},
    {Z3_CAT_SMART_PLUG, PLUGS},
    {Z3_CAT_OUTLET, PLUGS},
    {Z3_CAT_HEAT_COOL, HEAT_COOL},
    {Z3_CAT_THERMOSTAT, THERMOSTATS},
    {Z3_CAT_COVERING, COVERINGS},
    {Z3_CAT_SCENE_PANEL, SCENE_PANELS},
    {Z3_CAT_LOCK, LOCKS},
    {Z3_CAT_DIMMABLE_LIGHT, LIGHTS},
    {Z3_CAT_COLOUR_LIGHT, LIGHTS},
    {Z3_CAT_SIREN, SIRENS},
    {Z3_CAT_SIMPLE_SENSOR, SIMPLE_SENSORS},
    {Z3_CAT_REMOTE, REMOTES},
    {Z3_CAT_LIGHT_SENSOR, LIGHT_SENSORS},
    {Z3_CAT_INFRARED, INFRARED},
};

// --- Light Link

template <uint8_t ENDPOINT>
constexpr READ_S ZLL_LIGHTS[] = {
    {always, Z3_CLUSTER_ON_OFF, ENDPOINT, {0x0000}},
    {always, Z3_CLUSTER_LEVEL, ENDPOINT, {0x0000}},
    {always, Z3_CLUSTER_COLOUR, ENDPOINT, {0x0000, 0x0001}},
    {always, Z3_CLUSTER_COLOUR, ENDPOINT, {0x0007}},
};

constexpr READ_S ZLL_ON_OFF[] = {{always, Z3_CLUSTER_ON_OFF, ALL, {0x0000}}};

}  // namespace

std::span<const Z3_STATUS_READ_S> rori_z3_ha_status_reads(uint32_t uddd) {
    const uint8_t category = rori_z3_uddd_category(uddd);
    if (category == Z3_CAT_THERMOSTAT && rori_z3_is_qandor_thermostat(uddd))
        return QANDOR_THERMOSTATS;
    for (const auto& row : HA_CATEGORIES)
        if (row.category == category) return row.reads;
    return {};
}

std::span<const Z3_STATUS_READ_S> rori_z3_zll_status_reads(uint32_t uddd) {
    const uint8_t category = rori_z3_uddd_category(uddd);
    if (category > Z3_ZLL_PLUG) return {};
    if (category >= Z3_ZLL_ON_OFF) return ZLL_ON_OFF;
    if (category == Z3_ZLL_EXTENDED_COLOUR && subtype<0>(uddd)) return ZLL_LIGHTS<0x0B>;
    return ZLL_LIGHTS<ALL>;
}

bool rori_z3_is_qandor_thermostat(uint32_t uddd) {
    return bit<5>(uddd) && rori_z3_is_qandor_dev(uddd);
}
