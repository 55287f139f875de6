#include "rori_z3/decoders/climate.h"

#include "rori_z3/decoders/climate_modes.h"
#include "rori_z3/decoders/climate_qandor.h"
#include "rori_z3/encoders/temp_ctrl.h"
#include "rori_z3/models/describe.h"

using namespace z3_decode;

namespace {

constexpr char ROOM_LOG[] = "sCurTemp = %d.\n";
constexpr char WORK_MODE_LOG[] = "ucWorkMode = 0x%x.\n";
constexpr char VALUE_LOG[] = "ucValue = 0x%x.\n";
constexpr char FROST_LOG[] = "ucLowTempProtect = 0x%x.\n";
constexpr char BACKLIGHT_LOG[] = "ucBackLight Level = 0x%x.\n";
constexpr ROW_S HUMIDITY_AS_IT_IS = {HUMIDITY, 0x0000, U16, 101, PROP_VALUE, "usHum = %u.\n"};

// --- thermostats

void plain_fan_mode(DECODING_S& d, BYTES value) {
    const uint8_t mode = value[0];
    const int kind = d.subtype() & 0x7F;
    if (mode != 0 && mode != 4) {  // a speed
        if (kind == 15 && mode > 3) PR_DEBUG("Waring:ac don't handle.\n");
        if (kind != 15 && kind != 5) PR_ERR("Don't support uddd: 0x%x.\n", unsigned(d.uddd));
    }
    add_fan_mode(d, mode, kind == 5 ? 4 : 5, THREE_SPEEDS);
}

constexpr ROW_S PLAIN_THERMOSTAT[] = {
    HUMIDITY_AS_IT_IS,
    own(FAN, 0x0000, plain_fan_mode, "ucFanMode = 0x%x.\n"),
    {THERMOSTAT, 0x0000, S16, 3, PROP_VALUE, ROOM_LOG, over<100>},
    SYSTEM_MODE<DRY_THEN_FAN>,
    HEATING_SETPOINT,
    COOLING_SETPOINT,
    {THERMOSTAT, 0x9000, U8, 108, PROP_ENUM, WORK_MODE_LOG},
    {THERMOSTAT, 0x9001, U8, 101, PROP_BOOL, VALUE_LOG},
    {THERMOSTAT, 0x9002, U8, 109, PROP_BOOL, FROST_LOG},
    {THERMOSTAT, 0x9004, U8, 115, PROP_ENUM, BACKLIGHT_LOG},
    POWER_STATE,
};

NUMBER fan_coil_fault(int64_t code) {
    return code <= 2 ? code : 1;
}

NUMBER valve_level(int64_t level) {
    return (level == 255 ? 7 : level) - 1;
}

constexpr ROW_S FAN_COIL[] = {
    {BASIC, 0x8000, U8, 13, PROP_BITMAP, "thermostat_fault = %u.\n", fan_coil_fault},
    {BASIC, 0x8001, U8, 35, PROP_ENUM, "comstatus = %u.\n"},

    FAN_MODE<57, WITH_AUTO>,
    {FAN, 0x9000, U8, 36, PROP_BOOL, "ucFanCtrl = 0x%x.\n", is<0>},
    {FAN, 0x9001, U8, 33, PROP_BOOL, "byPass = 0x%x.\n", is_not<0>},
    {FAN, 0x9002, U8, 34, PROP_BOOL, "byPassFunc = 0x%x.\n", is_not<0>},
    {FAN, 0x9003, U8, 30, PROP_BOOL, "filterAlarmFunc = 0x%x.\n", is_not<0>},
    {FAN, 0x9004, U8, 31, PROP_VALUE, "sFilterAlarmCycle = %d.\n"},
    {FAN, 0x9005, U8, 32, PROP_BOOL, "uFilterAlarm = %d.\n"},

    {THERMOSTAT, 0x0000, S16, 3, PROP_VALUE, ROOM_LOG, over<10>},
    SYSTEM_MODE<DRY_THEN_FAN>,
    HEATING_SETPOINT,
    COOLING_SETPOINT,
    {THERMOSTAT, 0x9000, U8, 22, PROP_BOOL, WORK_MODE_LOG, is_not<0>},
    {THERMOSTAT, 0x9001, U8, 20, PROP_BOOL, VALUE_LOG, is_not<0>},
    {THERMOSTAT, 0x9003, U8, 58, PROP_ENUM, "ucValue Level = 0x%x.\n", valve_level},
    {THERMOSTAT, 0x9004, U8, 59, PROP_ENUM, BACKLIGHT_LOG},
    {THERMOSTAT, 0x9006, U8, 101, PROP_ENUM, "coldHotSwitch = 0x%x.\n"},
    POWER_STATE,
};

// --- heating and cooling units

constexpr COMPLAINT_S NO_HEATER_CLUSTER = {"HeatCool don't suspport cluster id: 0x%04x.\n"};
constexpr ROW_S HEATER_IS_ON = {THERMOSTAT, 0x001C, U8, 1, PROP_BOOL, "ucSysMode = 0x%x.\n",
                                is_not<0>};
constexpr ROW_S HEATER_SETPOINT = {THERMOSTAT,         0x0012,   S16, 2, PROP_VALUE,
                                   "sSetTemp = %d.\n", over<100>};

constexpr WHEN qandor = subtype<0x1C>;

void plain_heater_fault(DECODING_S& d, BYTES value) {
    const uint8_t code = value[0];
    PR_DEBUG("xm uddd :0x%08x errorCode = %u.\n", unsigned(d.uddd), code);
    const int fault = code == 3 ? 1 : code == 4 || code == 5 ? 2 : 0;
    d.add(12, PROP_BITMAP, qandor(d) ? fault : 0);
}

constexpr ROW_S PLAIN_HEATER[] = {
    own(BASIC, 0x8000, plain_heater_fault),
    POWER_STATE,
    {TEMPERATURE, 0x0000, S16, 3, PROP_VALUE, "sCurTemp = %u.\n", over<100>},
    HUMIDITY_AS_IT_IS,
    FAN_MODE<5, THREE_SPEEDS>,
    only(qandor, {THERMOSTAT, 0x0000, S16, 3, PROP_VALUE, ROOM_LOG, over<10>}),
    only(none<qandor>, {THERMOSTAT, 0x0000, S16, 3, PROP_VALUE, ROOM_LOG, over<100>}),
    HEATER_IS_ON,
    HEATER_SETPOINT,
    {THERMOSTAT, 0x9000, U8, 108, PROP_ENUM, WORK_MODE_LOG},
    {THERMOSTAT, 0x9001, U8, 101, PROP_BOOL, VALUE_LOG, is_not<0>},
    {THERMOSTAT, 0x9002, U8, 109, PROP_BOOL, FROST_LOG, is_not<0>},
    {THERMOSTAT, 0x9004, U8, 115, PROP_ENUM, BACKLIGHT_LOG},
};

NUMBER std_heater_fault(int64_t code) {
    return code == 4 || code == 5 ? 2 : int(code != 0);
}

constexpr ROW_S STD_HEATER[] = {
    {BASIC, 0x8000, U8, 13, PROP_BITMAP, "error code = %u.\n", std_heater_fault},
    POWER_STATE,
    {TEMPERATURE, 0x0000, S16, 3, PROP_VALUE, "sCurTemp = %u.\n", over<10>},
    FAN_MODE<57, THREE_SPEEDS>,
    {THERMOSTAT, 0x0000, S16, 3, PROP_VALUE, ROOM_LOG, over<10>},
    HEATER_IS_ON,
    HEATER_SETPOINT,
    {THERMOSTAT, 0x9000, U8, 4, PROP_ENUM, WORK_MODE_LOG},
    {THERMOSTAT, 0x9001, U8, 20, PROP_BOOL, VALUE_LOG, is_not<0>},
    {THERMOSTAT, 0x9002, U8, 29, PROP_BOOL, FROST_LOG, is_not<0>},
    {THERMOSTAT, 0x9004, U8, 59, PROP_ENUM, BACKLIGHT_LOG},
};

void by_qandor_model(const Z3_INPUT_S& in) {
    const uint8_t type = in.subtype();
    if (!(type & 0x20)) return DevDataReport_XmFanCoil(in);
    if (type == 0x21) return DevDataReport_XmTempController1(in);
    if (type == 0x22) return DevDataReport_XmTempController2(in);
    if (type >= 0x23 && type <= 0x26) return DevDataReport_XmM3TempController(in);
    DevDataReport_XmThermostat(in);
}

}  // namespace

void DevDataReport_HaThermostat(const Z3_INPUT_S& in) {
    if (in.is_std_dp()) return DevDataReport_HaFanCoil(in);
    if (rori_z3_is_qandor_dev(in.uddd)) return by_qandor_model(in);
    decode({.rows = PLAIN_THERMOSTAT, .cluster = NO_PLUG_CLUSTER, .default_response = true}, in);
}

void DevDataReport_HaFanCoil(const Z3_INPUT_S& in) {
    decode({.rows = FAN_COIL, .cluster = NO_PLUG_CLUSTER, .default_response = true}, in);
}

void DevDataReport_HaThermostatCmd(const Z3_INPUT_S& in) {
    if (in.subtype() == 0) temp_ctrl_report_parse(in.frame, in.dev_id);
}

void DevDataReport_HaHeatingCooling(const Z3_INPUT_S& in) {
    if (in.is_std_dp()) return DevDataReport_StdHeatingCooling(in);
    decode({.rows = PLAIN_HEATER, .cluster = NO_HEATER_CLUSTER, .default_response = true}, in);
}

void DevDataReport_StdHeatingCooling(const Z3_INPUT_S& in) {
    constexpr FAMILY_S HEATER = {
        .rows = STD_HEATER, .cluster = NO_HEATER_CLUSTER, .default_response = true};
    if (decode(HEATER, in).empty()) PR_ERR("no data report!");
}
