#include "rori_z3/decoders/sensors.h"

#include <bit>

#include "rori_z3/decoders/conversions.h"
#include "rori_z3/decoders/zones.h"
#include "runtime/uni_codec.h"
#include "subdev/subdev_api.h"

using namespace z3_decode;

namespace {

constexpr uint16_t CO2 = 0x040D, PM25 = Z3_CLUSTER_PM25, FORMALDEHYDE = Z3_CLUSTER_FORMALDEHYDE;
constexpr uint16_t RORI_ZCL_SENSOR_PRIVATE_CLUSTER_ID = 0xE002;
constexpr uint16_t PRIVATE = RORI_ZCL_SENSOR_PRIVATE_CLUSTER_ID;
constexpr uint16_t HM_AIR = 0xFC81;

// None also for what is not finite.
NUMBER truncated(float value) {
    return std::abs(value) < 0x1p62F ? NUMBER(int64_t(value)) : std::nullopt;
}

// --- alarm and environment sensors

// These sensors send their floats most significant byte first.
float swapped_float(int64_t as_read) {
    return std::bit_cast<float>(__builtin_bswap32(uint32_t(as_read)));
}

NUMBER swapped_dust(int64_t v) {
    PR_DEBUG("####ucVal[3]：0x%02x, ucVal[2]：0x%02x, ucVal[1]：0x%02x, ucVal[0]：0x%02x",
             uint8_t(v >> 24), uint8_t(v >> 16), uint8_t(v >> 8), uint8_t(v));
    PR_DEBUG("####PM_val = %f", double(swapped_float(v)));
    return truncated(swapped_float(v));
}

NUMBER swapped_formaldehyde(int64_t v) {
    PR_DEBUG("####val = %f", double(swapped_float(v)));
    return truncated(swapped_float(v) * 1000);
}

NUMBER sensor_lux(int64_t measured) {
    PR_DEBUG("sMeasureVal = %d, tmp_value = %d", int(measured), int(*lux(measured)));
    return lux(measured);
}

void zone_status(DECODING_S& d, BYTES value) {
    const auto status = uint16_t(number_of(value, U16));
    PR_DEBUG("attributer id: 0x%04x, ucZoneStatus val is: 0x%x.\n", 0x0002, status);
    DevDataReport_IasZoneStatus(d, status);
}

void hex_text(DECODING_S& d, BYTES value) {
    d.add_text(11, uni_hex_to_ascs(value));
}

template <uint8_t SUBTYPE>
constexpr WHEN std_subtype = all<std_dp, subtype<SUBTYPE>>;

constexpr ROW_S ZONE_ROWS[] = {
    own(ZONE, 0x0002, zone_status),
    only(std_subtype<6>, {ZONE, 0x0013, U8, 6, PROP_VALUE}),
    only(std_subtype<0>, {ZONE, 0x0013, U8, 9, PROP_ENUM}),
    only(std_subtype<0>, {ZONE, 0xF001, U8, 10, PROP_ENUM}),
    only(std_subtype<0>, {ZONE, 0xF002, U16, 11, PROP_VALUE}),
    only(subtype<16>, {Z3_CLUSTER_DIAGNOSTICS, 0x011D, S8, 102, PROP_VALUE, nullptr, times<10>}),
};

constexpr ROW_S CLIMATE_ROWS[] = {
    only(subtype<16>, {ILLUMINANCE, 0x0000, U16, 101, PROP_VALUE, nullptr, sensor_lux}),
    only(std_subtype<0>, {ILLUMINANCE, 0x0000, U16, 6, PROP_VALUE, nullptr, sensor_lux}),
    only(std_subtype<10>, {ILLUMINANCE, 0x0000, U16, 20, PROP_VALUE, nullptr, sensor_lux}),
    only(subtype<21>, {ILLUMINANCE, 0x0000, U16, 21, PROP_VALUE, nullptr, sensor_lux}),
    only(subtype<0, 0x10, 0x11>, {TEMPERATURE, 0x0000, S16, 7, PROP_VALUE, nullptr, over<10>}),
    only(subtype<0x13>, {TEMPERATURE, 0x0000, S16, 101, PROP_VALUE, nullptr, over<10>}),
    only(subtype<9>, {TEMPERATURE, 0x0000, S16, 18, PROP_VALUE, nullptr, over<10>}),
    only(subtype<10>, {TEMPERATURE, 0x0000, S16, 22, PROP_VALUE, nullptr, over<10>}),
    only(subtype<0>, {HUMIDITY, 0x0000, U16, 8, PROP_VALUE, nullptr, over<100>}),
    only(subtype<9>, {HUMIDITY, 0x0000, U16, 19, PROP_VALUE, nullptr, over<100>}),
    only(subtype<10>, {HUMIDITY, 0x0000, U16, 23, PROP_VALUE, nullptr, over<100>}),
};

constexpr ROW_S SPECIAL_ROWS[] = {
    only(subtype<9>, {CO2, 0x0000, U16, 2, PROP_VALUE}),
    only(subtype<9>, {PM25, 0x0000, U32, 20, PROP_VALUE, nullptr, swapped_dust}),
    only(subtype<9>, {FORMALDEHYDE, 0x0000, U32, 22, PROP_VALUE, nullptr, swapped_formaldehyde}),
    only(subtype<11>, {0xE001, 0xD010, U8, 8, PROP_ENUM}),
    only(subtype<11>, own(0xE000, 0xD002, hex_text)),
    only(subtype<11>, {ON_OFF, 0x0000, U8, 7, PROP_BOOL}),
    only(subtype<11>, {ON_OFF, 0x4001, U16, 10, PROP_VALUE}),
    only(subtype<11>, {ON_OFF, 0x4002, U16, 10, PROP_VALUE}),
};

constexpr ROW_S PRIVATE_ROWS[] = {
    only(subtype<1>, {PRIVATE, 0xD000, U8, 9, PROP_ENUM}),
    only(subtype<1>, {PRIVATE, 0xD001, U8, 10, PROP_VALUE}),
    only(subtype<1>, {PRIVATE, 0xD002, U8, 13, PROP_BOOL}),
    only(subtype<1>, {PRIVATE, 0xD003, U8, 14, PROP_ENUM}),
    only(subtype<1>, {PRIVATE, 0xD004, U8, 15, PROP_VALUE}),
    only(subtype<1>, {PRIVATE, 0xD005, U8, 16, PROP_BOOL}),

    only(subtype<8>, {PRIVATE, 0xA002, U16, 21, PROP_VALUE}),

    only(subtype<21>, {PRIVATE, 0xE200, U8, 4, PROP_ENUM}),
    only(subtype<21>, {PRIVATE, 0xE201, U8, 9, PROP_BOOL}),
    only(subtype<21>, {PRIVATE, 0xE204, U8, 10, PROP_BOOL}),
    only(subtype<21>, {PRIVATE, 0xE202, U16, 22, PROP_VALUE}),
    only(subtype<21>, {PRIVATE, 0xE203, U16, 30, PROP_VALUE}),

    only(subtype<9>, {PRIVATE, 0xB002, U8, 1, PROP_ENUM}),
    only(subtype<9>, {PRIVATE, 0xB001, U16, 26, PROP_VALUE}),
    only(subtype<9>, {PRIVATE, 0xB003, U16, 21, PROP_VALUE, "####voc_val = %d"}),

    only(subtype<11>, {PRIVATE, 0xA001, U8, 2, PROP_BOOL}),
    only(subtype<11>, {PRIVATE, 0xC001, U8, 4, PROP_ENUM}),
    only(subtype<11>, {PRIVATE, 0xC002, U8, 6, PROP_ENUM}),
    only(subtype<11>, {PRIVATE, 0xC003, U8, 9, PROP_ENUM}),
    only(subtype<11>, {PRIVATE, 0xF001, U8, 3, PROP_ENUM}),
    only(subtype<11>, {PRIVATE, 0xD001, U16, 5, PROP_VALUE}),

    only(subtype<10>, {PRIVATE, 0xE000, U8, 11, PROP_ENUM}),
    only(subtype<10>, {PRIVATE, 0xE001, U16, 12, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE002, U16, 13, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE003, U16, 14, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE004, U8, 15, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE005, U8, 16, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE006, U8, 17, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE007, U8, 18, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE008, U16, 21, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE009, U8, 24, PROP_BOOL}),
    only(subtype<10>, {PRIVATE, 0xE00A, U16, 19, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE00B, U16, 4, PROP_VALUE}),
    only(subtype<10>, {PRIVATE, 0xE00C, U8, 27, PROP_BOOL}),
};

constexpr COMPLAINT_S UNKNOWN_ATTRIBUTE = {"don't support attr."};
constexpr FAMILY_S SENSOR[] = {
    {.rows = CLIMATE_ROWS, .id = UNKNOWN_ATTRIBUTE, .subtype = {"Don't support type.%x."}},
    {.rows = SPECIAL_ROWS, .id = UNKNOWN_ATTRIBUTE, .subtype = {"don't support type:%d."}},
    {.rows = PRIVATE_ROWS,
     .id = UNKNOWN_ATTRIBUTE,
     .subtype = {"RORI_ZCL_SENSOR_PRIVATE_CLUSTER_ID No matching ucTyType:%d"}},
    {.rows = ZONE_ROWS, .cluster = UNKNOWN_CLUSTER},
};

// --- thermometers

// The first product has whole numbers in its DPs, all later ones hundredths.
template <int DP>
void plain_measure(DECODING_S& d, BYTES value) {
    const auto measured = int(number_of(value, S16));
    PR_ERR("attributer id: 0x%04x, ucMeasureVal val is: 0x%x.\n", 0, measured);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(d.dev_id);
    if (!dev) {
        PR_ERR("Waring:Don't found device dev_id: %s.\n", std::string(d.dev_id).c_str());
        return;
    }
    const bool is_old = dev->pk == "vtA4pDd6PLUZzXgZ";
    const int scaled = is_old ? measured / 100 : measured;
    PR_DEBUG(is_old ? "old TempSensor value:%d" : "new TempSensor value:%d", scaled);
    d.add(DP, PROP_VALUE, scaled);
}

constexpr ROW_S PLAIN_THERMOMETER[] = {
    own(TEMPERATURE, 0x0000, plain_measure<103>),
    own(HUMIDITY, 0x0000, plain_measure<101>),
};

NUMBER thermometer_lux(int64_t measured) {
    PR_DEBUG("Temper illum sMeasureVal = %d, tmp_value = %d", int(measured), int(*lux(measured)));
    return lux(measured);
}

constexpr ROW_S STD_THERMOMETER[] = {
    {BASIC, 0x0007, U8, 8, PROP_BOOL, "SUPPLY_STATE = %d.\n", is_not<0x83>},
    {0xFC82, 0xE000, U8, 41, PROP_ENUM},
    {PM25, 0x0000, U16, 33, PROP_VALUE},
    {PM25, 0xE000, U8, 32, PROP_ENUM, nullptr, is_not<1>},
    {FORMALDEHYDE, 0x0000, U16, 39, PROP_VALUE},
    {FORMALDEHYDE, 0xE000, U8, 38, PROP_ENUM, nullptr, is_not<1>},

    only(subtype<3>, {TEMPERATURE, 0x0000, S16, 8, PROP_VALUE}),
    only(subtype<4>, {TEMPERATURE, 0x0000, S16, 8, PROP_VALUE, nullptr, over<10>}),
    only(other_than<3, 4>, {TEMPERATURE, 0x0000, S16, 1, PROP_VALUE,
                            "TempSensor dp:1, TempSensor value:%d", over<10>}),
    {TEMPERATURE, 0x1000, U16, 9, PROP_BOOL, nullptr, is<0>},
    only(subtype<3, 4>, {HUMIDITY, 0x0000, S16, 9, PROP_VALUE, nullptr, over<100>}),
    only(subtype<0x20>, {HUMIDITY, 0x0000, S16, 2, PROP_VALUE}),
    only(other_than<3, 4, 0x20>,
         {HUMIDITY, 0x0000, S16, 2, PROP_VALUE, "Humidity dp:2, Humidity value:%d", over<10>}),

    {PRIVATE, 0xD007, U8, 5, PROP_BOOL},
    {PRIVATE, 0xD008, U8, 6, PROP_VALUE},
    {PRIVATE, 0xD016, U16, 7, PROP_VALUE},
    {PRIVATE, 0xD00A, S16, 10, PROP_VALUE},
    {PRIVATE, 0xD00B, S16, 11, PROP_VALUE},
    {PRIVATE, 0xD00D, S16, 12, PROP_VALUE},
    {PRIVATE, 0xD00E, S16, 13, PROP_VALUE},
    {PRIVATE, 0xD006, U8, 14, PROP_ENUM},
    {PRIVATE, 0xD00F, U8, 15, PROP_ENUM},
    {PRIVATE, 0xD009, U8, 17, PROP_VALUE},
    {PRIVATE, 0xD017, S16, 18, PROP_VALUE},
    {PRIVATE, 0xD00C, U8, 19, PROP_VALUE},
    {PRIVATE, 0xD012, U16, 20, PROP_VALUE, nullptr, over<10>},
    {PRIVATE, 0xD010, U8, 21, PROP_BOOL},
    {PRIVATE, 0xD013, S32, 22, PROP_VALUE, nullptr, over<10>},
    {PRIVATE, 0xD014, S16, 23, PROP_VALUE, nullptr, over<10>},
    {PRIVATE, 0xD015, S16, 24, PROP_VALUE, nullptr, over<10>},
    {PRIVATE, 0xE00B, U8, 9, PROP_ENUM},
    {PRIVATE, 0xE105, U8, 3, PROP_ENUM},

    {HM_AIR, 0xF000, U8, 103, PROP_ENUM},
    {HM_AIR, 0xF001, U8, 102, PROP_ENUM},
    {HM_AIR, 0xF002, U8, 101, PROP_ENUM},
    {HM_AIR, 0xF00A, U16, 104, PROP_BOOL, nullptr, bit<15>},

    {ILLUMINANCE, 0x0000, U16, 16, PROP_VALUE, nullptr, thermometer_lux},
};

constexpr ROW_S THERMOMETER_BUTTONS[] = {own(ON_OFF, 0xFD, press<ep(1, 30)>)};

// --- light and air

void refuse_std_illuminance(DECODING_S&, BYTES) {
    PR_ERR("unsupport RORI_ZCL_ILLUM_MEASUREMENT_CLUSTER_ID std device");
}

void refuse_std_occupancy(DECODING_S&, BYTES) {
    PR_ERR("unsupport RORI_ZCL_OCCUPANCY_SENSING_CLUSTER_ID std device");
}

constexpr ROW_S PRESENCE[] = {
    only(none<std_dp>, {ILLUMINANCE, 0x0000, U16, 7, PROP_VALUE}),
    only(none<std_dp>, {OCCUPANCY, 0x0000, U8, 101, PROP_ENUM}),
    only(std_dp, own(ILLUMINANCE, 0x0000, refuse_std_illuminance)),
    only(std_dp, own(OCCUPANCY, 0x0000, refuse_std_occupancy)),
};

// The standard wants a float, some sensors send an integer. No integer that one
// can measure has a float's exponent, and a float without one is next to 0.
NUMBER dust(int64_t v) {
    constexpr int64_t LEAST_NORMAL_FLOAT = 0x00800000;
    const float value = v < LEAST_NORMAL_FLOAT ? float(v) : std::bit_cast<float>(uint32_t(v));
    const NUMBER whole = truncated(value);
    PR_DEBUG("pm2.5 = %f, dp_value = %d\n", double(value), int(whole.value_or(0)));
    return whole;
}

constexpr ROW_S PLAIN_AIR[] = {
    {PM25, 0x0000, U32, 33, PROP_VALUE, nullptr, dust},
    {PM25, 0x0004, U32, 102, PROP_VALUE, nullptr, dust},
    {PM25, 0x0008, U32, 103, PROP_VALUE, nullptr, dust},
};

constexpr ROW_S STD_AIR[] = {
    {ILLUMINANCE, 0x0000, U16, 2, PROP_VALUE, nullptr, lux},
    {ILLUMINANCE, 0xF001, U16, 9, PROP_VALUE},
    {TEMPERATURE, 0x0000, S16, 6, PROP_VALUE, nullptr, over<10>},
    {HUMIDITY, 0x0000, U16, 7, PROP_VALUE, nullptr, over<10>},
};

}  // namespace

void DevDataReport_HaSensor(const Z3_INPUT_S& in) {
    decode(SENSOR, in);
}

void DevDataReport_HaTempSensor(const Z3_INPUT_S& in) {
    if (in.is_std_dp()) return DevDataReport_StdTempSensor(in);
    decode({PLAIN_THERMOMETER, UNKNOWN_CLUSTER}, in);
}

void DevDataReport_StdTempSensor(const Z3_INPUT_S& in) {
    decode({STD_THERMOMETER, UNKNOWN_CLUSTER}, in);
}

void DevDataReport_HaTempSensorCmd(const Z3_INPUT_S& in) {
    constexpr COMPLAINT_S CLUSTER = {"HaTempSensor don't support cluster id: 0x%04x.\n"};
    decode({THERMOMETER_BUTTONS, CLUSTER, UNKNOWN_COMMAND}, in);
}

void DevDataReport_HaIlluminance(const Z3_INPUT_S& in) {
    decode({PRESENCE, UNKNOWN_CLUSTER}, in);
}

void DevDataReport_AirQuality(const Z3_INPUT_S& in) {
    if (!in.is_std_dp())
        decode({PLAIN_AIR}, in);
    else if (rori_z3_uddd_category(in.uddd) == Z3_CAT_LIGHT_SENSOR)
        decode({STD_AIR, UNKNOWN_CLUSTER}, in);
}
