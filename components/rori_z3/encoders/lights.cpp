#include "rori_z3/encoders/lights.h"

#include "rori_z3/basic_commands.h"
#include "rori_z3/encoders/dimmers.h"
#include "rori_z3/encoders/light_families.h"
#include "rori_z3/encoders/light_scenes.h"
#include "rori_z3/encoders/light_texts.h"

using namespace encoder;

namespace {

constexpr uint8_t CEILING_SUBTYPE = 0x07, RGB_SUBTYPE = 0x0B;
constexpr uint16_t OCCUPANCY = Z3_CLUSTER_OCCUPANCY;
constexpr size_t MIX_LIGHT_PACKED_MAX = 64;

constexpr OPTIONS_S OF_A_STRING = {.need = &A_LIGHT_STRING};
constexpr NEED_S A_LIGHT_BOOL = {IS_BOOL, A_LIGHT_STRING.refusal};

constexpr TABLE_S light_table(ROWS rows, std::span<const SUBTYPE_ROWS_S> subtypes,
                              const char* entry = nullptr, REFUSAL_S unknown_raw = UNKNOWN_RAW_DP) {
    return {.rows = rows,
            .subtypes = subtypes,
            .entry = entry,
            .label = "Dimmable Light set",
            .failed = "MsgSendApi error.",
            .unknown = {"Don't support dpid:%d.", OPRT_COM_ERROR},
            .unknown_raw = unknown_raw};
}

// --- most lights

int countdown_below_query(ENCODING_S& enc) {
    return enc.number() < COUNTDOWN_QUERY ? run_countdown(enc) : run_countdown_query(enc);
}

constexpr ROW_S LIGHT_ROWS[] = {
    on_off(1),
    move(2, LEVEL, MOVE_TO_LEVEL, UINT8),
    move(3, LEVEL, MOVE_TO_LEVEL, UINT8, {.convert = scaled<zcl_level_of>}),
    move(4, COLOUR, MOVE_TO_TEMPERATURE, UINT16, {.convert = scaled<zcl_level_of>}),
    own(5, colour_in_two_moves, OF_A_STRING),
    own(6, dimmable_scene, OF_A_STRING),
    own(7, countdown_below_query),
    own({8, 9}, control_data, OF_A_STRING),
    attr(14, ON_OFF, 0x8002, ENUM8),
    attr(30, 0xE001, 0xE002, ENUM8),
    command(34, COLOUR, 0xFA, UINT8, {.need = &A_LIGHT_BOOL}),
    command(48, COLOUR, 0xFD, UINT24_BE),
    command(49, COLOUR, 0xFE, UINT24_BE),
    command(51, OCCUPANCY, 0xF0, UINT8),
    command(52, OCCUPANCY, 0xE0, UINT8),
    command(53, OCCUPANCY, 0xF1, UINT8),
    command(54, OCCUPANCY, 0xF2, UINT8),
    command(55, OCCUPANCY, 0xF3, UINT16),
    command(56, OCCUPANCY, 0xF4, UINT8),
    command(58, OCCUPANCY, 0xF5, UINT16),
    command(59, OCCUPANCY, 0xF6, UINT16),
    command(61, OCCUPANCY, 0xF7, UINT8),
    command(71, 0xE003, 0x13, UINT8),
    command(75, 0xE003, 0x16, UINT8),
    command(76, 0xE003, 0x17, UINT8),
    attr(102, OCCUPANCY, 0x0010, UINT16),
    own(103, single_colour_scene, OF_A_STRING),
};

constexpr ROW_S FAMILY_A_ROWS[] = {
    command(2, COLOUR, 0xF0, UINT8),
    own(5, colour_in_one_move, OF_A_STRING),
};
// Private commands that take the numbers of the DPs as they are.
constexpr ROW_S NATIVE_WHITE_ROWS[] = {
    command(2, COLOUR, 0xF0, UINT8),
    command(3, LEVEL, 0xF0, UINT16),
    command(4, COLOUR, 0xE0, UINT16),
};
constexpr ROW_S FAMILY_B_ROWS[] = {
    own(5, colour_unscaled, OF_A_STRING),
    command(7, ON_OFF, 0xF0, UINT32),
};

// Subtype 0x10 reports nothing by itself.
template <RUN SEND, uint16_t CLUSTER>
int send_and_read(ENCODING_S& enc) {
    constexpr uint8_t ENDPOINT = 0x40;
    const int ret = SEND(enc);
    if (ret != 0 || enc.failure != 0) return ret;
    return enc.sent(rori_z3_read_attrs(CLUSTER, ENDPOINT, {0x0000}, enc.to));
}
constexpr ROW_S SILENT_ROWS[] = {
    on_off(1).through(send_and_read<run_on_off, ON_OFF>),
    move(3, LEVEL, MOVE_TO_LEVEL, UINT8).through(send_and_read<run_move, LEVEL>),
    move(4, COLOUR, MOVE_TO_TEMPERATURE, UINT16, {.convert = scaled<zcl_level_of>})
        .through(send_and_read<run_move, LEVEL>),
};

// On time and off wait time are the halves of one number.
int long_countdown(ENCODING_S& enc) {
    return enc.command(ON_OFF, ON_WITH_TIMED_OFF, UINT32, enc.number(), {0});
}
constexpr char VALUE_LOG[] = "####dp->obj_dp->dps[i].value.dp_value:%d";
constexpr ROW_S LIMITED_DIMMER_ROWS[] = {
    move(2, LEVEL, MOVE_TO_LEVEL, UINT8,
         {.convert = scaled<zcl_level_254_of>, .transition = 1, .log = VALUE_LOG}),
    attr(3, LEVEL, 0x0002, UINT8, {.convert = scaled<zcl_level_254_of>}),
    attr(5, LEVEL, 0x0003, UINT8, {.convert = scaled<zcl_level_254_of>}),
    own(6, long_countdown, {.log = VALUE_LOG}),
};

constexpr SUBTYPE_ROWS_S LIGHT_SUBTYPES[] = {
    {0x05, FAMILY_A_ROWS},     {0x06, NATIVE_WHITE_ROWS}, {0x06, FAMILY_B_ROWS},
    {0x0C, NATIVE_WHITE_ROWS}, {0x10, SILENT_ROWS},       {0x71, LIMITED_DIMMER_ROWS},
};
constexpr TABLE_S LIGHT = light_table(LIGHT_ROWS, LIGHT_SUBTYPES);

template <uint16_t CLUSTER>
constexpr ROW_S RAW_ROWS[] = {
    raw(30, CLUSTER, 0xF6),
    raw(any_of(31, 104), CLUSTER, 0xF4),
    raw(any_of(32, 105), CLUSTER, 0xF5),
    raw(33, CLUSTER, 0xF9),
    raw(35, CLUSTER, 0xFB),
    raw(37, 0xE003, 0x12),
    raw(72, CLUSTER, 0x14),
    raw(74, CLUSTER, 0x15),
    raw(209, CLUSTER, 0xF8),
    raw(210, CLUSTER, 0xF7),
};
constexpr SUBTYPE_ROWS_S RAW_SUBTYPES[] = {{0x0C, RAW_ROWS<0xE003>}};
constexpr TABLE_S LIGHT_RAW = light_table(RAW_ROWS<COLOUR>, RAW_SUBTYPES);

// --- RGB and ceiling lights

int mix_light(ENCODING_S& enc) {
    const std::vector<uint8_t>& data = enc.cmd.raw->data;
    std::vector<uint8_t> packed;
    const int size = zip_MixLight_SceneStr(data, packed, MIX_LIGHT_PACKED_MAX);
    PR_DEBUG("mlSceneBufLen = %d", size);
    if (size < 0) return OPRT_COM_ERROR;
    if (const int ret = rori_z3_ceilinglight_save_mixlight(enc.dev_id(), data))
        PR_ERR("save mixlight error: %d", ret);
    return enc.command(COLOUR, 0xE3, std::move(packed));
}

constexpr NEED_S A_COLOUR = {IS_STRING, {"dp[%d] type err!", OPRT_COM_ERROR}};
constexpr NEED_S A_SCENE = {IS_STRING, {"dp[%d] type error", OPRT_COM_ERROR}};
constexpr NEED_S A_CEILING_BOOL = {IS_BOOL, {"dp type error", OPRT_COM_ERROR}};
constexpr REFUSAL_S NO_SUCH_RAW_DP = {"this dp type is error!", OPRT_COM_ERROR};

constexpr ROW_S NATIVE_ROWS[] = {
    on_off(1),
    command(2, COLOUR, 0xF0, UINT8),
    command(3, LEVEL, 0xF0, UINT16),
    command(4, COLOUR, 0xE0, UINT16),
    own(5, colour_unscaled, {.need = &A_COLOUR}),
    command(7, ON_OFF, 0xF0, UINT32),
    own({8, 9}, control_data, OF_A_STRING),
};
constexpr ROW_S RGB_ROWS[] = {
    command(53, 0xE003, 0xF5, UINT16),
    raw(51, 0xE003, 0xF1),
    raw(52, 0xE003, 0xF2),
    raw(61, 0xE003, 0xF0),
};
constexpr ROW_S CEILING_ROWS[] = {
    own(6, dimmable_scene, {.need = &A_SCENE}),
    command(34, COLOUR, 0xFA, UINT8, {.need = &A_CEILING_BOOL}),
    command(53, COLOUR, 0xE4, UINT8, {.need = &A_LIGHT_BOOL}),
    raw(30, COLOUR, 0xF6),
    raw(31, COLOUR, 0xF4),
    raw(32, COLOUR, 0xF5),
    raw(33, COLOUR, 0xF9),
    raw(35, COLOUR, 0xFB),
    own_raw(36, mix_light),
    raw(51, COLOUR, 0xE2),
    raw(52, COLOUR, 0xE5),
    raw(209, COLOUR, 0xF8),
    raw(210, COLOUR, 0xF7),
};
constexpr SUBTYPE_ROWS_S NATIVE_SUBTYPES[] = {{RGB_SUBTYPE, RGB_ROWS},
                                              {CEILING_SUBTYPE, CEILING_ROWS}};
constexpr TABLE_S RGB =
    light_table(NATIVE_ROWS, NATIVE_SUBTYPES, "RgbLight data down", NO_SUCH_RAW_DP);
constexpr TABLE_S CEILING =
    light_table(NATIVE_ROWS, NATIVE_SUBTYPES, "PubCeiLingLight data down", NO_SUCH_RAW_DP);

}  // namespace

int DevDataDown_HaLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    const std::vector<std::string> flags = rori_z3_light_families_of(cmd, frame);
    return flags.empty() ? DevDataDown_HaColorLight(uddd, cmd, frame)
                         : rori_z3_light_family_send(uddd, cmd, frame, flags);
}

int DevDataDown_HaColorLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    const uint8_t subtype = rori_z3_uddd_subtype(uddd);
    if (rori_z3_uddd_is_dimmable_switch(uddd))
        return DevDataDown_HaDimmableSwitch(uddd, cmd, frame);
    if (subtype == RGB_SUBTYPE) return DevDataDown_RgbLight(uddd, cmd, frame);
    if (subtype == CEILING_SUBTYPE) return DevDataDown_PubCeilingLight(uddd, cmd, frame);
    return encode(cmd.raw ? LIGHT_RAW : LIGHT, uddd, cmd, frame);
}

int DevDataDown_RgbLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(RGB, uddd, cmd, frame);
}

int DevDataDown_PubCeilingLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(CEILING, uddd, cmd, frame);
}
