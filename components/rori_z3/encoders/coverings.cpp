#include "rori_z3/encoders/coverings.h"

#include "rori_z3/models/describe.h"

using namespace encoder;

namespace {

constexpr uint16_t COVERING = Z3_CLUSTER_COVERING;
constexpr uint8_t OPEN = 0x00, CLOSE = 0x01, STOP = 0x02, GO_TO_PERCENT = 0x05;
constexpr uint16_t MODE = 0x0017;  // bit 0: the motor is reversed
constexpr char LABEL[] = "Window covering set";
constexpr REFUSAL_S INVALID_DP = {INVALID_DP_TEXT, OPRT_COM_ERROR};

constexpr NEED_S NOT_OF_THIS_SUBTYPE = {
    0, {"Don't support the type 0x%x.\n.!", OPRT_NOT_SUPPORTED, TELLS_E::subtype}};
constexpr NEED_S A_PERCENTAGE = {IS_VALUE, WRONG_TYPE, 0, 100,
                                 "the value %d is not be between %d and %d!"};

constexpr ROW_S PLAIN_ROWS[] = {
    refuse({101, 102}, NOT_OF_THIS_SUBTYPE),
    attr(103, COVERING, MODE, BITMAP8, {.convert = is_one, .need = &A_BOOL}),
};
constexpr ROW_S PLAIN_SWITCH_ROWS[] = {
    choice(101, COVERING, {.need = &ENUM_UP_TO<2>}),
    attr(102, COVERING, MODE, BITMAP8, {.convert = one_of<1, 0, 1>, .need = &A_BOOL}),
};
constexpr ROW_S PLAIN_MOTOR_ROWS[] = {
    command(101, COVERING, GO_TO_PERCENT, UINT8, {.need = &A_PERCENTAGE}),
    choice(102, COVERING, {.need = &ENUM_UP_TO<2>}),
};
constexpr SUBTYPE_ROWS_S PLAIN_SUBTYPES[] = {
    {0, PLAIN_SWITCH_ROWS}, {1, PLAIN_MOTOR_ROWS}, {2, PLAIN_MOTOR_ROWS}};
constexpr TABLE_S PLAIN = {
    .rows = PLAIN_ROWS,
    .subtypes = PLAIN_SUBTYPES,
    .way = WAY_E::direct,
    .scene = SCENE_E::endpoint_1,
    .label = LABEL,
    .unknown = INVALID_DP,
};

constexpr ROW_S STD_SWITCH_ROWS[] = {
    choice(any_of(1, 4), COVERING, {.convert = one_of<OPEN, STOP, CLOSE, 0x03, CLOSE>}),
    command(any_of(2, 5), COVERING, GO_TO_PERCENT, UINT8),
    attr(any_of(3, 6), COVERING, 0xF001, ENUM8),  // calibration
    attr(7, ON_OFF, 0x5000, ENUM8),
    attr({8, 9}, COVERING, 0xF002, ENUM8),                             // direction
    attr({10, 11}, COVERING, 0xF003, UINT16, {.convert = times<10>}),  // travel time
    attr({12, 13}, COVERING, 0x8000, ENUM8),
    attr(14, ON_OFF, 0x8001, ENUM8),
};
constexpr TABLE_S STD_SWITCH = {
    .rows = STD_SWITCH_ROWS,
    .entry = "HaWindowCovering Standard handle",
    .label = LABEL,
};

constexpr ROW_S STD_MOTOR_ROWS[] = {
    choice(1, COVERING, {.convert = one_of<OPEN, STOP, CLOSE, 0xF0>}),
    command(2, COVERING, GO_TO_PERCENT, UINT8),
    attr(5, COVERING, 0xF002, ENUM8),
    attr(16, 0xE001, 0xE001, ENUM8),
};
constexpr TABLE_S STD_MOTOR = {
    .rows = STD_MOTOR_ROWS,
    .entry = "Curtainmotor datadown handle",
    .label = LABEL,
    .failed = "Curtainmotor MsgSendApi error:%d",
};

constexpr ROW_S SHADE_ROWS[] = {
    shade_control(1, 1),   shade_percent(2, 1),   shade_direction(101, ENUM_UP_TO<1>, 1),
    shade_control(103, 2), shade_percent(104, 2), shade_direction(105, ENUM_UP_TO<1>, 2),
};
constexpr TABLE_S SHADE = {
    .rows = SHADE_ROWS,
    .trace = "the dp id = %d",
    .label = "Shade set",
    .unknown = INVALID_DP,
};

}  // namespace

int encoder::run_level_or_stop(ENCODING_S& enc) {
    constexpr uint8_t STOP_MOVING = 0x03;
    if (enc.number() == 1) return enc.command(LEVEL, STOP_MOVING);
    const uint8_t level = zcl_level_of_percent(enc.number() == 0 ? 100 : 0);
    return enc.command(LEVEL, MOVE_TO_LEVEL_AND_SWITCH, {level, 0, 0});
}

int DevDataDown_HaWindowCovering(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (rori_z3_uddd_is_std_dp(uddd)) return HaWindowCovering_Standard(uddd, cmd, frame);
    return encode(PLAIN, uddd, cmd, frame);
}

int HaWindowCovering_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    constexpr uint8_t MOTOR = 4;
    if (rori_z3_uddd_subtype(uddd) == MOTOR) return CurtainMotor_Standard(uddd, cmd, frame);
    return encode(STD_SWITCH, uddd, cmd, frame);
}

int CurtainMotor_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(STD_MOTOR, uddd, cmd, frame);
}

int DevDataDown_Shade(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return rori_z3_is_qandor_dev(uddd & 0xFFFF) ? DevDataDown_HaShade(uddd, cmd, frame) : 0;
}

int DevDataDown_HaShade(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(SHADE, uddd, cmd, frame);
}
