#include "rori_z3/decoders/scene_panels.h"

#include "rori_z3/decoders/binding_results.h"
#include "rori_z3/decoders/conversions.h"
#include "smart_frame/dp_model.h"
#include "svc_gw_base/rori_iot_api.h"

using namespace z3_decode;

namespace {

constexpr COMPLAINT_S NO_PANEL_CLUSTER = {"Scense don't support clusterid:0x%x."};

// --- plain panels

bool dimmer(const DECODING_S& d) {
    return rori_z3_uddd_is_dimmable_switch(d.uddd);
}

constexpr WHEN dimmers_button = all<subtype<163>, endpoint<3, 4>>;

// A button that can only call its scene would call it with each report of its state.
void button_state(DECODING_S& d, BYTES state) {
    const auto dp = rori_iot_get_dp_prop(d.dev_id, uint8_t(d.endpoint));
    if (dp && dp->desc.prop_tp == PROP_ENUM && dp->names.size() == 1 && dp->names[0] == "scene")
        PR_DEBUG("filter report.");
    else
        d.add(ep(), PROP_ENUM, state[0]);
}

template <uint8_t DP>
void binding(DECODING_S& d, BYTES result) {
    if (result[0] == 1)
        PR_DEBUG("button bind group and scene success");
    else
        PR_ERR("button bind group and scene fail");
    rori_z3_binding_report(d, DP, result[0] == 1);
}

constexpr ROW_S BINDING_ROWS[] = {
    own(0xE000, 0x0000, binding<17>),
    only(lacks<0x0000>, own(0xE000, 0x0001, binding<15>)),
};

constexpr ROW_S PLAIN_ROWS[] = {
    only(all<dimmer, none<dimmers_button>>, {ON_OFF, 0x0000, U8, ep(1, 18), PROP_BOOL}),
    only(dimmers_button, {ON_OFF, 0x0000, U8, ep(), PROP_ENUM}),
    only(none<dimmer>, own(ON_OFF, 0x0000, button_state)),
    {ON_OFF, 0x4001, U16, ep(1, 24), PROP_VALUE, "0x4001 = %u."},
    only(on_time_is_over, {ON_OFF, 0x4002, U16, ep(1, 24), PROP_VALUE, "0x4002 = %u."}),
    only(subtype<97>, {ON_OFF, 0x8001, U8, 37, PROP_ENUM}),
    only(other_than<97>, {ON_OFF, 0x8001, U8, 18, PROP_ENUM}),
    {ON_OFF, 0x8005, U8, 37, PROP_ENUM, "0x8005 = %u."},
    {ON_OFF, 0x5000, U8, 31, PROP_BOOL},
    {0xE001, 0xD010, U8, ep(1, 38), PROP_ENUM},
};

constexpr FAMILY_S PLAIN[] = {
    {.rows = BINDING_ROWS, .id = {"RORI_ZCL_COMMON_PRIVATE_CLUSTER_ID Don't support this attr."}},
    {.rows = PLAIN_ROWS, .cluster = NO_PANEL_CLUSTER},
};

// --- panels with gangs or curtains

// The encoders write the direction the other way round.
NUMBER reversed(int64_t direction) {
    return 1 - direction;
}

constexpr ROW_S MIXED[] = {
    only(subtype<100>, {ON_OFF, 0x0000, U8, ep(1, 98), PROP_ENUM}),
    only(all<subtype<99>, endpoint<5, 6>>, {ON_OFF, 0x0000, U8, ep(-1, 7), PROP_ENUM}),
    only(all<subtype<99>, none<endpoint<5, 6>>>, {ON_OFF, 0x0000, U8, ep(1, 23), PROP_BOOL}),
    only(all<subtype<98>, endpoint<4, 5, 6>>, {ON_OFF, 0x0000, U8, ep(1, -3), PROP_ENUM}),
    only(all<subtype<98>, none<endpoint<4, 5, 6>>>, {ON_OFF, 0x0000, U8, ep(1, 26), PROP_BOOL}),
    {ON_OFF, 0x4001, U16, ep(1, 29), PROP_VALUE},
    only(no_on_time, {ON_OFF, 0x4002, U16, ep(1, 29), PROP_VALUE}),
    only(subtype<100>, {ON_OFF, 0x8001, U8, 14, PROP_ENUM}),
    only(other_than<100>, {ON_OFF, 0x8001, U8, 37, PROP_ENUM}),
    own(LEVEL, 0x0000, shade_level<ep(3, -2), ep(3, -1)>),
    {Z3_CLUSTER_SHADE, 0x0011, U8, DP_ID_S(6).but(1, 3), PROP_ENUM, nullptr, reversed},
    {0xFC56, 0x0005, U8, ep(3, -2), PROP_ENUM, nullptr, times<2>},
};

constexpr ROW_S TYPE_B[] = {
    {ON_OFF, 0x0000, U8, ep(1, 23), PROP_BOOL},
    {ON_OFF, 0x4001, U16, ep(1, 29), PROP_VALUE},
    only(no_on_time, {ON_OFF, 0x4002, U16, ep(1, 29), PROP_VALUE}),
    {ON_OFF, 0x5000, U8, 36, PROP_BOOL},
    {ON_OFF, 0x8001, U8, 37, PROP_ENUM},
    {ON_OFF, 0x8002, U8, 38, PROP_ENUM},
    {0xE001, 0xD010, U8, ep(1, 38), PROP_ENUM},
    {0xE001, 0xD020, U8, ep(1, 17), PROP_ENUM},
    own(0xE000, 0xD004, raw_zero<17>),
};

// --- commands

// The DP's value is the button, counted from 0.
template <int DP, DP_ID_S BUTTON>
void which_button(DECODING_S& d, BYTES) {
    const int button = BUTTON.at(d.endpoint);
    PR_DEBUG("####dp_data[offset].dpid = %d    dp_data[offset].value.dp_enum = %d.", DP, button);
    d.add(DP, PROP_ENUM, button);
}

void curtain_button(DECODING_S& d, BYTES) {
    d.add(DP_ID_S(4).but(1, 1), PROP_ENUM, d.frame.cmdId);
}

// The keypads that have a DP for each key.
struct KEYPAD_S {
    int emergency, disarm, arm_home, arm_away;
};

std::optional<KEYPAD_S> keypad_of(const DECODING_S& d) {
    if (rori_z3_uddd_category(d.uddd) == Z3_CAT_ILLUMINANCE && d.subtype() == 128)
        return KEYPAD_S{29, 26, 28, 27};
    if (d.subtype() == 102) return KEYPAD_S{21, 18, 20, 19};
    return std::nullopt;
}

constexpr int DP_EMERGENCY = 23, DP_ARMED = 40;

void emergency(DECODING_S& d, BYTES) {
    if (const auto keypad = keypad_of(d)) return d.add(keypad->emergency, PROP_ENUM, 0);
    d.add(DP_EMERGENCY, PROP_BOOL, true);
}

void arm(DECODING_S& d, BYTES payload) {
    constexpr struct {
        uint8_t mode;
        int KEYPAD_S::*key;
        int value;  // of DP_ARMED
    } MODES[] = {
        {0, &KEYPAD_S::disarm, 1}, {1, &KEYPAD_S::arm_home, 0}, {3, &KEYPAD_S::arm_away, 2}};
    if (is_too_short(payload, 1)) return;
    for (const auto& row : MODES) {
        if (row.mode != payload[0]) continue;
        if (const auto keypad = keypad_of(d)) return d.add(*keypad.*row.key, PROP_ENUM, 0);
        d.add(DP_ARMED, PROP_ENUM, row.value);
        d.report();
        if (row.key == &KEYPAD_S::disarm) d.add(DP_EMERGENCY, PROP_BOOL, false);
        return;
    }
    PR_ERR("Don't support mode: 0x%x.\n", payload[0]);
}

constexpr char PRESS_LOG[] = "enum val is: 0x%x.\n";
constexpr DP_ID_S SECOND_AT_5 = DP_ID_S(0).but(5, 1);

constexpr ROW_S COMMAND_ROWS[] = {
    only(subtype<100>, own(ON_OFF, 0xFE, which_button<104, ep(1, -3)>)),
    only(subtype<99>, own(ON_OFF, 0xFE, which_button<101, SECOND_AT_5>)),
    only(subtype<98>, own(ON_OFF, 0xFE, which_button<101, ep(1, -4)>)),
    only(other_than<98, 99, 100>, own(ON_OFF, 0xFE, which_button<101, ep(1, -1)>)),

    only(subtype<100>, {ON_OFF, 0xFD, U8, ep(1, 98), PROP_ENUM, PRESS_LOG}),
    only(subtype<99>, {ON_OFF, 0xFD, U8, DP_ID_S(1).but(5, 2), PROP_ENUM, PRESS_LOG}),
    only(subtype<98>, {ON_OFF, 0xFD, U8, ep(1, -3), PROP_ENUM, PRESS_LOG}),
    only(subtype<102>, {ON_OFF, 0xFD, U8, ep(1, 9), PROP_ENUM, PRESS_LOG}),
    only(other_than<98, 99, 100, 102>, {ON_OFF, 0xFD, U8, ep(), PROP_ENUM, PRESS_LOG}),

    own(ON_OFF, 0xFC, which_button<101, ep(1, -1)>),

    only(subtype<100>, own(ON_OFF, 0xFB, which_button<105, ep(1, -3)>)),
    only(subtype<99>, own(ON_OFF, 0xFB, which_button<102, SECOND_AT_5>)),
    only(subtype<98>, own(ON_OFF, 0xFB, which_button<102, ep(1, -4)>)),
    only(other_than<98, 99, 100>, own(ON_OFF, 0xFB, which_button<102, ep(1, -1)>)),

    own(Z3_CLUSTER_IAS_ACE, 0x00, arm),
    own(Z3_CLUSTER_IAS_ACE, 0x02, emergency),
    own(LEVEL, ANY, curtain_button),
};
constexpr FAMILY_S COMMANDS = {
    COMMAND_ROWS, {"Don't support clusterId: 0x%x.\n"}, {"Don't support command: 0x%x.\n"}};

}  // namespace

void DevDataReport_ScenePanel(const Z3_INPUT_S& in) {
    if (in.subtype() >= 98 && in.subtype() <= 100) return DevDataReport_ScenePanelMix(in);
    if (in.subtype() == 149) return DevDataReport_ScenePanelTypeB(in);
    Z3_INPUT_S gang = in;
    if (in.subtype() == 134) gang.endpoint -= 6;  // its gangs lie behind six buttons
    decode(PLAIN, gang);
}

void DevDataReport_ScenePanelMix(const Z3_INPUT_S& in) {
    decode({MIXED, NO_PANEL_CLUSTER}, in);
}

void DevDataReport_ScenePanelTypeB(const Z3_INPUT_S& in) {
    const size_t count = decode({TYPE_B, NO_PANEL_CLUSTER}, in).size();
    PR_DEBUG("dp cnt: %d", int(count));
}

void DevDataReport_ScenePanelGrpSce(const Z3_INPUT_S& in) {
    const uint16_t cluster = in.frame.clusterId;
    if (cluster == Z3_CLUSTER_GROUPS || cluster == Z3_CLUSTER_SCENES)
        return rori_z3_panel_grp_sce(in);
    decode(COMMANDS, in);
}

void DevDataReport_HaIlluminanceCmd(const Z3_INPUT_S& in) {
    DevDataReport_ScenePanelGrpSce(in);
}
