#include "rori_z3/decoders/on_off.h"

#include "rori_z3/decoders/conversions.h"
#include "rori_z3/decoders/statistics.h"
#include "rori_z3/groups/frames.h"
#include "rori_z3/models/describe.h"
#include "smart_frame/dp_model.h"

using namespace z3_decode;

namespace {

constexpr char STATE_LOG[] = "ucOnOffVal = %u.";

// The first word of a gang after the gateway's start is no press, see link_filter.h.
template <DP_ID_S DP, DP_PROP_TP_E TYPE = PROP_BOOL>
void gang(DECODING_S& d, BYTES state) {
    d.add(DP, TYPE, state[0]);
    const int dpid = DP.at(d.endpoint);
    const auto dp = dpid <= 255 ? sf_find_dp_cntl(d.dev_id, uint8_t(dpid)) : nullptr;
    if (!dp || dp->pv_stat != PV_NONE) return;
    PR_DEBUG("First DP:%d report,", dpid);
    d.first_dp = true;
}

// --- without the standard DP set

void plain_gang(DECODING_S& d, BYTES state) {
    PR_DEBUG("attributer id: 0x%04x, ucOnOffVal val is: 0x%x.\n", 0, state[0]);
    if (d.endpoint > 10) PR_ERR("Wraing: Don't support dp id: %d.\n", d.endpoint);
    d.add(ep(), PROP_BOOL, state[0]);
}

constexpr ROW_S PLAIN[] = {own(ON_OFF, 0x0000, plain_gang)};
constexpr FAMILY_S PLAIN_LIGHT = {.rows = PLAIN, .group_rule = true, .default_response = true};
constexpr FAMILY_S PLAIN_SWITCH = {.rows = PLAIN, .default_response = true};

constexpr ROW_S DIMMER_ROWS[] = {
    only(subtype<0x81>, own(ON_OFF, 0x0000, gang<101>, STATE_LOG)),
    only(subtype<0x82>, own(ON_OFF, 0x0000, gang<1, PROP_ENUM>, STATE_LOG)),
    only(subtype<0x83>, own(ON_OFF, 0x0000, gang<ep(1, 104), PROP_ENUM>, STATE_LOG)),
    only(other_than<0x81, 0x82, 0x83>, own(ON_OFF, 0x0000, gang<ep()>, STATE_LOG)),
    {ON_OFF, 0x5001, U8, 101, PROP_VALUE, "ucOffTime = %u."},
    {ON_OFF, 0x5002, U8, 102, PROP_BOOL, "ucCardStatus = %u."},
    {ON_OFF, 0x5003, U8, 103, PROP_ENUM, "ucSwitchType = %u."},
    {LEVEL, 0x0000, U8, 102, PROP_VALUE, "LEVEL:%d", brightness},
};
constexpr FAMILY_S DIMMER = {.rows = DIMMER_ROWS,
                             .cluster = {"don't suspport cluster id: 0x%04x.\n"},
                             .group_rule = true,
                             .default_response = true};

constexpr ROW_S QANDOR_ROWS[] = {
    own(ON_OFF, 0x0000, gang<ep()>, STATE_LOG),
    {ON_OFF, 0x4001, U16, ep(1, 6), PROP_VALUE, "uiValTmp[0] = %u."},
    only(on_time_is_over, {ON_OFF, 0x4002, U16, ep(1, 6), PROP_VALUE, "uiValTmp[1] = %u."}),
    only(endpoint<1>, {ON_OFF, 0x8001, U8, 101, PROP_ENUM, "uiValTmp[2] = %u."}),
};
constexpr FAMILY_S QANDOR = {
    .rows = QANDOR_ROWS, .cluster = NO_PLUG_CLUSTER, .group_rule = true, .default_response = true};

// --- with it

// A DP's id, and its value behind it.
void named_dp(DECODING_S& d, BYTES value) {
    const uint8_t dpid = value[0];
    const BYTES rest = value.subspan(1);
    PR_DEBUG("dpid:%d!", dpid);
    if (dpid == 4 || dpid == 10 || dpid == 12) {
        if (!is_too_short(rest, 1)) d.add(dpid, dpid == 4 ? PROP_BITMAP : PROP_ENUM, rest[0]);
    } else if (dpid == 11 || dpid == 15) {
        if (!is_too_short(rest, 4)) d.add(dpid, PROP_VALUE, ByteReader(rest).be_signed(4));
    } else if (dpid == 16 || dpid == 17 || dpid == 28) {
        if (!is_too_short(rest, 1)) report_raw(d, dpid, rest);
    }
}

// Its gangs have six DPs each.
constexpr WHEN dimmer = subtype<0x12>;
constexpr WHEN relay = other_than<0x12>;

constexpr ROW_S STD_ROWS[] = {
    only(dimmer, {ON_OFF, 0x0000, U8, ep(1, 5).but(1, 1), PROP_BOOL, STATE_LOG}),
    only(dimmer, {ON_OFF, 0x4001, U16, ep(6), PROP_VALUE, "uiValTmp[0] = %u."}),
    only(all<dimmer, no_on_time>, {ON_OFF, 0x4002, U16, ep(6), PROP_VALUE, "uiValTmp[1] = %u."}),
    only(relay, own(ON_OFF, 0x0000, gang<ep()>, STATE_LOG)),
    only(relay, {ON_OFF, 0x4001, U16, ep(1, 6), PROP_VALUE, "uiValTmp[0] = %u."}),
    only(all<relay, no_on_time>, {ON_OFF, 0x4002, U16, ep(1, 6), PROP_VALUE, "uiValTmp[1] = %u."}),
    {ON_OFF, 0x8001, U8, 15, PROP_ENUM, "uiValTmp[2] = %u."},
    {ON_OFF, 0x8002, U8, 14, PROP_ENUM, "uiValTmp[8] = %u."},
    {ON_OFF, 0x8003, U8, 29, PROP_BITMAP, "uiValTmp[9] = %u."},
    {ON_OFF, 0x5000, U8, 16, PROP_BOOL, "uiValTmp[4] = %u."},
    {ON_OFF, 0x5001, U8, 2, PROP_VALUE, "ucOffTime = %u."},
    {ON_OFF, 0x5002, U8, 3, PROP_BOOL, "ucCardStatus = %u."},

    {LEVEL, 0x0000, U8, ep(6, -4), PROP_VALUE, nullptr, std_brightness},
    {LEVEL, 0x0002, U8, ep(6, -3), PROP_VALUE, nullptr, std_brightness},
    {LEVEL, 0x0003, U8, ep(6, -1), PROP_VALUE, nullptr, std_brightness},
    {LEVEL, 0x0010, U16, 31, PROP_VALUE, nullptr, over<10>},

    own(0xE000, 0xD001, raw<210>),
    own(0xE000, 0xD002, raw<209>),
    own(0xE000, 0xD003, text<19>),
    own(0xE000, 0xD004, raw_zero<39>),

    {0xE001, 0xD010, U8, ep(1, 28), PROP_ENUM},
    {0xE001, 0xD020, U8, ep(1, 39), PROP_ENUM},
    {0xE001, 0xD030, U8, 47, PROP_ENUM},
    own(0xE001, 0xD040, named_dp),
    {0xE001, 0xD050, U8, 42, PROP_ENUM},
    {0xE001, 0xD070, U8, 43, PROP_BOOL},
    {0xE001, 0xD071, U8, 44, PROP_ENUM},
    {0xE001, 0xD072, U8, 45, PROP_ENUM},
    {0xE001, 0xD080, U8, 46, PROP_BOOL},
    {0xE001, 0xD081, U8, 47, PROP_ENUM},
    {0xE001, 0xD082, U8, 48, PROP_ENUM},
    {0xE001, 0xD083, U16, 49, PROP_VALUE},
    {0xE001, 0xD084, U16, 50, PROP_VALUE},
    {0xE001, 0xD000, U8, 24, PROP_VALUE},
    {0xE001, 0xD002, U32, 28, PROP_VALUE},
    {0xE001, 0xD003, U32, 25, PROP_VALUE},
    {0xE001, 0xD004, U32, 26, PROP_VALUE},
    {0xE001, 0xD005, U32, 27, PROP_VALUE},

    {METERING, 0x0000, U48, 20, PROP_VALUE, "SMARTPLUG_TOTAL_ELEC = %u.", times<10>},
    {ELECTRICAL, 0x0508, U16, 21, PROP_VALUE, "SMARTPLUG_CUR_CURRENT = %u."},
    {ELECTRICAL, 0x050B, S16, 22, PROP_VALUE, "SMARTPLUG_CUR_POWER = %u.", times<10>},
    {ELECTRICAL, 0x0505, U16, 23, PROP_VALUE, "SMARTPLUG_CUR_VOL = %u.", times<10>},
};
constexpr FAMILY_S STD = {.rows = STD_ROWS,
                          .cluster = {"OnofLight don't suspport cluster id: 0x%04x.\n"},
                          .id = {"don't support attr:%0x.", LOG_LEVEL_DEBUG},
                          .group_rule = true,
                          .default_response = true};

// --- commands

constexpr ROW_S LIGHT_COMMAND_ROWS[] = {
    own(0xE001, 0xE1, [](DECODING_S& d, BYTES) { rori_z3_daily_statistics(d, 20); }),
    {ON_OFF, 0xFD, U8, ep(1, 34), PROP_ENUM},
};
constexpr FAMILY_S LIGHT_COMMANDS = {.rows = LIGHT_COMMAND_ROWS,
                                     .cluster = {"onoff light don't support cluster id: 0x%04x.\n"},
                                     .id = UNKNOWN_COMMAND,
                                     .group_rule = true};

// Type A has a DP for each way to press a button.
void button(DECODING_S& d, BYTES how) {
    if (d.subtype() >> 4 != 1) return press<ep()>(d, how);
    PR_DEBUG("match typeA onoff switch");
    if (!is_too_short(how, 1)) d.add(ep(how[0] + 1), PROP_ENUM, 0);
}

constexpr ROW_S BUTTON_ROWS[] = {own(ANY, 0xFD, button)};
constexpr FAMILY_S BUTTONS = {.rows = BUTTON_ROWS,
                              .id = {"Don't support cmd:%x.\n", LOG_LEVEL_DEBUG}};

}  // namespace

void DevDataReport_HaOnOffLight(const Z3_INPUT_S& in) {
    if (in.is_std_dp()) return DevDataReport_StdOnOff(in);
    if (rori_z3_is_qandor_dev(in.uddd)) return DevDataReport_XmOnOffLight(in);
    decode(rori_z3_uddd_is_dimmable_switch(in.uddd) ? DIMMER : PLAIN_LIGHT, in);
}

void DevDataReport_XmOnOffLight(const Z3_INPUT_S& in) {
    decode(QANDOR, in);
}

void DevDataReport_StdOnOff(const Z3_INPUT_S& in) {
    decode(STD, in);
}

void DevDataReport_HaOnOffLightCmd(const Z3_INPUT_S& in) {
    decode(LIGHT_COMMANDS, in);
}

void DevDataReport_HaOnOffSwitch(const Z3_INPUT_S& in) {
    if (rori_z3_button_bind_report(in.frame, in.dev_id) == 0) return;
    decode(in.is_std_dp() ? STD : PLAIN_SWITCH, in);
}

void DevDataReport_HaOnOffSwitchCmd(const Z3_INPUT_S& in) {
    decode(BUTTONS, in);
}
