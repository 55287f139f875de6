#include "rori_z3/decoders/light_link.h"

#include "rori_z3/decoders/colours.h"
#include "rori_z3/decoders/conversions.h"

using namespace z3_decode;

namespace {

constexpr char STATE_LOG[] = "ucOnOffVal = %u.";

// The way back of zcl_mireds_of. A lamp that shows a colour says 0.
NUMBER temperature(int64_t mireds) {
    if (mireds == 0) return std::nullopt;
    const int64_t unlimited = mireds <= 250 ? 1750 - 5 * mireds : 1000 - 2 * mireds;
    const int64_t value = std::clamp<int64_t>(unlimited, 0, DP_FULL_SCALE);
    PR_DEBUG("colur_Temperature:%d dp_value：%d", int(mireds), int(value));
    return value;
}

constexpr ROW_S LAMP_ROWS[] = {
    {ON_OFF, 0x0000, U8, 1, PROP_BOOL, STATE_LOG},
    {LEVEL, 0x0000, U8, 3, PROP_VALUE, "uiCurLevel = %u.", brightness},
    own(LEVEL, 0x0000, keep_brightness),
    {COLOUR, 0x0007, U16, 4, PROP_VALUE, nullptr, temperature},
    own(COLOUR, 0x0000, colour_by_hue),
};

// It knows colours only as x and y, and takes none of ours.
bool refuses_hue(const Z3_INPUT_S& in) {
    constexpr uint8_t UNSUPPORTED = 0x86;
    if (rori_z3_uddd_category(in.uddd) > Z3_ZLL_EXTENDED_COLOUR || in.frame.clusterId != COLOUR ||
        in.frame.cmdId != ZCL_READ_ATTRIBUTES_RESPONSE)
        return false;
    const auto records = zcl_attribute_records(in.frame.data, in.frame.cmdId).records;
    const ZCL_ATTR_S* hue = rori_z3_attr_find(records, 0x0000);
    return hue && hue->status == UNSUPPORTED;
}

// The gateway has answered for the mode that the app has asked for.
void stay_white(const Z3_INPUT_S& in) {
    constexpr int MODE = 2, WHITE = 0;
    DECODING_S d = {in};
    d.add(MODE, PROP_ENUM, WHITE);
    d.report();
}

constexpr FAMILY_S LAMP = {LAMP_ROWS, {"Shade don't suspport cluster id: 0x%04x.\n"}};

// The gangs that models/endpoint_map.cpp sends to; any other endpoint is DP 1.
void gang(DECODING_S& d, BYTES state) {
    const bool counts_from_1 =
        rori_z3_uddd_category(d.uddd) == Z3_ZLL_ON_OFF || subtype<0x81, 0x82>(d);
    int dpid = 1;
    if (counts_from_1 && endpoint<2, 3>(d)) dpid = d.endpoint;
    if (d.subtype() == 0 && endpoint<12, 13>(d)) dpid = d.endpoint - 10;
    d.add(dpid, PROP_BOOL, state[0]);
}

constexpr ROW_S RELAY_ROWS[] = {own(ON_OFF, 0x0000, gang, STATE_LOG)};
constexpr FAMILY_S RELAY = {
    .rows = RELAY_ROWS, .cluster = NO_PLUG_CLUSTER, .default_response = true};

}  // namespace

void DevDataReport_ZllColorLight(const Z3_INPUT_S& in) {
    if (refuses_hue(in)) return stay_white(in);
    decode(LAMP, in);
}

void DevDataReport_ZllOnOff(const Z3_INPUT_S& in) {
    decode(RELAY, in);
}
