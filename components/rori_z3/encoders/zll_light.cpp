#include "rori_z3/encoders/zll_light.h"

#include <algorithm>

#include "group_scene/group_scene.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/command/endpoints.h"
#include "rori_z3/encoders/encoder.h"
#include "rori_z3/encoders/light_families.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/host_link.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/zcl_scale.h"
#include "runtime/types.h"

namespace {

enum COMMAND_E : uint8_t {
    OFF = 0x00,
    ON = 0x01,
    TOGGLE = 0x02,
    MOVE_TO_LEVEL = 0x00,
    MOVE_TO_HUE = 0x00,
    MOVE_TO_SATURATION = 0x03,
    MOVE_TO_HUE_AND_SATURATION = 0x06,
    MOVE_TO_TEMPERATURE = 0x0A,
};

constexpr uint8_t LAST_GANG = 3;
constexpr int32_t MODE_SCENE = 2;

// One DP on its way. Payloads end with the transition time, in tenths of a second.
struct STEP_S {
    const OBJ_DP_S& dp;
    const TY_APS_FRAME_S& to;
    const char* label;

    int send(uint16_t cluster, COMMAND_E command, std::vector<uint8_t> payload = {}) const {
        TY_APS_FRAME_S frame =
            rori_z3_frame_like(to, cluster, Z3_CMD_CLUSTER, command, std::move(payload));
        rori_z3_print_msg(frame, label);
        const int ret = rori_z3_grp_ctrl_send(dp.dpid, frame);
        if (ret != 0) PR_ERR("call msg send api failed.");
        return ret;
    }
};

std::optional<DP_HSV_S> colour_of(std::string_view text) {
    const std::optional<DP_HSV_S> colour = dp_hsv_parse(text);
    if (!colour) PR_ERR("control_data  len error.len:%zu. ", text.size());
    return colour;
}

int set_switch(const STEP_S& s) {
    return s.send(Z3_CLUSTER_ON_OFF, dp_number(s.dp) == 1 ? ON : OFF);
}

// The lamp knows no modes, so the gateway answers for it.
int set_mode(const STEP_S& s) {
    const OBJ_DP_S mode = dp_make(s.dp.dpid, PROP_ENUM, dp_number(s.dp));
    // Both log, and the DPs that come with a mode matter more.
    (void)rori_z3_dev_report_obj_dp(zb_eui64_text(s.to.eui64), {&mode, 1}, NONE_QUERY_TYPE);
    if (dp_number(mode) == MODE_SCENE)
        (void)s.send(Z3_CLUSTER_COLOUR, MOVE_TO_SATURATION, {254, 2, 0});
    return 0;
}

int set_brightness(const STEP_S& s) {
    return s.send(Z3_CLUSTER_LEVEL, MOVE_TO_LEVEL, {zcl_level_of(dp_number(s.dp)), 1, 0});
}

int set_temperature(const STEP_S& s) {
    const int32_t value = dp_number(s.dp);
    if (value < 0 || value > DP_FULL_SCALE) {
        PR_ERR("dp value temperature[%d] is invalid.", int(value));
        return OPRT_COM_ERROR;
    }
    return s.send(Z3_CLUSTER_COLOUR, MOVE_TO_TEMPERATURE,
                  ByteWriter().le16(zcl_mireds_of(value)).le16(1).take());
}

int set_colour(const STEP_S& s) {
    const std::optional<DP_HSV_S> colour = colour_of(s.dp.value.dp_str);
    if (!colour) return OPRT_COM_ERROR;
    (void)s.send(Z3_CLUSTER_LEVEL, MOVE_TO_LEVEL, {zcl_level_of(colour->value), 1, 0});  // logs
    return s.send(Z3_CLUSTER_COLOUR, MOVE_TO_HUE_AND_SATURATION,
                  {zcl_hue_of(colour->hue), zcl_saturation_of(colour->saturation), 1, 0});
}

// A step of a running scene: two characters, then a colour, of which the hue counts.
int set_scene(const STEP_S& s) {
    constexpr uint8_t LONGEST_WAY = 1;
    const std::string_view text = s.dp.value.dp_str;
    const auto colour = colour_of(text.substr(std::min<size_t>(2, text.size()), 12));
    if (!colour) return OPRT_COM_ERROR;
    return s.send(Z3_CLUSTER_COLOUR, MOVE_TO_HUE, {zcl_hue_of(colour->hue), LONGEST_WAY, 3, 0});
}

struct ROW_S {
    uint8_t dpid;
    int (*set)(const STEP_S&);
    ZLL_READ_BACK_S read_back;
};

constexpr ROW_S LIGHT_DPS[] = {
    {1, set_switch, {.on_off = true, .light = false}},
    {2, set_mode, {.on_off = false, .light = false}},
    {3, set_brightness, {.on_off = false, .light = true}},
    {4, set_temperature, {.on_off = false, .light = true}},
    {5, set_colour, {.on_off = false, .light = true}},
    {8, set_scene, {.on_off = false, .light = false}},
};

// Refuses a raw DP, and books the endpoints of a scene command.
int begin(const Z3_CMD_S& cmd) {
    if (cmd.raw) {
        PR_ERR("unsupport this raw dp[%d]", cmd.raw->dpid);
        return OPRT_COM_ERROR;
    }
    if (!cmd.is_scene()) return 0;
    std::vector<uint8_t> endpoints;
    for (const OBJ_DP_S& dp : cmd.obj->dps)
        if (uint8_t endpoint = 0; rori_z3_get_ep_by_dp(cmd.cid(), dp.dpid, endpoint) == 0)
            endpoints.push_back(endpoint);
    const int ret = __update_sce_list(cmd.cid(), endpoints);
    if (ret != 0) PR_ERR("__update_sce_list err:%d", ret);
    return ret == 0 ? 0 : OPRT_COM_ERROR;
}

}  // namespace

int DevDataDown_ZllOnOffLight(uint32_t, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (const int ret = begin(cmd)) return ret;
    for (const OBJ_DP_S& dp : cmd.obj->dps) {
        if (dp.dpid > LAST_GANG) {
            PR_ERR("Dont support this dp :%d", dp.dpid);
            return OPRT_COM_ERROR;
        }
        const int32_t value = dp_number(dp);
        const COMMAND_E command = value == 1 ? ON : value == 0 ? OFF : TOGGLE;
        if (const int ret =
                STEP_S{dp, frame, "Zll On/off Light set"}.send(Z3_CLUSTER_ON_OFF, command))
            return ret;
    }
    return 0;
}

int DevDataDown_ZllLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    const auto differs_by_family = [](const OBJ_DP_S& dp) { return dp.dpid >= 3 && dp.dpid <= 5; };
    if (frame.sendMode == Z3_SEND_GROUP && cmd.obj &&
        std::ranges::any_of(cmd.obj->dps, differs_by_family)) {
        const std::vector<std::string> flags = rori_iot_group_get_dev_list(frame.groupId);
        if (flags.size() > 1) return rori_z3_light_family_send(uddd, cmd, frame, flags);
    }
    return rori_z3_ctrl_data_down(uddd, cmd, frame);
}

int rori_z3_ctrl_data_down(uint32_t, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (const int ret = begin(cmd)) return ret;
    const std::vector<OBJ_DP_S>& dps = cmd.obj->dps;
    // A mode alone is how the app asks what the lamp shows in it.
    const bool is_mode_alone =
        dps.size() == 1 && dps[0].dpid == 2 && dp_number(dps[0]) != MODE_SCENE;
    ZLL_READ_BACK_S read_back = {is_mode_alone, is_mode_alone};
    for (const OBJ_DP_S& dp : dps) {
        const ROW_S* row = std::ranges::find(LIGHT_DPS, dp.dpid, &ROW_S::dpid);
        if (row == std::end(LIGHT_DPS)) {
            PR_ERR("Don't support dpid:%d.", dp.dpid);
            return OPRT_COM_ERROR;
        }
        if (const int ret = row->set({dp, frame, "Zll Light set"})) return ret;
        read_back.on_off |= row->read_back.on_off;
        read_back.light |= row->read_back.light;
    }
    if (frame.sendMode == Z3_SEND_UNICAST) rori_z3_light_state_read(frame, read_back);
    return 0;
}

void rori_z3_light_state_read(const TY_APS_FRAME_S& to, ZLL_READ_BACK_S what) {
    const auto read = [&](uint16_t cluster, std::vector<uint16_t> attrs) {
        (void)rori_z3_read_attrs(cluster, Z3_ENDPOINT_ALL, std::move(attrs), to);  // logs
    };
    if (what.on_off) read(Z3_CLUSTER_ON_OFF, {0x0000});
    if (!what.light) return;
    read(Z3_CLUSTER_LEVEL, {0x0000});
    read(Z3_CLUSTER_COLOUR, {0x0000, 0x0001});
    read(Z3_CLUSTER_COLOUR, {0x0007});
}
