#include "rori_z3/encoders/scene_panels.h"

#include "rori_z3/encoders/button_binding.h"
#include "rori_z3/encoders/coverings.h"
#include "rori_z3/groups/frames.h"
#include "rori_z3/ids.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

using namespace encoder;

namespace {

constexpr uint8_t SIX_GANG_SUBTYPE = 0x95;
constexpr char COMPOSITE_LABEL[] = "MODULE_MIX_SCENE_ONOFF_SET";
constexpr FIELD_S AN_ENDPOINT = {.min = 1, .max = 254};
constexpr OPTIONS_S NO_SCENE = {.in_scene = false};

// --- binding a button

constexpr uint8_t PASS_THROUGH_DP = 15, SIX_GANG_BINDING_DP = 17;
constexpr size_t BINDING_BYTES = 17;

int write_binding(ENCODING_S& enc, const BINDING_S& binding) {
    if (enc.dp.dpid != SIX_GANG_BINDING_DP) return OPRT_NOT_SUPPORTED;
    if (!fits(binding.button, AN_ENDPOINT)) return OPRT_COM_ERROR;
    ByteWriter out;
    out.le16(0xD004).u8(UINT16.zcl_type).le16(binding.group);
    out.le16(0xD005).u8(UINT16.zcl_type).le16(binding.scene);
    enc.endpoint = uint8_t(binding.button);
    return enc.send(Z3_CLUSTER_COMMON_PRIVATE, Z3_CMD_GLOBAL, ZCL_WRITE_ATTRIBUTES, out.take());
}

// A button is an endpoint, or else a number that the scene carries along.
int add_scene(ENCODING_S& enc, const BINDING_S& binding) {
    constexpr uint8_t HAS_BUTTON_ID = 1 << 4, RANDOM_ID_SUBTYPE = 0x18;
    const auto send = [&](std::span<const uint8_t> extension, uint8_t endpoint) {
        return enc.sent(__gw_adapter_sce_send(enc.dev_id(), SCENES_ADD, binding.group,
                                              binding.scene, 0, binding.name, extension, endpoint));
    };
    if (enc.subtype() & HAS_BUTTON_ID) {
        const uint16_t id = enc.subtype() == RANDOM_ID_SUBTYPE ? rori_z3_rand_grp_id(binding.button)
                                                               : binding.button;
        return send(ByteWriter().le16(id).view(), enc.subtype() >> 4 == 3 ? 0x11 : 1);
    }
    PR_DEBUG("rori _Z3_ScenesHandle");
    return fits(binding.button, AN_ENDPOINT) ? send({}, uint8_t(binding.button)) : OPRT_COM_ERROR;
}

int bind_button(ENCODING_S& enc) {
    BINDING_S binding;
    if (const int ret = binding_read(enc.cmd.raw->data, binding)) return ret;
    if (rori_z3_uddd2_is_std_dp39(uddd2_of(enc.to))) {
        PR_DEBUG("MC Compatible Handle");
        return binding_send_private(enc, binding);
    }
    return enc.subtype() == SIX_GANG_SUBTYPE ? write_binding(enc, binding)
                                             : add_scene(enc, binding);
}

int pass_through(ENCODING_S& enc) {
    PR_DEBUG("Standart DP15 Data Down Send.");
    return enc.command(Z3_CLUSTER_COMMON_PRIVATE, 0xE1, enc.cmd.raw->data);
}

constexpr ROW_S BINDING_ROWS[] = {
    own_raw(PASS_THROUGH_DP, pass_through),
    own_raw(any_of(17, 102, 103, 105), bind_button),
};
constexpr TABLE_S BINDINGS = {
    .rows = BINDING_ROWS,
    .way = WAY_E::direct,
    .label = "MCCompatible",
    .unknown_raw = {UNKNOWN_RAW_DP.text, OPRT_NOT_SUPPORTED},
};

int encode_binding(uint32_t uddd, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& frame) {
    if (cmd.raw->dpid != PASS_THROUGH_DP && cmd.raw->data.size() != BINDING_BYTES) {
        PR_ERR("raw len is %d", int(cmd.raw->data.size()));
        return OPRT_INVALID_PARM;
    }
    TABLE_S table = BINDINGS;
    if (rori_z3_uddd_subtype(uddd) == SIX_GANG_SUBTYPE) table.label = COMPOSITE_LABEL;
    return encode(table, uddd, cmd, frame);
}

// --- standard panels

// As if the button whose endpoint is the number had been pressed.
int press(ENCODING_S& enc) {
    if (!fits(enc.number(), AN_ENDPOINT)) return OPRT_COM_ERROR;
    enc.endpoint = uint8_t(enc.number());
    return enc.command(ON_OFF, 0xFE);
}

int switch_own_endpoint(ENCODING_S& enc) {
    enc.endpoint = enc.dp.dpid;
    return enc.command(ON_OFF, enc.number() ? ON : OFF);
}

int indicator(ENCODING_S& enc) {
    PR_DEBUG("####dp->obj_dp->dps[i].dpid = %d    dp->obj_dp->dps[i].value.dp_enum = %d.",
             enc.dp.dpid, dp_number(enc.dp));
    return enc.write(ON_OFF, 0x8001, ENUM8, enc.number());
}

// A DP of another type is another DP here.
constexpr REFUSAL_S NO_PANEL_DP = {"the dp id don't support, dpid:%d.", OPRT_NOT_SUPPORTED};
constexpr NEED_S AS_BOOL = {IS_BOOL, NO_PANEL_DP}, AS_VALUE = {IS_VALUE, NO_PANEL_DP},
                 AS_ENUM = {IS_ENUM, NO_PANEL_DP};

constexpr ROW_S PANEL_ROWS[] = {
    own({1, 16}, switch_own_endpoint, {.need = &AS_ENUM}),
    own(18, indicator, {.need = &AS_ENUM, .endpoint = 1, .in_scene = false}),
    on_off({19, 24}, {.convert = is_not_zero, .need = &AS_BOOL}),
    countdown({25, 30}, {.need = &AS_VALUE, .in_scene = false}),
    attr(31, ON_OFF, 0x5000, ENUM8, {.need = &AS_BOOL, .endpoint = 1, .in_scene = false}),
    attr(37, ON_OFF, 0x8005, ENUM8, {.need = &AS_ENUM, .endpoint = 1, .in_scene = false}),
    attr({39, 44}, 0xE001, 0xD010, ENUM8, {.need = &AS_ENUM, .in_scene = false}),
    own(101, press, {.convert = plus<1>, .need = &AS_ENUM, .in_scene = false}),
};
constexpr ROW_S PANEL_61_ROWS[] = {own(37, indicator, {.endpoint = 1, .in_scene = false})};
constexpr ROW_S PANEL_86_ROWS[] = {
    own(18, indicator, {.need = &AS_ENUM, .in_scene = false}),
    attr(31, ON_OFF, 0x5000, ENUM8, {.need = &AS_BOOL, .in_scene = false}),
};
constexpr SUBTYPE_ROWS_S PANEL_SUBTYPES[] = {{0x61, PANEL_61_ROWS}, {0x86, PANEL_86_ROWS}};
constexpr TABLE_S PANEL = {
    .rows = PANEL_ROWS,
    .subtypes = PANEL_SUBTYPES,
    .label = "Scense set",
    .unknown = NO_PANEL_DP,
};

// --- composite panels

constexpr TABLE_S composite_table(ROWS rows, std::span<const SUBTYPE_ROWS_S> subtypes = {}) {
    return {.rows = rows,
            .subtypes = subtypes,
            .entry = "Configurable composite scene switch handle",
            .label = COMPOSITE_LABEL,
            .failed = "MixSceneOnOffSwitch_Standard error"};
}

constexpr ROW_S MIXED_ROWS[] = {
    attr(any_of(14, 37), ON_OFF, 0x8001, ENUM8, NO_SCENE),
    on_off({24, 29}, {.convert = is_one}),
    countdown({30, 35}),
    own(104, press, {.convert = plus<3>, .in_scene = false}),
};
constexpr ROW_S MIXED_62_ROWS[] = {
    on_off({1, 6}, {.convert = is_not_zero}),
    own(101, press, {.convert = plus<4>, .in_scene = false}),
};
constexpr ROW_S MIXED_63_ROWS[] = {
    on_off(any_of(1, 2, 4, 5), {.convert = is_not_zero}),
    shade_direction(any_of(3, 6), A_NUMBER),
    own(101, press, {.convert = one_of<6, 5>, .in_scene = false}),
};
constexpr ROW_S MIXED_64_ROWS[] = {
    shade_control(any_of(1, 4)),
    shade_percent(any_of(2, 5)),
    shade_direction(any_of(3, 6), A_NUMBER),
    on_off({101, 102}, {.convert = is_not_zero}),
};
constexpr SUBTYPE_ROWS_S MIXED_SUBTYPES[] = {
    {0x62, MIXED_62_ROWS}, {0x63, MIXED_63_ROWS}, {0x64, MIXED_64_ROWS}};
constexpr TABLE_S MIXED = composite_table(MIXED_ROWS, MIXED_SUBTYPES);

constexpr ROW_S SIX_GANG_ROWS[] = {
    attr({18, 23}, 0xE001, 0xD020, ENUM8, NO_SCENE),
    on_off({24, 29}, {.convert = is_one}),
    countdown({30, 35}),
    attr(36, ON_OFF, 0x5000, ENUM8, NO_SCENE),
    attr(37, ON_OFF, 0x8001, ENUM8, NO_SCENE),
    attr(38, ON_OFF, 0x8002, ENUM8, NO_SCENE),
    attr({39, 44}, 0xE001, 0xD010, ENUM8, NO_SCENE),
};
constexpr TABLE_S SIX_GANG = composite_table(SIX_GANG_ROWS);

}  // namespace

int DevDataDown_ScenePanel(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (cmd.raw) return encode_binding(uddd, cmd, frame);
    const uint8_t subtype = rori_z3_uddd_subtype(uddd);
    if (subtype >= 0x62 && subtype <= 0x64) return CompositeSceneSwitch_Mixed(uddd, cmd, frame);
    if (subtype == SIX_GANG_SUBTYPE) return CompositeSceneSwitch_SixGang(uddd, cmd, frame);
    if (rori_z3_uddd_is_std_dp(uddd)) return encode(PANEL, uddd, cmd, frame);
    PR_ERR("the dp id don't support the cmd");
    return OPRT_COM_ERROR;
}

int DevDataDown_HaIlluminance(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return DevDataDown_ScenePanel(uddd, cmd, frame);
}

int CompositeSceneSwitch_Mixed(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(MIXED, uddd, cmd, frame);
}

int CompositeSceneSwitch_SixGang(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return cmd.raw ? encode_binding(uddd, cmd, frame) : encode(SIX_GANG, uddd, cmd, frame);
}
