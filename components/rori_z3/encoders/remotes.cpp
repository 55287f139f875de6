#include "rori_z3/encoders/remotes.h"

#include "group_scene/group_scene.h"
#include "rori_z3/encoders/light_families.h"
#include "rori_z3/encoders/light_texts.h"
#include "rori_z3/encoders/lights.h"
#include "rori_z3/groups/light_family.h"
#include "rori_z3/groups/remote_groups.h"
#include "runtime/hex_text.h"

using namespace encoder;

namespace {

constexpr REFUSAL_S SKIP_INVALID = {INVALID_DP_TEXT, 0};

// --- for the lights

int as_light_dp(ENCODING_S& enc) {
    return enc.sent(remote_light_group_send(enc.dp, enc.to));
}

constexpr TABLE_S group_table(ROWS rows) {
    return {.rows = rows,
            .way = WAY_E::direct,
            .scene = SCENE_E::none,
            .trace = "the dp id = %d",
            .label = "RemoteDimmableSwitch Set",
            .unknown = SKIP_INVALID};
}

template <unsigned TYPES>
constexpr NEED_S OR_END = {TYPES, {nullptr, OPRT_REMOTE_DP_TYPE}};
constexpr ROW_S DIMMABLE_ROWS[] = {
    on_off(6, {.convert = is_one, .need = &OR_END<IS_BOOL>}),
    command(7, COLOUR, 0xF0, UINT8, {.need = &OR_END<IS_ENUM>}),
    own({8, 9}, as_light_dp, {.need = &OR_END<IS_VALUE>}),
    own(10, as_light_dp, {.need = &OR_END<IS_STRING>}),
};
constexpr TABLE_S DIMMABLE = group_table(DIMMABLE_ROWS);

template <unsigned TYPES>
constexpr NEED_S OR_SKIP = {TYPES, {"dp %d type err", 0}};
constexpr ROW_S EIGHT_SCENES_GROUP_ROWS[] = {
    on_off(6, {.convert = is_one, .need = &OR_SKIP<IS_BOOL>}),
    command(7, COLOUR, 0xF0, UINT8, {.need = &OR_SKIP<IS_ENUM>}),
    own({8, 9}, as_light_dp, {.need = &OR_SKIP<IS_VALUE>}),
    own(10, as_light_dp, {.need = &OR_SKIP<IS_STRING>}),
    own(30, dimmable_scene, {.need = &OR_SKIP<IS_STRING>}),
    refuse({21, 28}, SKIPPED),
    refuse(any_of(52, 101), SKIPPED),
};
constexpr TABLE_S EIGHT_SCENES_GROUP = group_table(EIGHT_SCENES_GROUP_ROWS);

int encode_for_group(const TABLE_S& table, uint16_t group_id, uint32_t uddd, const Z3_CMD_S& cmd,
                     TY_APS_FRAME_S frame) {
    address_group(frame, group_id);
    return encode(table, uddd, cmd, frame);
}

int encode_for_announced_group(uint32_t uddd, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& frame) {
    const std::string id = zb_eui64_text(frame.eui64);
    uint16_t group_id = 0;
    if (remote_dimmable_scene_get_gid(id, group_id) != 0) {
        PR_ERR("remote_dimmable_scene_get_gid error");
        return OPRT_COM_ERROR;
    }
    if (group_id != 0) return encode_for_group(EIGHT_SCENES_GROUP, group_id, uddd, cmd, frame);
    PR_DEBUG("can not find grp id info:%s", id.c_str());
    return OPRT_COM_ERROR;
}

// --- for the remote itself

constexpr NEED_S A_KEY_TABLE = {
    IS_STRING, {"Dp 14 not match string or string len not 96", OPRT_REMOTE_DP_TYPE}};

int key_table(ENCODING_S& enc) {
    const std::string& digits = enc.dp.value.dp_str;
    if (digits.size() != 96 || !is_hex_text(digits)) return enc.refuse(A_KEY_TABLE.refusal);
    return enc.command(0xE001, 0xF7, uni_ascs_to_hex(digits));
}

constexpr ROW_S ON_OFF_REMOTE_ROWS[] = {
    attr(11, ON_OFF, 0x8004, ENUM8),
    own(14, key_table, {.need = &A_KEY_TABLE}),
};
constexpr TABLE_S ON_OFF_REMOTE = {
    .rows = ON_OFF_REMOTE_ROWS,
    .way = WAY_E::direct,
    .scene = SCENE_E::none,
    .entry = "data down HaRemote on off switch",
    .label = "HaOnOfSwitch Set",
    .unknown = {INVALID_DP_TEXT, OPRT_COM_ERROR},
};

// The remote knows nothing of these DPs, so nobody else would confirm them.
int report_back(ENCODING_S& enc) {
    if (const int ret = enc.report_back())
        PR_ERR("remote_dimmable_scene report_dev_dp_json_cycle op_ret:%d", ret);
    return 0;
}

constexpr ROW_S EIGHT_SCENES_OWN_ROWS[] = {
    own({21, 28}, report_back),
    own(52, report_back),
    attr(101, ON_OFF, 0x8001, ENUM8),
};
constexpr TABLE_S EIGHT_SCENES_OWN = {
    .rows = EIGHT_SCENES_OWN_ROWS,
    .way = WAY_E::direct,
    .scene = SCENE_E::none,
    .entry = "rori_z3_DevDataDown_8scene_dimmable_switch",
    .unknown = SKIP,
};

bool is_eight_scenes_own(const OBJ_DP_S& dp) {
    return std::ranges::any_of(EIGHT_SCENES_OWN_ROWS,
                               [&](const ROW_S& row) { return row.ids.has(dp.dpid); });
}

}  // namespace

int DevDataDown_RemoteDimmableSwitch(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    const uint8_t subtype = rori_z3_uddd_subtype(uddd);
    if (subtype == 1) return DevDataDown_HaRemoteOnOff(uddd, cmd, frame);
    if (subtype == 2) return rori_z3_DevDataDown_8scene_dimmable_switch(uddd, cmd, frame);

    const std::string id = zb_eui64_text(frame.eui64);
    uint16_t group_id = 0;
    if (remote_grp_info_read(id, group_id) == 0 && group_id != 0)
        return encode_for_group(DIMMABLE, group_id, uddd, cmd, frame);
    PR_DEBUG("can not find grp info:%s", id.c_str());
    return OPRT_COM_ERROR;
}

int DevDataDown_HaRemoteOnOff(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(ON_OFF_REMOTE, uddd, cmd, frame);
}

int rori_z3_DevDataDown_8scene_dimmable_switch(uint32_t uddd, const Z3_CMD_S& cmd,
                                               TY_APS_FRAME_S& frame) {
    const int own_ret = encode(EIGHT_SCENES_OWN, uddd, cmd, frame);
    if (cmd.raw) return own_ret;
    if (std::ranges::all_of(cmd.obj->dps, is_eight_scenes_own)) {
        PR_DEBUG("All dp num :%d . report completed", int(cmd.obj->dps.size()));
        return own_ret;
    }
    const int group_ret = encode_for_announced_group(uddd, cmd, frame);
    return own_ret != 0 ? own_ret : group_ret;
}

int remote_light_group_send(const OBJ_DP_S& dp, TY_APS_FRAME_S& frame) {
    constexpr uint8_t DP_OFFSET = 5;
    DP_OBJ_CMD_S for_lights = {.dps = {dp}};
    for_lights.dps[0].dpid -= DP_OFFSET;
    const Z3_CMD_S cmd = {.obj = &for_lights};

    const std::vector<std::string> flags = rori_iot_group_get_dev_list(frame.groupId);
    if (flags.empty()) return DevDataDown_HaColorLight(UDDD_LIGHT_FAMILY_A, cmd, frame);
    const bool has_b = std::ranges::count(flags, LIGHT_FLAG_B) > 0;
    return rori_z3_light_family_send(has_b ? UDDD_LIGHT_FAMILY_B : UDDD_LIGHT_FAMILY_A, cmd, frame,
                                     flags);
}
