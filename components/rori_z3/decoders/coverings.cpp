#include "rori_z3/decoders/coverings.h"

#include "rori_z3/decoders/conversions.h"
#include "rori_z3/models/describe.h"

using namespace z3_decode;

namespace {

constexpr COMPLAINT_S UNKNOWN_SUBTYPE = {"Don't support type: ucTyType = 0x%x.\n"};

NUMBER percent(int64_t position) {
    if (position <= 100) return position;
    PR_ERR("Wind covering position error.coverPos = %d.\n", int(position));
    return std::nullopt;
}

// Subtype 0 doesn't know where it is, only what it was told last.
template <int AT_0, int AT_50, int AT_100>
NUMBER three_states(int64_t position) {
    if (position == 0) return AT_0;
    if (position == 50) return AT_50;
    if (position == 100) return AT_100;
    if (percent(position)) PR_ERR("do not support the value");
    return std::nullopt;
}

constexpr char PLAIN_LOG[] = "coverPos = %d.\n";
constexpr char MODE_LOG[] = "mode = %d.\n";

constexpr ROW_S PLAIN[] = {
    only(subtype<1, 2>, {COVERING, 0x0008, U8, 101, PROP_VALUE, PLAIN_LOG, percent}),
    only(subtype<1, 2>, {COVERING, 0x0017, U8, 103, PROP_BOOL, MODE_LOG, bit<0>}),
    only(subtype<0>, {COVERING, 0x0008, U8, 101, PROP_ENUM, PLAIN_LOG, three_states<1, 2, 0>}),
    only(subtype<0>, {COVERING, 0x0017, U8, 102, PROP_BOOL, MODE_LOG, bit_clear<0>}),
};

constexpr char STD_LOG[] = "Current Position Lift Percentage coverPos = %d";

constexpr ROW_S STD[] = {
    only(subtype<1, 3>, {COVERING, 0x0008, U8, ep(3, -1), PROP_VALUE, STD_LOG, percent}),
    only(subtype<0>, {COVERING, 0x0008, U8, ep(3, -2), PROP_ENUM, STD_LOG, three_states<2, 1, 0>}),
    {COVERING, 0xF000, U8, ep(3, -2), PROP_ENUM, "control resp:0x%02x"},
    {COVERING, 0xF001, U8, ep(3, 0), PROP_ENUM, "cur_calibration resp:0x%02x"},
    {COVERING, 0xF002, U8, ep(1, 7), PROP_ENUM, "control_back resp:0x%02x"},
    {COVERING, 0xF003, U16, ep(1, 9), PROP_VALUE, "tr_timecon resp:0x%04x", over<10>},
    {COVERING, 0x8000, U8, ep(1, 11), PROP_ENUM, "elec_machinery_mode resp:0x%02x"},
    {ON_OFF, 0x5000, U8, 7, PROP_BOOL},
    {ON_OFF, 0x8001, U8, 14, PROP_ENUM},
};

constexpr ROW_S MOTOR[] = {
    {COVERING, 0xF000, U8, 1, PROP_ENUM, "Curtainmotor control resp:0x%02x"},
    {COVERING, 0x0008, U8, 2, PROP_VALUE, "Curtainmotor control percent:%d"},
    {COVERING, 0xF002, U8, 5, PROP_ENUM, "Curtainmotor control back:%d"},
    {COVERING, 0xF003, U16, 10, PROP_VALUE, "Curtainmotor control timecon resp:%d", times<10>},
    {0xE001, 0xE000, U8, 11, PROP_ENUM, "Curtainmotor percent mean:%d"},
    {0xE001, 0xF000, U8, 12, PROP_BITMAP, "Curtainmotor fault:%d"},
    {0xE001, 0xE001, U8, 16, PROP_ENUM, "Curtainmotor set limit:%d"},
};

constexpr ROW_S SHADE[] = {
    own(LEVEL, 0x0000, shade_level<ep(102, -101), ep(102, -100)>, "uiCurLevel = %u."),
    {0xFC56, 0x0005, U8, ep(102, -101), PROP_ENUM, nullptr, times<2>},
};

}  // namespace

void DevDataReport_HaWindowCovering(const Z3_INPUT_S& in) {
    if (in.is_std_dp()) return DevDataReport_StdWindowCovering(in);
    decode({.rows = PLAIN, .subtype = UNKNOWN_SUBTYPE}, in);
}

void DevDataReport_StdWindowCovering(const Z3_INPUT_S& in) {
    if (in.subtype() == 4) return DevDataReport_StdCurtainMotor(in);
    PR_DEBUG("ucTyType:0x%X", in.subtype());
    decode({STD, {"don't suspport cluster id: 0x%04x.\n"}, {}, UNKNOWN_SUBTYPE}, in);
}

void DevDataReport_StdCurtainMotor(const Z3_INPUT_S& in) {
    decode({MOTOR, {"Curtainmotor don't suspport cluster id: 0x%04x.\n"}}, in);
}

void DevDataReport_HaShadeXm(const Z3_INPUT_S& in) {
    if (rori_z3_is_qandor_dev(in.uddd & 0xFFFF)) DevDataReport_HaShade(in);
}

void DevDataReport_HaShade(const Z3_INPUT_S& in) {
    decode({SHADE, {"Shade don't suspport cluster id: 0x%04x.\n"}}, in);
}
