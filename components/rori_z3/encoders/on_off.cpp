#include "rori_z3/encoders/on_off.h"

#include "rori_z3/encoders/button_binding.h"
#include "rori_z3/encoders/encoder.h"
#include "rori_z3/groups/frames.h"
#include "rori_z3/models/describe.h"
#include "rori_z3/zcl_scale.h"

using namespace encoder;

namespace {

constexpr uint8_t PLUG_CARD = 0x30;
constexpr NEED_S STRING_OR_SKIP = {IS_STRING, {WRONG_TYPE_TEXT, 0, TELLS_E::type}};
constexpr ROW_S ANY_DP_SWITCHES[] = {on_off({0, 255})};

// --- lights

constexpr char LIGHT_LABEL[] = "Light on/off set";
constexpr TABLE_S PLAIN_LIGHT = {.rows = ANY_DP_SWITCHES, .label = LIGHT_LABEL};

constexpr NEED_S A_VALUE = {IS_VALUE};
constexpr ROW_S DIMMER_ROWS[] = {
    on_off(1),
    attr(101, ON_OFF, 0x5001, UINT8, {.need = &A_VALUE}),
    move(102, LEVEL, MOVE_TO_LEVEL, UINT8, {.convert = scaled<zcl_level_of>}),
    attr(103, ON_OFF, 0x5003, ENUM8),
    on_off(104, {.convert = one_of<OFF>}),
};
constexpr ROW_S DIMMER_81_ROWS[] = {on_off(101)};
constexpr SUBTYPE_ROWS_S DIMMER_SUBTYPES[] = {{0x81, DIMMER_81_ROWS}};
constexpr TABLE_S DIMMER = {
    .rows = DIMMER_ROWS,
    .subtypes = DIMMER_SUBTYPES,
    .entry = "special handle",
    .label = LIGHT_LABEL,
    .failed = "on/off light error",
    .unknown = {UNKNOWN_DP_TEXT, 0},
};

int bind_button(ENCODING_S& enc) {
    BINDING_S binding;
    if (const int ret = binding_read(enc.cmd.raw->data, binding)) return ret;
    if (!rori_z3_uddd2_is_std_dp39(uddd2_of(enc.to))) return OPRT_NOT_SUPPORTED;
    PR_DEBUG("Standart DP39 Data Down Send.");
    return binding_send_private(enc, binding);
}

constexpr ROW_S STD_LIGHT_ROWS[] = {
    on_off({1, 6}),
    countdown({7, 12}),
    on_off(13, {.endpoint = Z3_ENDPOINT_ALL}),
    attr(14, ON_OFF, 0x8002, ENUM8),
    attr(15, ON_OFF, 0x8001, ENUM8),
    attr(16, ON_OFF, 0x5000, ENUM8),
    text(19, 0xE000, 0xFB, STRING_OR_SKIP),
    attr({29, 34}, 0xE001, 0xD010, ENUM8),
    attr(40, 0xE001, 0xD020, ENUM8, {.endpoint = 1}),
    attr(41, 0xE001, 0xD020, ENUM8, {.endpoint = 2}),
    attr(42, 0xE001, 0xD020, ENUM8, {.endpoint = 3}),
    attr(43, 0xE001, 0xD020, ENUM8, {.endpoint = 4}),
    attr(45, 0xE001, 0xD072, ENUM8, {.in_scene = false}),
    attr(46, 0xE001, 0xD080, BOOL, {.in_scene = false}),
    attr(47, 0xE001, 0xD030, ENUM8),
    attr(48, 0xE001, 0xD082, ENUM8, {.in_scene = false}),
    attr(49, 0xE001, 0xD083, UINT16, {.in_scene = false}),
    attr(50, 0xE001, 0xD084, UINT16, {.in_scene = false}),
    own_raw(39, bind_button, {.endpoint = 1}),
    raw(209, 0xE000, 0xF8),
    raw(210, 0xE000, 0xF7),
};
constexpr ROW_S STD_LIGHT_11_ROWS[] = {
    attr(42, 0xE001, 0xD050, ENUM8, {.in_scene = false}),
    attr(43, 0xE001, 0xD070, BOOL, {.in_scene = false}),
};
constexpr NEED_S NOT_OF_THIS_LIGHT = {0, UNKNOWN_DP};
constexpr ROW_S TWO_DIMMERS_ROWS[] = {
    on_off(any_of(1, 7)),
    move(any_of(2, 8), LEVEL, MOVE_TO_LEVEL, UINT8,
         {.convert = scaled<zcl_level_254_of>, .transition = 1}),
    attr(any_of(3, 9), LEVEL, 0x0002, UINT8, {.convert = scaled<zcl_level_254_of>}),
    attr(any_of(5, 11), LEVEL, 0x0003, UINT8, {.convert = scaled<zcl_level_254_of>}),
    countdown(any_of(6, 12),
              {.in_scene = false, .log = "####dp->obj_dp->dps[i].value.dp_value:%x"}),
    attr(14, ON_OFF, 0x8002, ENUM8),
    attr(31, LEVEL, 0x0010, UINT16, {.convert = times<10>}),
    attr(47, 0xE001, 0xD030, ENUM8),
    refuse({0, 255}, NOT_OF_THIS_LIGHT),  // it shares only the raw DPs
};
constexpr NEED_S NOT_OF_A_CARD = {0, {"don't support the dpid.%d.", 0}};
constexpr ROW_S PLUG_CARD_ROWS[] = {
    choice(1, ON_OFF, {.endpoint = 1}),
    attr(2, ON_OFF, 0x5001, UINT8, {.endpoint = 1}),
    refuse({3, 6}, NOT_OF_A_CARD),
};
constexpr SUBTYPE_ROWS_S STD_LIGHT_SUBTYPES[] = {
    {0x11, STD_LIGHT_11_ROWS},
    {0x12, TWO_DIMMERS_ROWS},
    {PLUG_CARD, PLUG_CARD_ROWS},
};
constexpr TABLE_S STD_LIGHT = {
    .rows = STD_LIGHT_ROWS,
    .subtypes = STD_LIGHT_SUBTYPES,
    .entry = "HaOnOfLight_Standard handle",
    .label = LIGHT_LABEL,
    .failed = "HaOnOfLight_Standard error",
};

constexpr ROW_S QANDOR_LIGHT_ROWS[] = {
    on_off({1, 4}),
    countdown_or_query({7, 10}),
    attr(101, ON_OFF, 0x8001, ENUM8),
};
constexpr TABLE_S QANDOR_LIGHT = {
    .rows = QANDOR_LIGHT_ROWS,
    .entry = "HaOnOfLight_Qandor handle",
    .label = LIGHT_LABEL,
    .failed = "HaOnOfLight_Qandor error",
};

// --- plugs

constexpr char PLUG_LABEL[] = "Smart plut on/off set";
constexpr TABLE_S PLAIN_PLUG = {.rows = ANY_DP_SWITCHES, .label = PLUG_LABEL};

constexpr ROW_S STD_PLUG_ROWS[] = {
    on_off({1, 8}),
    countdown({9, 16}),
    attr(27, ON_OFF, 0x8002, ENUM8),
    attr(28, ON_OFF, 0x8001, ENUM8),
    attr(29, ON_OFF, 0x8000, BOOL),
    attr(30, ON_OFF, 0x8003, BOOL, {.convert = negated}),
    attr(31, ON_OFF, 0x5000, ENUM8),
    text(43, 0xE000, 0xFB, STRING_OR_SKIP),
    command(45, 0xE001, 0xE4, UINT8, {.in_scene = false}),
    choice(66, 0xE001, {.convert = one_of<0xE9, 0xE8, 0xE9>, .in_scene = false}),
    raw(46, 0xE001, 0xE5),
    raw(48, 0xE001, 0xE6),
    raw(49, 0xE001, 0xE7),
    raw(209, 0xE000, 0xF8),
    raw(210, 0xE000, 0xF7),
};
constexpr TABLE_S STD_PLUG = {
    .rows = STD_PLUG_ROWS,
    .entry = "HaSmartPlug Standard handle",
    .label = PLUG_LABEL,
    .failed = "smartplug on/off error",
};

constexpr ROW_S QANDOR_PLUG_ROWS[] = {
    on_off(1, {.convert = is_one, .failed = "SmartPlug_Qandorerror"}),
    countdown_or_query(11),
    attr(105, ON_OFF, 0x8000, BOOL),
    attr(106, ON_OFF, 0x8001, ENUM8),
    attr(108, ON_OFF, 0x8003, BOOL, {.convert = negated}),
};
constexpr TABLE_S QANDOR_PLUG = {
    .rows = QANDOR_PLUG_ROWS,
    .entry = "Qandor handle",
    .label = PLUG_LABEL,
    .failed = "SmartPlug_Qandor error",
};

// --- wall switches

template <const FIELD_S& FIELD>
int switch_setting(ENCODING_S& enc) {
    return enc.command(0xE001, 0xFE, FIELD, enc.number(), {enc.dp.dpid});
}

int pass_binding(ENCODING_S& enc) {
    const int ret = rori_z3_std_dp15_data_down(uddd2_of(enc.to), enc.cmd, enc.to);
    return ret == OPRT_NOT_SUPPORTED ? enc.refuse(UNKNOWN_RAW_DP) : ret;
}

constexpr ROW_S SWITCH_ROWS[] = {
    on_off(1, {.convert = is_not_zero}),
    own(10, switch_setting<UINT8>),
    own(11, switch_setting<UINT32_BE>),
    own_raw(15, pass_binding),
    raw(16, 0xE001, 0xFD),
    raw(17, 0xE001, 0xFC),
    raw(28, 0xE001, 0xFB),
};
constexpr TABLE_S SWITCH = {
    .rows = SWITCH_ROWS,
    .way = WAY_E::direct,
    .scene = SCENE_E::none,
    .entry = "HA ON/OFF SWITCH Handler!",
    .label = "Switch on/off set ",
    .failed = "HaOnOffSwitch error",
};

}  // namespace

int DevDataDown_HaOnOffLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (rori_z3_uddd_is_std_dp(uddd)) return HaOnOfLight_Standard(uddd, cmd, frame);
    if (rori_z3_is_qandor_dev(uddd)) return HaOnOfLight_Qandor(uddd, cmd, frame);
    return encode(rori_z3_uddd_is_dimmable_switch(uddd) ? DIMMER : PLAIN_LIGHT, uddd, cmd, frame);
}

int HaOnOfLight_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    TABLE_S table = STD_LIGHT;
    if (rori_z3_uddd_subtype(uddd) == PLUG_CARD) table.label = "plug card";
    return encode(table, uddd, cmd, frame);
}

int HaOnOfLight_Qandor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(QANDOR_LIGHT, uddd, cmd, frame);
}

int DevDataDown_SmartPlug(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (rori_z3_uddd_is_std_dp(uddd)) return HaSmartPlug_Standard(uddd, cmd, frame);
    if (rori_z3_is_qandor_dev(uddd)) return SmartPlug_Qandor(uddd, cmd, frame);
    return encode(PLAIN_PLUG, uddd, cmd, frame);
}

int HaSmartPlug_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(STD_PLUG, uddd, cmd, frame);
}

int SmartPlug_Qandor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(QANDOR_PLUG, uddd, cmd, frame);
}

int DevDataDown_HaOnOffSwitch(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(SWITCH, uddd, cmd, frame);
}
