#include "rori_z3/decoders/climate_qandor.h"

#include "rori_z3/decoders/climate_modes.h"

using namespace z3_decode;

namespace {

// --- the fan coils

void fan_coil_fault(DECODING_S& d, BYTES value) {
    const uint8_t code = value[0];
    PR_DEBUG("xm uddd :0x%08x errorCode = %u.\n", unsigned(d.uddd), code);
    int fault = 0;
    if (d.subtype() == 0x1F) fault = code == 0 ? 2 : 1;
    if (d.subtype() == 0x1C && code <= 2) fault = code;
    d.add(12, PROP_BITMAP, fault);
}

constexpr ROW_S FAN_COIL[] = {
    own(BASIC, 0x8000, fan_coil_fault),

    FAN_MODE<103, WITH_AUTO>,
    {FAN, 0x9000, U8, 105, PROP_BOOL, "ucFanCtrl = 0x%x.\n", is<0>},
    {FAN, 0x9001, U8, 113, PROP_BOOL, "byPass = 0x%x.\n", is_not<0>},
    {FAN, 0x9002, U8, 114, PROP_BOOL, "byPassFunc = 0x%x.\n", is_not<0>},
    {FAN, 0x9003, U8, 110, PROP_BOOL, "filterAlarmFunc = 0x%x.\n", is_not<0>},
    {FAN, 0x9004, U8, 111, PROP_VALUE, "sFilterAlarmCycle = %d.\n"},
    {FAN, 0x9005, U8, 112, PROP_BOOL, "uFilterAlarm = %d.\n"},

    {THERMOSTAT, 0x0000, S16, 3, PROP_VALUE, "sCurTemp = %d.\n", over<10>},
    only(subtype<0x1F>, SYSTEM_MODE<DRY_THEN_FAN>),
    only(other_than<0x1F>, SYSTEM_MODE<FAN_THEN_DRY>),
    HEATING_SETPOINT,
    COOLING_SETPOINT,
    {THERMOSTAT, 0x9000, U8, 102, PROP_BOOL, "ucWorkMode = 0x%x.\n", is_not<0>},
    {THERMOSTAT, 0x9001, U8, 101, PROP_BOOL, "ucValue = 0x%x.\n", is_not<0>},
    {THERMOSTAT, 0x9003, U8, 107, PROP_ENUM, "ucValue Level = 0x%x.\n", less_one},
    {THERMOSTAT, 0x9004, U8, 115, PROP_ENUM, "ucBackLight Level = 0x%x.\n"},
    {THERMOSTAT, 0x9005, U8, 116, PROP_ENUM, "xm comstatus = %u.\n"},
    POWER_STATE,
};

// --- the all-in-one thermostat

// Off, auto and 2 would pass for cool, heat and dry.
NUMBER all_in_one_mode(int64_t mode) {
    if (const NUMBER working = working_mode(uint8_t(mode), DRY_THEN_FAN)) return working;
    PR_ERR("Thermostat mode not in range:%d", int(mode));
    return mode > 2 ? NUMBER(mode) : std::nullopt;
}

NUMBER wind_speed(int64_t speed) {
    if (speed != 0) return speed == 5 ? 3 : speed - 1;
    PR_ERR("Thermostat wind speed data error:%d", 0);
    return 0;
}

NUMBER fan_direction(int64_t direction) {
    return direction == 0xFF ? 0 : direction;
}

NUMBER fresh_air_mode(int64_t mode) {
    if (mode != 0) return mode - 1;
    PR_DEBUG("Freshair mode data error:%d", 0);
    return std::nullopt;
}

NUMBER fresh_air_speed(int64_t speed) {
    if (speed != 0) return speed - 1;
    PR_DEBUG("Freshair wind soeed data error:%d", 0);
    return std::nullopt;
}

constexpr ROW_S ALL_IN_ONE[] = {
    {THERMOSTAT, 0x9002, U8, 1, PROP_BOOL, "Thermostat power:%d"},
    {THERMOSTAT, 0x0011, S16, 2, PROP_VALUE, "Thermostat temperature set:%d", over<100>},
    {THERMOSTAT, 0x0000, S16, 3, PROP_VALUE, "Thermostat current temperature:%d", over<10>},
    {THERMOSTAT, 0x001C, U8, 4, PROP_ENUM, "Thermostat mode:%d", all_in_one_mode},
    {THERMOSTAT, 0x9001, U16, 12, PROP_BITMAP, "WARING the thermostat error code:%d", is_not<0>},
    {THERMOSTAT, 0x9009, U8, 115, PROP_ENUM, "Back light:%d"},
    {THERMOSTAT, 0x900A, U8, 116, PROP_ENUM, "Communication status:%d"},
    {THERMOSTAT, 0x9000, U8, 117, PROP_BOOL, "Thermostat centralized control status:%d"},
    {THERMOSTAT, 0x9004, U8, 118, PROP_BOOL, "Floor heat power:%d"},
    {THERMOSTAT, 0x9005, U8, 119, PROP_ENUM, "Floor heat mode:%d"},
    {THERMOSTAT, 0x0012, S16, 120, PROP_VALUE, "Floor heat temperature set:%d"},
    {THERMOSTAT, 0x9006, U8, 121, PROP_BOOL, "Floor heat valve state:%d"},
    {THERMOSTAT, 0x9007, U8, 122, PROP_ENUM, "WARING the floorheat error code:%d"},
    {THERMOSTAT, 0x9008, U8, 129, PROP_BOOL, "Mode conflict:%d"},
    {THERMOSTAT, 0x9003, U8, 132, PROP_ENUM, "Thermostat mode lock:%d"},

    {FAN, 0x0000, U8, 103, PROP_ENUM, "Thermostat wind speed:%d", wind_speed},
    {FAN, 0x9000, U8, 107, PROP_ENUM, "Thermostat fan direct:%d", fan_direction},
    {FAN, 0x9001, U8, 123, PROP_BOOL, "Freshair state:%d"},
    {FAN, 0x9002, U8, 124, PROP_BOOL, "Freshair power:%d"},
    {FAN, 0x9003, U8, 125, PROP_ENUM, nullptr, fresh_air_mode},
    {FAN, 0x9004, U8, 126, PROP_ENUM, nullptr, fresh_air_speed},
    {FAN, 0x9005, U8, 127, PROP_BOOL, "Freshair filter alarm:%d"},
    {FAN, 0x9006, U8, 128, PROP_BOOL, "Freshair filter alarm remove:%d"},
    {FAN, 0x9007, U8, 131, PROP_BOOL, "Freshair filter alarm enable:%d"},

    {ON_OFF, 0x0000, U8, 130, PROP_BOOL, "All power:%d\n"},
};

// --- the temperature controllers

// They pack two settings into a byte; a half with all bits set is not in use.
constexpr int UNUSED = 0xF;
constexpr char MODES_LOG[] = "mode:0x%0x.";
constexpr char PAIRS_LOG[] = "value:0x%0x.";
constexpr char SWINGS_LOG[] = "wind swing:0x%0x.";

void two_modes(DECODING_S& d, BYTES value) {
    const int low = value[0] & 0xF, high = value[0] >> 4;
    d.add(104, PROP_VALUE, low == UNUSED ? 255 : low);
    d.add(105, PROP_VALUE, high == UNUSED ? 255 : high);
}

void two_bit_pairs(DECODING_S& d, BYTES value) {
    d.add(112, PROP_VALUE, value[0] & 3);
    d.add(113, PROP_VALUE, value[0] >> 2 & 3);
}

void swings(DECODING_S& d, BYTES value) {
    const int low = value[0] & 0xF, high = value[0] >> 4;
    d.add(108, PROP_VALUE, low == UNUSED ? 0 : low);
    d.add(109, PROP_VALUE, high == UNUSED ? 0 : high);
    d.add(107, PROP_VALUE, (low != UNUSED) | (high != UNUSED) << 1);
}

NUMBER mode_if_any(int64_t mode) {
    if (mode != 0xFF) return mode;
    PR_DEBUG("unit_list[i].data[0]:0x%02x", unsigned(mode));
    return std::nullopt;
}

NUMBER m3_choice(int64_t choice) {
    return choice == 0xFF ? 22 : choice - 1;
}

constexpr ROW_S CONTROLLER_1[] = {
    {ON_OFF, 0x0000, U8, 1, PROP_BOOL},
    {BASIC, 0x8000, U16, 116, PROP_VALUE},
    {BASIC, 0x8001, U8, 117, PROP_BOOL},
    {BASIC, 0x8002, U8, 39, PROP_BOOL},
    {BASIC, 0x8003, U8, 101, PROP_VALUE},

    {THERMOSTAT, 0x0000, S16, 24, PROP_VALUE, nullptr, over<10>},
    {THERMOSTAT, 0x0012, S16, 16, PROP_VALUE, nullptr, over<100>},
    {THERMOSTAT, 0x001C, U8, 103, PROP_VALUE, nullptr, mode_if_any},
    own(THERMOSTAT, 0x9003, two_modes, MODES_LOG),
    {THERMOSTAT, 0x9004, U8, 106, PROP_VALUE},
    own(THERMOSTAT, 0x9006, two_bit_pairs, PAIRS_LOG),
    {THERMOSTAT, 0x9007, U8, 114, PROP_VALUE},
    own(THERMOSTAT, 0x9008, swings, SWINGS_LOG),
    {THERMOSTAT, 0x9009, U16, 110, PROP_VALUE},
    {THERMOSTAT, 0x900A, U16, 111, PROP_VALUE},

    {FAN, 0x0000, U8, 102, PROP_VALUE},
    {FAN, 0x9001, U8, 115, PROP_VALUE},
};

constexpr ROW_S CONTROLLER_2[] = {
    {ON_OFF, 0x0000, U8, 1, PROP_BOOL},
    {BASIC, 0x8002, U8, 39, PROP_BOOL},
    {BASIC, 0x8003, U8, 101, PROP_VALUE},

    {THERMOSTAT, 0x0000, S16, 24, PROP_VALUE, nullptr, over<10>},
    {THERMOSTAT, 0x0011, S16, 16, PROP_VALUE, nullptr, over<100>},
    {THERMOSTAT, 0x0012, S16, 120, PROP_VALUE, nullptr, over<100>},
    {THERMOSTAT, 0x001C, U8, 103, PROP_VALUE, nullptr, mode_if_any},
    {THERMOSTAT, 0x9001, U16, 116, PROP_VALUE},
    {THERMOSTAT, 0x9002, U8, 118, PROP_BOOL},
    own(THERMOSTAT, 0x9003, two_bit_pairs, PAIRS_LOG),
    {THERMOSTAT, 0x9004, U8, 119, PROP_BOOL},
    {THERMOSTAT, 0x9005, U8, 121, PROP_VALUE},
    {THERMOSTAT, 0x9006, U8, 122, PROP_BOOL},
    {THERMOSTAT, 0x9007, U8, 123, PROP_VALUE},
    {THERMOSTAT, 0x9008, U8, 124, PROP_BOOL},
    {THERMOSTAT, 0x9009, U8, 106, PROP_VALUE},
    {THERMOSTAT, 0x900A, U8, 117, PROP_VALUE},
    {THERMOSTAT, 0x900B, U8, 114, PROP_VALUE},
    own(THERMOSTAT, 0x900C, swings, SWINGS_LOG),
    {THERMOSTAT, 0x900D, U16, 110, PROP_VALUE},
    {THERMOSTAT, 0x900E, U16, 111, PROP_VALUE},
    {THERMOSTAT, 0x900F, U8, 135, PROP_BOOL},

    {FAN, 0x0000, U8, 102, PROP_VALUE},
    own(FAN, 0x9000, two_modes, MODES_LOG),
    {FAN, 0x9001, U8, 129, PROP_BOOL},
    {FAN, 0x9002, U8, 125, PROP_BOOL},
    {FAN, 0x9003, U8, 126, PROP_VALUE},
    {FAN, 0x9004, U8, 127, PROP_VALUE},
    {FAN, 0x9005, U8, 130, PROP_BOOL},
    {FAN, 0x9006, U8, 132, PROP_VALUE},
    {FAN, 0x9007, U8, 131, PROP_BOOL},
    {FAN, 0x9008, U8, 115, PROP_VALUE},
    {FAN, 0x9009, U8, 133, PROP_VALUE},
    {FAN, 0x900A, U8, 134, PROP_VALUE},
    {FAN, 0x900B, U8, 128, PROP_VALUE},
};

constexpr ROW_S M3[] = {
    {ON_OFF, 0x0000, U8, 1, PROP_BOOL},
    {BASIC, 0x8000, U8, 106, PROP_BOOL, nullptr, bit<0>},
    {BASIC, 0x8000, U8, 124, PROP_BOOL, nullptr, bit<1>},
    {BASIC, 0x8000, U8, 129, PROP_BOOL, nullptr, bit<2>},
    {BASIC, 0x8001, U8, 101, PROP_ENUM, nullptr, m3_choice},
    {BASIC, 0x8002, U8, 39, PROP_BOOL},
    only(subtype<0x23>, {BASIC, 0x8007, U8, 117, PROP_BOOL, nullptr, bit<0>}),
    only(subtype<0x25>, {BASIC, 0x8007, U8, 110, PROP_BOOL, nullptr, bit<1>}),
    only(subtype<0x26>, {BASIC, 0x8007, U8, 117, PROP_VALUE}),
    only(subtype<0x23>, {BASIC, 0x8008, U16, 121, PROP_VALUE}),
    only(subtype<0x24, 0x25>, {BASIC, 0x8008, U16, 103, PROP_VALUE}),
    only(subtype<0x26>, {BASIC, 0x8008, U16, 123, PROP_VALUE}),
    only(subtype<0x23>, {BASIC, 0x8009, U8, 118, PROP_VALUE}),
    only(subtype<0x24, 0x25>, {BASIC, 0x8009, U8, 101, PROP_VALUE}),
    only(subtype<0x26>, {BASIC, 0x8009, U8, 122, PROP_VALUE}),

    only(subtype<0x24>, {THERMOSTAT, 0x0000, S16, 3, PROP_VALUE}),
    only(subtype<0x23, 0x25, 0x26>, {THERMOSTAT, 0x0000, S16, 24, PROP_VALUE}),
    {THERMOSTAT, 0x0011, S16, 16, PROP_VALUE},
    only(subtype<0x24>, {THERMOSTAT, 0x0012, S16, 2, PROP_VALUE}),
    only(subtype<0x26>, {THERMOSTAT, 0x0012, S16, 120, PROP_VALUE}),
    {THERMOSTAT, 0x001C, U8, 103, PROP_ENUM},
    {THERMOSTAT, 0x9000, U16, 34, PROP_VALUE},
    {THERMOSTAT, 0x9001, U8, 118, PROP_BOOL},
    only(subtype<0x23>, {THERMOSTAT, 0x9002, U8, 119, PROP_ENUM}),
    only(subtype<0x26>, {THERMOSTAT, 0x9002, U8, 143, PROP_ENUM}),
    {THERMOSTAT, 0x9003, U16, 116, PROP_VALUE},
    {THERMOSTAT, 0x9004, U16, 114, PROP_VALUE},
    only(subtype<0x23>, {THERMOSTAT, 0x9005, U8, 120, PROP_VALUE}),
    only(subtype<0x26>, {THERMOSTAT, 0x9005, U8, 144, PROP_VALUE}),
    {THERMOSTAT, 0x9006, U16, 110, PROP_VALUE},
    {THERMOSTAT, 0x9007, U16, 111, PROP_VALUE},
    {THERMOSTAT, 0x9008, U8, 113, PROP_ENUM},
    {THERMOSTAT, 0x9009, U8, 112, PROP_ENUM},
    {THERMOSTAT, 0x900A, U8, 119, PROP_BOOL},
    only(subtype<0x24>, {THERMOSTAT, 0x900B, U8, 108, PROP_ENUM}),
    only(subtype<0x26>, {THERMOSTAT, 0x900B, U8, 121, PROP_ENUM}),
    only(subtype<0x24>, {THERMOSTAT, 0x900C, U8, 109, PROP_BOOL}),
    only(subtype<0x26>, {THERMOSTAT, 0x900C, U8, 135, PROP_BOOL}),
    only(subtype<0x24>, {THERMOSTAT, 0x900D, U8, 102, PROP_BOOL}),
    only(subtype<0x26>, {THERMOSTAT, 0x900D, U8, 140, PROP_BOOL}),

    {FAN, 0x9000, U8, 102, PROP_ENUM},
    {FAN, 0x9001, U8, 104, PROP_ENUM},
    {FAN, 0x9002, U8, 105, PROP_ENUM},
    {FAN, 0x9004, U8, 115, PROP_VALUE},
    {FAN, 0x9005, U8, 109, PROP_VALUE},
    {FAN, 0x9006, U8, 108, PROP_VALUE},
    {FAN, 0x9007, U8, 125, PROP_BOOL},
    only(subtype<0x25>, {FAN, 0x9008, U8, 103, PROP_ENUM}),
    only(subtype<0x26>, {FAN, 0x9008, U8, 127, PROP_ENUM}),
    only(subtype<0x25>, {FAN, 0x9009, U8, 64, PROP_ENUM}),
    only(subtype<0x26>, {FAN, 0x9009, U8, 126, PROP_ENUM}),
    only(subtype<0x25>, {FAN, 0x900A, U8, 101, PROP_ENUM}),
    only(subtype<0x26>, {FAN, 0x900A, U8, 141, PROP_ENUM}),
    only(subtype<0x25>, {FAN, 0x900D, U8, 112, PROP_ENUM}),
    only(subtype<0x26>, {FAN, 0x900D, U8, 131, PROP_ENUM}),
    only(subtype<0x25>, {FAN, 0x900E, U8, 102, PROP_VALUE}),
    only(subtype<0x26>, {FAN, 0x900E, U8, 133, PROP_VALUE}),
    only(subtype<0x25>, {FAN, 0x900F, U8, 104, PROP_VALUE}),
    only(subtype<0x26>, {FAN, 0x900F, U8, 134, PROP_VALUE}),
    only(subtype<0x25>, {FAN, 0x9010, U8, 106, PROP_VALUE}),
    only(subtype<0x26>, {FAN, 0x9010, U8, 142, PROP_VALUE}),
    only(subtype<0x25>, {FAN, 0x9011, U16, 105, PROP_VALUE}),
    only(subtype<0x26>, {FAN, 0x9011, U16, 128, PROP_VALUE}),
    only(subtype<0x25>, {FAN, 0x9012, U16, 107, PROP_VALUE}),
    only(subtype<0x26>, {FAN, 0x9012, U16, 137, PROP_VALUE}),
    only(subtype<0x25>, {FAN, 0x9013, U16, 108, PROP_VALUE}),
    only(subtype<0x26>, {FAN, 0x9013, U16, 138, PROP_VALUE}),
    only(subtype<0x25>, {FAN, 0x9014, U16, 109, PROP_VALUE}),
    only(subtype<0x26>, {FAN, 0x9014, U16, 139, PROP_VALUE}),
    only(subtype<0x25>, {FAN, 0x9015, U8, 113, PROP_VALUE}),
    only(subtype<0x26>, {FAN, 0x9015, U8, 136, PROP_VALUE}),
};

constexpr COMPLAINT_S NO_CONTROLLER_CLUSTER = {"don't support CLUSTER ID 0x%04X."};

void decode_controller(std::span<const ROW_S> rows, COMPLAINT_S cluster, const Z3_INPUT_S& in) {
    if (zcl_attribute_records(in.frame.data, in.frame.cmdId).records.empty()) {
        PR_ERR("get attr list error.");
        return;
    }
    decode({.rows = rows,
            .cluster = cluster,
            .id = {"don't support attribute ID 0x%04X.", LOG_LEVEL_WARN},
            .subtype = {"don't support ucType 0x%04X.", LOG_LEVEL_WARN}},
           in);
}

}  // namespace

void DevDataReport_XmFanCoil(const Z3_INPUT_S& in) {
    decode({.rows = FAN_COIL,
            .cluster = {"HaThermostat_XM_ don't suspport cluster id: 0x%04x.\n"},
            .default_response = true},
           in);
}

void DevDataReport_XmThermostat(const Z3_INPUT_S& in) {
    PR_DEBUG("XM All-in-one thermostat report");
    decode({.rows = ALL_IN_ONE,
            .cluster = {"Temperature_controller_XM don't suspport cluster id: 0x%04x.\n"},
            .default_response = true},
           in);
}

void DevDataReport_XmTempController1(const Z3_INPUT_S& in) {
    PR_DEBUG("XM Teperature controller_1 report");
    decode_controller(CONTROLLER_1, NO_CONTROLLER_CLUSTER, in);
}

void DevDataReport_XmTempController2(const Z3_INPUT_S& in) {
    PR_DEBUG("XM Teperature controller_2 report");
    decode_controller(CONTROLLER_2, NO_CONTROLLER_CLUSTER, in);
}

void DevDataReport_XmM3TempController(const Z3_INPUT_S& in) {
    PR_DEBUG("XM M3 Teperature controller report");
    decode_controller(M3, {"don't support cluster ID 0x%04X.", LOG_LEVEL_WARN}, in);
}
