#include "rori_z3/decoders/plugs.h"

#include "rori_z3/decoders/conversions.h"
#include "rori_z3/decoders/statistics.h"
#include "rori_z3/models/describe.h"

using namespace z3_decode;

namespace {

constexpr ROW_S RELAY = {ON_OFF, 0x0000, U8, ep(), PROP_BOOL, "ucOnOffVal = %u."};

constexpr FAMILY_S plug(std::span<const ROW_S> rows, COMPLAINT_S unknown_id = {}) {
    return {.rows = rows,
            .cluster = NO_PLUG_CLUSTER,
            .id = unknown_id,
            .group_rule = true,
            .default_response = true};
}

// Subtype 9 has one meter for all outlets.
constexpr WHEN one_meter = subtype<9>;
constexpr WHEN meters = other_than<9>;

constexpr ROW_S PLAIN[] = {
    only(one_meter, {METERING, 0x0000, U48, 101, PROP_VALUE, "uiValTmp[0] = %u.", times<10>}),
    only(one_meter, {ELECTRICAL, 0x0508, U16, 102, PROP_VALUE, "uiValTmp[1] = %u."}),
    only(one_meter, {ELECTRICAL, 0x050B, S16, 103, PROP_VALUE, "uiValTmp[2] = %u.", times<10>}),
    only(one_meter, {ELECTRICAL, 0x0505, U16, 104, PROP_VALUE, "uiValTmp[3] = %u.", times<10>}),
    only(meters, {METERING, 0x0000, U48, ep(1, 2), PROP_VALUE, "uiValTmp[0] = %u.", times<10>}),
    only(meters, {ELECTRICAL, 0x0508, U16, ep(1, 3), PROP_VALUE, "uiValTmp[1] = %u."}),
    only(meters, {ELECTRICAL, 0x050B, S16, ep(1, 4), PROP_VALUE, "uiValTmp[2] = %u.", times<10>}),
    only(meters, {ELECTRICAL, 0x0505, U16, ep(1, 5), PROP_VALUE, "uiValTmp[3] = %u.", times<10>}),
    RELAY,
};

NUMBER fault_if_set(int64_t alarm) {
    return alarm != 0 ? NUMBER(1) : std::nullopt;
}

constexpr ROW_S STD[] = {
    {METERING, 0x0000, U48, 17, PROP_VALUE, "SMARTPLUG_TOTAL_ELEC = %u.", times<10>},
    {TEMPERATURE, 0x0000, S16, 47, PROP_VALUE, "#### Temp= %d.", over<100>},
    {ELECTRICAL, 0x0508, U16, 18, PROP_VALUE, "SMARTPLUG_CUR_CURRENT = %u."},
    {ELECTRICAL, 0x050B, S16, 19, PROP_VALUE, "SMARTPLUG_CUR_POWER = %u.", times<10>},
    {ELECTRICAL, 0x0505, U16, 20, PROP_VALUE, "SMARTPLUG_CUR_VOL = %u.", times<10>},

    RELAY,
    {ON_OFF, 0x4001, U16, ep(1, 8), PROP_VALUE, "uiValTmp[4] = %u."},
    only(no_on_time, {ON_OFF, 0x4002, U16, ep(1, 8), PROP_VALUE, "uiValTmp[5] = %u."}),
    {ON_OFF, 0x8000, U8, 29, PROP_BOOL, "CHILD_LOCK = %u."},
    {ON_OFF, 0x8001, U8, 28, PROP_ENUM, "SMARTPLUG_LIGHT_MODE = %u."},
    {ON_OFF, 0x8002, U8, 27, PROP_ENUM, "SMARTPLUG_RELAY_STATUS = %u."},
    {ON_OFF, 0x8003, U8, 30, PROP_BOOL, "SMARTPLUG_ALARM_MNG = %u.", is<0>},
    {ON_OFF, 0x8003, U8, 26, PROP_BITMAP, nullptr, fault_if_set},
    {ON_OFF, 0x5000, U8, 31, PROP_BOOL, "SMARTPLUG_BACKLIGHT_MODE = %u."},

    own(0xE000, 0xD001, raw<210>),
    own(0xE000, 0xD002, raw<209>),
    own(0xE000, 0xD003, text<43>),

    {0xE001, 0xD000, U8, 21, PROP_VALUE},
    {0xE001, 0xD001, U32, 26, PROP_BITMAP},
    {0xE001, 0xD002, U32, 25, PROP_VALUE},
    {0xE001, 0xD003, U32, 22, PROP_VALUE},
    {0xE001, 0xD004, U32, 23, PROP_VALUE},
    {0xE001, 0xD005, U32, 24, PROP_VALUE},
};

constexpr ROW_S QANDOR[] = {
    {METERING, 0x0000, U48, 101, PROP_VALUE, "uiValTmp[0] = %u.", times<10>},
    {ELECTRICAL, 0x0508, U16, 102, PROP_VALUE, "uiValTmp[1] = %u."},
    {ELECTRICAL, 0x050B, S16, 103, PROP_VALUE, "uiValTmp[2] = %u.", times<10>},
    {ELECTRICAL, 0x0505, U16, 104, PROP_VALUE, "uiValTmp[3] = %u."},
    RELAY,
    {ON_OFF, 0x4001, U16, 11, PROP_VALUE, "uiValTmp[4] = %u."},
    only(on_time_is_over, {ON_OFF, 0x4002, U16, 11, PROP_VALUE, "uiValTmp[5] = %u."}),
    {ON_OFF, 0x8000, U8, 105, PROP_BOOL, "uiValTmp[6] = %u."},
    only(endpoint<1>, {ON_OFF, 0x8001, U8, 106, PROP_ENUM, "uiValTmp[7] = %u."}),
    {ON_OFF, 0x8003, U8, 108, PROP_BOOL, "uiValTmp[8] = %u.", is<0>},
};

constexpr FAMILY_S PLAIN_PLUG = plug(PLAIN);
constexpr FAMILY_S STD_PLUG = plug(STD, {"don't support attr:%0x.", LOG_LEVEL_DEBUG});
constexpr FAMILY_S QANDOR_PLUG = plug(QANDOR);

constexpr ROW_S COMMAND_ROWS[] = {
    own(0xE001, 0xE1, [](DECODING_S& d, BYTES) { rori_z3_daily_statistics(d, 17); }),
    {0xE001, 0xE4, U8, 45, PROP_BOOL, "####buffer[0] = %d. command :e4"},
    own(0xE001, 0xE5, raw<46>),
    own(0xE001, 0xE6, raw<48>),
    own(0xE001, 0xE7, raw<49>),
};
constexpr FAMILY_S COMMANDS = {
    COMMAND_ROWS, {"SmartPlug don't support cluster id: 0x%04x.\n"}, UNKNOWN_COMMAND};

}  // namespace

void DevDataReport_SmartPlug(const Z3_INPUT_S& in) {
    if (in.is_std_dp()) return DevDataReport_StdSmartPlug(in);
    if (rori_z3_is_qandor_dev(in.uddd)) return DevDataReport_XmSmartPlug(in);
    decode(PLAIN_PLUG, in);
}

void DevDataReport_StdSmartPlug(const Z3_INPUT_S& in) {
    decode(STD_PLUG, in);
}

void DevDataReport_XmSmartPlug(const Z3_INPUT_S& in) {
    decode(QANDOR_PLUG, in);
}

void DevDataReport_SmartPlugMetering(const Z3_INPUT_S& in) {
    decode(COMMANDS, in);
}
