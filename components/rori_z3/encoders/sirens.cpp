#include "rori_z3/encoders/sirens.h"

#include "rori_z3/encoders/light_texts.h"

using namespace encoder;

namespace {

constexpr uint16_t WD = Z3_CLUSTER_IAS_WD;
constexpr uint16_t MAX_DURATION = 0x0000;

// The number holds mode, strobe and level. A duration of 0 leaves it to the siren.
template <uint8_t STROBE_PERCENT>
int start_warning(ENCODING_S& enc) {
    constexpr uint8_t START_WARNING = 0x00;
    return enc.command(WD, START_WARNING, UINT8, enc.number(), {}, {0, 0, STROBE_PERCENT, 0});
}

int sound_and_strobe(ENCODING_S& enc) {
    return enc.dp.value.dp_enum <= 3 ? start_warning<50>(enc) : 0;
}

constexpr int64_t fire_or_stop(int32_t value) {
    return value ? 0x20 : 0x00;
}

constexpr TABLE_S siren_table(ROWS rows) {
    return {
        .rows = rows, .way = WAY_E::direct, .scene = SCENE_E::endpoint_1, .label = "Ias WD set"};
}

constexpr ROW_S SIREN_ROWS[] = {
    attr(4, WD, 0x0003, BOOL, {.need = &A_BOOL}),
    attr(5, WD, 0x0002, UINT8, {.convert = one_of<0, 10, 30, 50>, .need = &ENUM_UP_TO<3>}),
    attr(any_of(7, 18), WD, MAX_DURATION, UINT16, {.need = &VALUE_IN<0, 3600>}),
    own(13, start_warning<0>, {.convert = fire_or_stop, .need = &A_BOOL}),
    attr(16, WD, 0xE000, UINT8, {.need = &A_BOOL}),
    attr(17, WD, 0x0001, UINT8, {.convert = one_of<0, 30, 60, 100>, .need = &ENUM_UP_TO<3>}),
    own(101, sound_and_strobe, {.convert = one_of<0x11, 0x05, 0x15, 0x00>, .need = &AN_ENUM}),
};
constexpr TABLE_S SIREN = siren_table(SIREN_ROWS);

constexpr ROW_S LIGHT_SIREN_ROWS[] = {
    own(1, start_warning<0>, {.convert = one_of<0x10, 0x20, 0x30, 0x00>, .need = &AN_ENUM}),
    attr(5, WD, 0x0002, UINT8, {.convert = one_of<10, 30, 50, 0>, .need = &ENUM_UP_TO<3>}),
    attr(7, WD, MAX_DURATION, UINT16, {.need = &VALUE_IN<60, 3600>}),
    attr(8, WD, 0x0004, UINT8, {.need = &A_BOOL}),
    attr(16, WD, 0xE000, UINT8, {.need = &A_BOOL}),
    attr(21, WD, 0x0005, ENUM8, {.need = &AN_ENUM}),
    on_off(22, {.need = &A_BOOL}),
    own(24, colour_unscaled, {.need = &A_LIGHT_STRING}),
    own(25, control_data, {.need = &A_LIGHT_STRING}),
    attr(26, WD, 0x0006, UINT8, {.convert = one_of<50, 30, 10, 0>, .need = &ENUM_UP_TO<3>}),
};
constexpr TABLE_S LIGHT_SIREN = siren_table(LIGHT_SIREN_ROWS);

}  // namespace

int DevDataDown_HaIasWd(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    constexpr uint8_t WITH_LIGHT = 0x91;
    if (rori_z3_uddd_subtype(uddd) == WITH_LIGHT) return DevDataDown_HaIasWdLight(uddd, cmd, frame);
    return encode(SIREN, uddd, cmd, frame);
}

int DevDataDown_HaIasWdLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(LIGHT_SIREN, uddd, cmd, frame);
}
