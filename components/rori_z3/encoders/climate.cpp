#include "rori_z3/encoders/climate.h"

#include "rori_z3/encoders/encoder.h"
#include "rori_z3/encoders/temp_ctrl.h"
#include "rori_z3/models/describe.h"
#include "tal_zigbee_host_slabs/host_message.h"

using namespace encoder;

namespace {

constexpr uint16_t THERMO = Z3_CLUSTER_THERMOSTAT, FAN = Z3_CLUSTER_FAN;
constexpr uint16_t COOLING_SETPOINT = 0x0011, HEATING_SETPOINT = 0x0012, SYSTEM_MODE = 0x001C;
constexpr uint16_t FAN_MODE = 0x0000;
constexpr int MODE_OFF = 0, COOL = 3, HEAT = 4, FAN_ONLY = 7, DRY = 8;
constexpr int MODE_ON = 10;  // not of the standard
constexpr int FAN_ON = 4, FAN_AUTO = 5;
constexpr uint8_t POWER_DP = 1;

constexpr OPTIONS_S DEGREES = {.convert = times<100>};
constexpr OPTIONS_S FROM_1 = {.convert = plus<1>};

constexpr int64_t fan_mode(int32_t value) {
    return value == 3 ? FAN_AUTO : plus<1>(value);
}

constexpr TABLE_S climate_table(ROWS rows, const char* label, const char* entry = nullptr) {
    return {.rows = rows,
            .way = WAY_E::direct,
            .scene = SCENE_E::endpoint_1,
            .entry = entry,
            .label = label};
}

// --- heating and cooling units

template <int MODE>
int unit_power(ENCODING_S& enc) {
    const bool is_on = enc.number() == 1;
    if (!(enc.uddd & UDDD_SUBTYPE_BIT7))
        enc.write(THERMO, SYSTEM_MODE, ENUM8, is_on ? MODE : MODE_OFF);
    PR_DEBUG("************ on/off light set ***************");  // the frame's fields follow
    return enc.command(ON_OFF, is_on ? ON : OFF);
}

constexpr ROW_S UNIT_ROWS[] = {
    own(1, unit_power<HEAT>),         attr(2, THERMO, HEATING_SETPOINT, INT16, DEGREES),
    attr(108, THERMO, 0x9000, ENUM8), attr(109, THERMO, 0x9002, BOOL),
    attr(115, THERMO, 0x9004, ENUM8),
};
constexpr ROW_S QANDOR_UNIT_ROWS[] = {own(1, unit_power<MODE_ON>)};
constexpr SUBTYPE_ROWS_S UNIT_SUBTYPES[] = {{0x1C, QANDOR_UNIT_ROWS}};
constexpr TABLE_S UNIT = {
    .rows = UNIT_ROWS,
    .subtypes = UNIT_SUBTYPES,
    .way = WAY_E::direct,
    .scene = SCENE_E::endpoint_1,
    .label = "Heating cooling set",
};

constexpr ROW_S STD_UNIT_ROWS[] = {
    own(1, unit_power<HEAT>),        attr(2, THERMO, HEATING_SETPOINT, INT16, DEGREES),
    attr(4, THERMO, 0x9000, ENUM8),  attr(29, THERMO, 0x9002, BOOL),
    attr(59, THERMO, 0x9004, ENUM8),
};
constexpr TABLE_S STD_UNIT = climate_table(STD_UNIT_ROWS, UNIT.label, "Standard handle");

// --- thermostats

constexpr CONVERT MODES_A = one_of<COOL, HEAT, DRY, FAN_ONLY>;
constexpr CONVERT MODES_B = one_of<COOL, HEAT, FAN_ONLY, DRY>;

uint8_t model_of(const ENCODING_S& enc) {
    return uint8_t(enc.subtype() & ~UDDD_SUBTYPE_BIT7);
}

// Power and mode are one attribute. `modes` is null for a model without a system mode.
int write_mode(ENCODING_S& enc, CONVERT modes) {
    constexpr uint8_t FAN_COIL = 0x05;
    const bool is_power = enc.dp.dpid == POWER_DP;
    const int32_t value = dp_number(enc.dp);
    if (is_power && (enc.uddd & UDDD_SUBTYPE_BIT7))
        return enc.command(ON_OFF, value == 1 ? ON : OFF);
    if (modes)
        return enc.write(THERMO, SYSTEM_MODE, ENUM8,
                         is_power ? is_one(value) * MODE_ON : modes(value));
    if (model_of(enc) == FAN_COIL)
        return enc.write(FAN, FAN_MODE, ENUM8, is_power ? is_one(value) * FAN_ON : plus<1>(value));
    return enc.refuse({"Don't support uddd: 0x%x.\n", 0, TELLS_E::uddd});
}

int power_or_mode(ENCODING_S& enc) {
    return write_mode(enc, model_of(enc) == 0x0F || model_of(enc) == 0x1C ? MODES_A : nullptr);
}

int qandor_power_or_mode(ENCODING_S& enc) {
    const uint32_t model = enc.uddd & 0xFFFFF;
    if (model == 0x61F) return write_mode(enc, MODES_A);
    const bool has_modes = model == 0x614 || model == 0x61C || model_of(enc) == 0x0F;
    return write_mode(enc, has_modes ? MODES_B : nullptr);
}

constexpr char THERMOSTAT_LABEL[] = "Thermostat set";

constexpr ROW_S THERMOSTAT_ROWS[] = {
    own(any_of(POWER_DP, 4), power_or_mode), attr(2, THERMO, HEATING_SETPOINT, INT16, DEGREES),
    attr(5, FAN, FAN_MODE, ENUM8, FROM_1),   attr(108, THERMO, 0x9000, ENUM8),
    attr(109, THERMO, 0x9002, BOOL),         attr(115, THERMO, 0x9004, ENUM8),
};
constexpr TABLE_S THERMOSTAT = climate_table(THERMOSTAT_ROWS, THERMOSTAT_LABEL);

constexpr ROW_S STD_THERMOSTAT_ROWS[] = {
    own(any_of(POWER_DP, 4), power_or_mode),
    attr(2, THERMO, HEATING_SETPOINT, INT16, DEGREES),
    attr(22, THERMO, 0x9000, ENUM8),
    attr(30, FAN, 0x9003, ENUM8),
    attr(31, FAN, 0x9004, ENUM8),
    refuse(any_of(32, 35), SKIPPED),
    attr(33, FAN, 0x9001, BOOL),
    attr(34, FAN, 0x9002, BOOL),
    attr(36, FAN, 0x9000, BOOL, {.convert = negated}),
    attr(57, FAN, FAN_MODE, ENUM8, {.convert = fan_mode}),
    attr(58, THERMO, 0x9003, ENUM8, FROM_1),
    attr(59, THERMO, 0x9004, ENUM8),
};
constexpr TABLE_S STD_THERMOSTAT =
    climate_table(STD_THERMOSTAT_ROWS, THERMOSTAT_LABEL, "Standard handle");

constexpr ROW_S QANDOR_THERMOSTAT_ROWS[] = {
    own(any_of(POWER_DP, 4), qandor_power_or_mode),
    attr(2, THERMO, HEATING_SETPOINT, INT16, DEGREES),
    attr(102, THERMO, 0x9000, ENUM8),
    attr(103, FAN, FAN_MODE, ENUM8, {.convert = fan_mode}),
    attr(105, FAN, 0x9000, BOOL, {.convert = negated}),
    attr(107, THERMO, 0x9003, ENUM8, FROM_1),
    attr(110, FAN, 0x9003, BOOL),
    attr(111, FAN, 0x9004, ENUM8),
    refuse(any_of(112, 116), SKIPPED),
    attr(113, FAN, 0x9001, BOOL),
    attr(114, FAN, 0x9002, BOOL),
    attr(115, THERMO, 0x9004, ENUM8),
};
constexpr TABLE_S QANDOR_THERMOSTAT =
    climate_table(QANDOR_THERMOSTAT_ROWS, THERMOSTAT_LABEL, "Qandor HaHermostat handle");

// --- Qandor's controllers

constexpr TABLE_S controller_table(ROWS rows, const char* entry, REFUSAL_S unknown = SKIP,
                                   std::span<const SUBTYPE_ROWS_S> subtypes = {}) {
    TABLE_S table = climate_table(rows, "Qandor temperature controller set", entry);
    table.subtypes = subtypes;
    table.trace = "dpid=%d";
    table.unknown = unknown;
    return table;
}

// Two DPs share a byte, and 0xF leaves the other's half as it is.
constexpr int64_t low_nibble(int32_t value) {
    return 0xF0 | (value & 0x0F);
}
constexpr int64_t high_nibble(int32_t value) {
    return (value >= 1 && value <= 14 ? value << 4 : value) | 0x0F;
}

// False must send nothing: command 0x00 would reset the device all the same.
int factory_reset(ENCODING_S& enc) {
    return enc.number() == 1 ? enc.command(Z3_CLUSTER_BASIC, 0x01) : 0;
}

constexpr ROW_S POWER = on_off(1, {.convert = is_one, .failed = "tempctr switch error %d"});
constexpr ROW_S RESET = own(39, factory_reset, {.failed = "tempctr reset factory error %d"});

constexpr ROW_S CONTROLLER_1_ROWS[] = {
    POWER,
    attr(16, THERMO, HEATING_SETPOINT, INT16, DEGREES),
    RESET,
    attr(102, FAN, FAN_MODE, ENUM8),
    attr(103, THERMO, SYSTEM_MODE, ENUM8),
    attr(104, THERMO, 0x9003, UINT8, {.convert = low_nibble}),
    attr(105, THERMO, 0x9003, UINT8, {.convert = high_nibble}),
    attr(106, THERMO, 0x9004, ENUM8),
};
constexpr TABLE_S CONTROLLER_1 =
    controller_table(CONTROLLER_1_ROWS, "Qandor Teperature controller_1 send");

constexpr OPTIONS_S LOGGED = {.log = "dp->obj_dp->dps[i].value.dp_value =%d"};
constexpr ROW_S CONTROLLER_2_ROWS[] = {
    POWER,
    attr(16, THERMO, COOLING_SETPOINT, INT16, DEGREES),
    RESET,
    attr(102, FAN, FAN_MODE, ENUM8, LOGGED),
    attr(103, THERMO, SYSTEM_MODE, ENUM8, LOGGED),
    attr(104, FAN, 0x9000, ENUM8, {.convert = low_nibble}),
    attr(105, FAN, 0x9000, ENUM8, {.convert = high_nibble}),
    attr(106, THERMO, 0x9009, ENUM8),
    attr(118, THERMO, 0x9002, BOOL),
    attr(119, THERMO, 0x9004, BOOL),
    attr(120, THERMO, HEATING_SETPOINT, INT16, DEGREES),
    attr(121, THERMO, 0x9005, ENUM8),
    attr(125, FAN, 0x9002, BOOL),
    attr(126, FAN, 0x9003, ENUM8),
    attr(127, FAN, 0x9004, ENUM8),
    attr(130, FAN, 0x9005, BOOL),
    attr(131, FAN, 0x9007, BOOL),
    attr(132, FAN, 0x9006, ENUM8),
    attr(135, THERMO, 0x900F, BOOL),
};
constexpr TABLE_S CONTROLLER_2 =
    controller_table(CONTROLLER_2_ROWS, "Qandor Teperature controller_2 send");

int not_of_this_subtype(ENCODING_S& enc) {
    PR_WARN("don't support ucType 0x%04X.", enc.subtype());
    return 0;
}

constexpr ROW_S M3_ROWS[] = {
    POWER,
    attr(any_of(2, 120), THERMO, HEATING_SETPOINT, INT16),
    attr(16, THERMO, COOLING_SETPOINT, INT16),
    attr(39, Z3_CLUSTER_BASIC, 0x8002, BOOL),
    attr(any_of(64, 126), FAN, 0x9009, ENUM8),
    attr(any_of(101, 141), FAN, 0x900A, ENUM8),
    own(any_of(102, 103, 119), not_of_this_subtype),
    attr(104, FAN, 0x9001, ENUM8),
    attr(105, FAN, 0x9002, ENUM8),
    attr(any_of(108, 121), THERMO, 0x900B, ENUM8),
    attr(any_of(109, 135), THERMO, 0x900C, BOOL),
    attr(any_of(112, 131), FAN, 0x900D, ENUM8),
    attr(118, THERMO, 0x9001, BOOL),
    attr(125, FAN, 0x9007, BOOL),
    attr({127, 128}, FAN, 0x9008, ENUM8),
    attr(143, THERMO, 0x9002, ENUM8),
};
constexpr ROW_S M3_23_ROWS[] = {
    attr(102, FAN, 0x9000, ENUM8),
    attr(103, THERMO, SYSTEM_MODE, ENUM8),
    attr(119, THERMO, 0x9002, ENUM8),
};
constexpr ROW_S M3_25_ROWS[] = {
    attr(102, FAN, 0x900E, UINT8),
    attr(103, FAN, 0x9008, ENUM8),
};
constexpr ROW_S M3_26_ROWS[] = {
    attr(102, FAN, 0x9000, ENUM8),
    attr(103, THERMO, SYSTEM_MODE, ENUM8),
    attr(119, THERMO, 0x900A, BOOL),
};
constexpr SUBTYPE_ROWS_S M3_SUBTYPES[] = {
    {0x23, M3_23_ROWS}, {0x25, M3_25_ROWS}, {0x26, M3_26_ROWS}};
constexpr TABLE_S M3 =
    controller_table(M3_ROWS, "Qandor Teperature controller_M3 send", SKIP, M3_SUBTYPES);

int64_t all_in_one_mode(int32_t value) {
    if (value >= 0 && value <= 3) return MODES_A(value);
    PR_ERR("Thermostat mode not in range:%d", value);
    return value;
}

constexpr int64_t ff_for_zero(int32_t value) {
    return value == 0 ? 0xFF : value;
}

constexpr ROW_S ALL_IN_ONE_ROWS[] = {
    attr(1, THERMO, 0x9002, BOOL),
    attr(2, THERMO, COOLING_SETPOINT, INT16, DEGREES),
    attr(4, THERMO, SYSTEM_MODE, ENUM8, {.convert = all_in_one_mode}),
    attr(103, FAN, FAN_MODE, ENUM8, {.convert = fan_mode}),
    attr(107, FAN, 0x9000, ENUM8, {.convert = ff_for_zero}),
    attr(115, THERMO, 0x9009, ENUM8),
    attr(118, THERMO, 0x9004, BOOL),
    attr(119, THERMO, 0x9005, ENUM8),
    attr(120, THERMO, HEATING_SETPOINT, INT16),
    attr(124, FAN, 0x9002, BOOL),
    attr(125, FAN, 0x9003, ENUM8, FROM_1),
    attr(126, FAN, 0x9004, ENUM8, FROM_1),
    attr(128, FAN, 0x9006, BOOL),
    on_off(130, {.convert = is_one, .failed = "tempctr all power error%d"}),
    attr(131, FAN, 0x9007, BOOL),
    attr(132, THERMO, 0x9003, ENUM8),
};
constexpr TABLE_S ALL_IN_ONE =
    controller_table(ALL_IN_ONE_ROWS, "Qandor All-in-one thermostat report", {UNKNOWN_DP_TEXT, 0});

Z3_ENCODER qandor_encoder(uint8_t subtype) {
    constexpr uint8_t IS_CONTROLLER = 1 << 5;
    if (!(subtype & IS_CONTROLLER)) return HaThermostat_Qandor;
    if (subtype == 0x21) return DevDataDown_QandorTempController1;
    if (subtype == 0x22) return DevDataDown_QandorTempController;
    if (subtype >= 0x23 && subtype <= 0x26) return DevDataDown_QandorTempControllerM3;
    return DevDataDown_QandorAllInOneThermostat;
}

}  // namespace

int DevDataDown_HaHeatingCooling(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    PR_DEBUG("ucType:%02x", rori_z3_uddd_subtype(uddd));
    if (rori_z3_uddd_is_std_dp(uddd)) return HaHeatingCooling_Standard(uddd, cmd, frame);
    return encode(UNIT, uddd, cmd, frame);
}

int HaHeatingCooling_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(STD_UNIT, uddd, cmd, frame);
}

int DevDataDown_HaThermostat(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (rori_z3_uddd_is_std_dp(uddd)) return HaThermostat_Standard(uddd, cmd, frame);
    const uint8_t subtype = rori_z3_uddd_subtype(uddd);
    PR_DEBUG("HaHermostat ucType:%02x", subtype);
    if (rori_z3_is_qandor_dev(uddd)) return qandor_encoder(subtype)(uddd, cmd, frame);
    if (subtype != 0) return encode(THERMOSTAT, uddd, cmd, frame);
    if (const int ret = book_endpoint_1(cmd)) return ret;
    return temp_ctrl_dp_to_zcl(uddd, cmd, frame);
}

int HaThermostat_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    PR_DEBUG("test ucType:%02x", rori_z3_uddd_subtype(uddd));
    return encode(STD_THERMOSTAT, uddd, cmd, frame);
}

int HaThermostat_Qandor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    PR_DEBUG("test ucType:%02x", rori_z3_uddd_subtype(uddd));
    return encode(QANDOR_THERMOSTAT, uddd, cmd, frame);
}

int DevDataDown_QandorTempController1(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(CONTROLLER_1, uddd, cmd, frame);
}

int DevDataDown_QandorTempController(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(CONTROLLER_2, uddd, cmd, frame);
}

int DevDataDown_QandorTempControllerM3(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(M3, uddd, cmd, frame);
}

int DevDataDown_QandorAllInOneThermostat(uint32_t uddd, const Z3_CMD_S& cmd,
                                         TY_APS_FRAME_S& frame) {
    return encode(ALL_IN_ONE, uddd, cmd, frame);
}
