/*
 * Turns the frames of dimmer switches and lamps into data points, by tables that decode() works
 * through. A row ties a cluster and an attribute to a DP; only() limits it to some devices or
 * endpoints, and own() hands the bytes to a function for values that need more than a conversion.
 * Switches have one table, whereas lamp_family() picks a lamp's table by cluster and partly by
 * subtype. Cluster commands of lamps go through a small table of their own.
 */
#include "rori_z3/decoders/lights.h"

#include <string>

#include "rori_z3/decoders/colours.h"
#include "rori_z3/decoders/conversions.h"
#include "rori_z3/encoders/light_scenes.h"
#include "rori_z3/models/describe.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/uni_codec.h"
#include "smart_frame/dp_report.h"

using namespace z3_decode;

namespace {

// --- dimmer switches

constexpr DP_ID_S gangs(int first, int second) {
    // The DP is `second` for gang 2 and `first` otherwise.
    return DP_ID_S(first).but(2, second);
}

bool qandor(const DECODING_S& d) {
    return rori_z3_is_qandor_dev(d.uddd);
}

// The exact opposite of qandor, so of two rows that differ in this condition just one holds for a
// device. The second gang's state, for example, is DP 7 usually and DP 104 for qandor.
constexpr WHEN usual = none<qandor>;

// The brightest and the dimmest level.
template <DP_ID_S MOST, DP_ID_S LEAST>
void limits(DECODING_S& d, BYTES levels) {
    // The brightest level comes first in the bytes. With limits<gangs(5, 11), gangs(3, 9)> the
    // first gang's byte 0 goes to DP 5 and its byte 1 to DP 3.
    if (is_too_short(levels, 2)) return;
    d.add(MOST, PROP_VALUE, brightness(levels[0]));
    d.add(LEAST, PROP_VALUE, brightness(levels[1]));
}

constexpr char GANG_LOG[] = "ucOnOffVal val is: 0x%x.";
constexpr char ON_TIME_LOG[] = "uiValTmp[4] = %u.";
constexpr char OFF_WAIT_LOG[] = "uiValTmp[5] = %u.";

// 0x4001 and 0x4002 feed the same DP, and a later value replaces an earlier one in the list, so
// 0x4002 needs on_time_is_over before it may count. Rows without a condition hold for qandor
// devices as well. The 16-bit levels are taken as they are, while the 8-bit ones at 0x0000 and
// 0xFC00 go through brightness().
constexpr ROW_S DIMMER_ROWS[] = {
    only(usual, {ON_OFF, 0x0000, U8, gangs(1, 7), PROP_BOOL, GANG_LOG}),
    only(usual, {ON_OFF, 0x4001, U16, gangs(6, 12), PROP_VALUE, ON_TIME_LOG}),
    only(all<usual, on_time_is_over>,
         {ON_OFF, 0x4002, U16, gangs(6, 12), PROP_VALUE, OFF_WAIT_LOG}),
    only(qandor, {ON_OFF, 0x0000, U8, gangs(1, 104), PROP_BOOL, GANG_LOG}),
    only(qandor, {ON_OFF, 0x4001, U16, gangs(103, 108), PROP_VALUE, ON_TIME_LOG}),
    only(all<qandor, on_time_is_over>,
         {ON_OFF, 0x4002, U16, gangs(103, 108), PROP_VALUE, OFF_WAIT_LOG}),
    {ON_OFF, 0x8001, U8, 102, PROP_ENUM, "light mode is: 0x%x."},
    only(subtype<142>, {ON_OFF, 0x8002, U8, 14, PROP_ENUM, "relay_status is: 0x%x."}),
    {ON_OFF, 0xF000, U32, gangs(6, 12), PROP_VALUE},

    only(usual, {LEVEL, 0x0000, U8, gangs(2, 8), PROP_VALUE, nullptr, brightness}),
    only(qandor, {LEVEL, 0x0000, U8, gangs(2, 105), PROP_VALUE, nullptr, brightness}),
    {LEVEL, 0xF000, U16, gangs(2, 8), PROP_VALUE},
    only(usual, own(LEVEL, 0xFC00, limits<gangs(5, 11), gangs(3, 9)>)),
    only(qandor, own(LEVEL, 0xFC00, limits<gangs(101, 107), gangs(3, 106)>)),
    {LEVEL, 0xFC01, U8, gangs(109, 110), PROP_VALUE},
    only(usual, {LEVEL, 0xFC02, U8, gangs(4, 10), PROP_ENUM}),
    only(qandor, {LEVEL, 0xFC02, U8, 4, PROP_ENUM}),
    {LEVEL, 0xFC03, U16, gangs(3, 9), PROP_VALUE},
    {LEVEL, 0xFC04, U16, gangs(5, 11), PROP_VALUE},

    {COLOUR, 0xF000, U8, 13, PROP_ENUM},
};
constexpr FAMILY_S DIMMER = {.rows = DIMMER_ROWS,
                             .cluster = {"Don't support ", LOG_LEVEL_DEBUG},
                             .group_rule = true,
                             .default_response = true};

// --- lamps: state and brightness

constexpr WHEN std_dimmer = subtype<113>;
constexpr WHEN exact = subtype<6, 7, 11, 12>;  // they keep the DPs' own numbers

constexpr char COUNTDOWN_LOG[] = "####  dp_data[offset].value.dp_value = %x.";

// The countdown from 0x4001 and 0x4002 is DP 6 for subtype 113 and DP 7 for the others. The 32-bit
// one at 0xF000 is DP 7 for any subtype.
constexpr ROW_S STATE_ROWS[] = {
    {ON_OFF, 0x0000, U8, 1, PROP_BOOL, "ucOnOffVal = %u."},
    {ON_OFF, 0x8002, U8, 14, PROP_ENUM},
    {ON_OFF, 0xF000, U32, 7, PROP_VALUE},
    only(std_dimmer, {ON_OFF, 0x4001, U16, 6, PROP_VALUE}),
    only(all<std_dimmer, on_time_is_over>, {ON_OFF, 0x4002, U16, 6, PROP_VALUE}),
    only(none<std_dimmer>, {ON_OFF, 0x4001, U16, 7, PROP_VALUE, COUNTDOWN_LOG}),
    only(all<none<std_dimmer>, on_time_is_over>,
         {ON_OFF, 0x4002, U16, 7, PROP_VALUE, COUNTDOWN_LOG}),
};

// The first lamps have an endpoint each for white, for colour and for the mode.
void level_by_endpoint(DECODING_S& d, BYTES level) {
    // The same attribute means something else on each endpoint. Endpoint 2 is where
    // FIRST_COLOUR_ROWS takes the colour from, so its level goes to keep_brightness instead of DP
    // 3. On endpoint 3 the byte is the mode itself and must not be scaled.
    if (d.endpoint == 1) return d.add(3, PROP_VALUE, brightness(level[0]));
    if (d.endpoint == 2) return keep_brightness(d, level);
    if (d.endpoint == 3) return d.add(2, PROP_ENUM, level[0]);
    PR_ERR("Don't support dev EP: 0x%x.\n", d.endpoint);
}

// The standard's level may come beside it, and is of no use.
void want_exact_level(DECODING_S& d, BYTES) {
    // Adds no DP; it only logs that the attribute which these lamps should send isn't there.
    if (lacks<0xF000>(d)) PR_ERR("get WHITE_BRIGHT failed.");
}

constexpr char STD_LEVEL_LOG[] = "####uiValTmp:%d";

// The subtype conditions of the rows for 0x0000 exclude each other, so a lamp's level is converted
// in one way only: by std_brightness for 113, by brightness for 5, by endpoint for 0 and 2, and
// not at all for 16. The rows with ANY are there for their log lines.
constexpr ROW_S LEVEL_ROWS[] = {
    only(exact, {LEVEL, 0xF000, U16, 3, PROP_VALUE, "Report V1.1 WHITE_BRIGHT LEVEL:%d"}),
    only(std_dimmer, {LEVEL, 0x0000, U8, 2, PROP_VALUE, STD_LEVEL_LOG, std_brightness}),
    only(std_dimmer, {LEVEL, 0x0002, U8, 3, PROP_VALUE, STD_LEVEL_LOG, std_brightness}),
    only(std_dimmer, {LEVEL, 0x0003, U8, 5, PROP_VALUE, STD_LEVEL_LOG, std_brightness}),
    only(subtype<0, 2>, own(LEVEL, 0x0000, level_by_endpoint)),
    only(subtype<16>, {LEVEL, 0x0000, U8, 3, PROP_VALUE}),
    only(subtype<5>, {LEVEL, 0x0000, U8, 3, PROP_VALUE, nullptr, brightness}),

    only(exact, own(LEVEL, ANY, want_exact_level)),
    only(all<none<exact, std_dimmer>, lacks<0x0000>>,
         own(LEVEL, ANY, [](DECODING_S&, BYTES) { PR_ERR("get colour_s 0x0000 failed."); })),
};

// --- lamps: colour

// These lamps tell it as 0 to 255. One that tells mireds gets no nearest end.
NUMBER temperature(int64_t measured) {
    // Adding half of 255 rounds to the nearest: 0 stays 0 and 255 gives exactly DP_FULL_SCALE.
    // Nothing is clamped, so a reading of 370 ends above DP_FULL_SCALE.
    const int64_t value = (measured * DP_FULL_SCALE + 255 / 2) / 255;
    PR_DEBUG("colur_bright:%d dp_value：%d", int(measured), int(value));
    return value;
}

// Goes with level_by_endpoint: endpoint 1 tells the white temperature, endpoint 2 the colour. The
// rows with ANY log a frame that lacks the attribute its endpoint should bring.
constexpr ROW_S FIRST_COLOUR_ROWS[] = {
    only(endpoint<1>, {COLOUR, 0x0007, U16, 4, PROP_VALUE, nullptr, temperature}),
    only(endpoint<2>, own(COLOUR, 0x0000, colour_by_hue)),

    only(all<endpoint<1>, lacks<0x0007>>,
         own(COLOUR, ANY, [](DECODING_S&, BYTES) { PR_ERR("get colur_bright 0x0007 failed."); })),
    only(all<endpoint<2>, lacks<0x0000>>,
         own(COLOUR, ANY, [](DECODING_S&, BYTES) { PR_DEBUG("get colour_H 0x0000 failed."); })),
};

// Needs brightness() to give a number for any level byte, since the result is used without a test.
DP_HSV_S colour_of_bytes(uint8_t hue, uint8_t saturation, uint8_t level) {
    return colour_of(hue, saturation, uint16_t(*brightness(level)));
}

// Stands in the table for each of the three attributes, so their order in the frame doesn't
// matter. It looks up all three itself and adds nothing if one is absent. Running again for the
// same frame just replaces DP 5 with the same colour.
void colour_of_three_records(DECODING_S& d, BYTES) {
    const NUMBER hue = d.find(0x0000, U8), saturation = d.find(0x0001, U8);
    const NUMBER level = d.find(0xF001, U8);
    if (hue && saturation && level)
        add_colour(d, 5, colour_of_bytes(uint8_t(*hue), uint8_t(*saturation), uint8_t(*level)));
}

// Its last two bytes have no DP.
void state_in_bytes(DECODING_S& d, BYTES value) {
    // In order: the mode, then hue, saturation and level of the colour, then the white level. All
    // 7 bytes must be there, although only 5 are used.
    if (is_too_short(value, 7)) return;
    d.add(2, PROP_ENUM, value[0]);
    add_colour(d, 5, colour_of_bytes(value[1], value[2], value[3]));
    d.add(3, PROP_VALUE, brightness(value[4]));
}

// The calls below must stay in this order, as each moves the reader on. The 12 bytes are one for
// on/off, one for the mode, six for the colour and two each for level and temperature, low byte
// first. The numbers are already those of the DPs, so nothing is scaled.
void exact_state(DECODING_S& d, BYTES value) {
    if (is_too_short(value, 12)) return;
    ByteReader in(value);
    const auto add = [&d](int dpid, DP_PROP_TP_E type, const char* log, int number) {
        PR_DEBUG(log, number);
        d.add(dpid, type, number);
    };
    add(1, PROP_BOOL, "on/off:%d", in.u8());
    add(2, PROP_ENUM, "colur_mode:%d", in.u8());
    add_colour(d, 5, read_colour(in));
    add(3, PROP_VALUE, "LEVEL:%d", in.le16());
    add(4, PROP_VALUE, "colur_T:%d", in.le16());
}

// A scene has a report of its own.
template <int DP, int (*UNPACK)(BYTES, std::string&)>
void scene(DECODING_S& d, BYTES record) {
    std::string digits;
    // A record that can't be unpacked is logged and gives no DP.
    const int ret = UNPACK(record, digits);
    PR_DEBUG("LightSceneDataBufLen = %d, valLen = %d", int(digits.size()), int(record.size()));
    if (ret != 0) {
        PR_ERR("Light Scene unzip error. LightSceneDataBufLen = %d", int(record.size()));
        return;
    }
    // A frame for a group keeps the scene among its other DPs. Otherwise a fresh DECODING_S with a
    // list of its own sends it at once, and `d` never holds it.
    if (d.frame.groupId != 0) return d.add_text(DP, digits);
    DECODING_S alone = {Z3_INPUT_S(d)};
    alone.add_text(DP, digits);
    alone.report();
}

// The lamp only names the scene that it plays, and says whether it could read it.
void mix_light(DECODING_S& d, BYTES value) {
    // value[0] is the scene's number, and value[1] is 1 if the lamp could read it. The scene
    // itself comes from what was sent to the lamp earlier, whose second byte must be the same
    // number: for {7, 1} sent[1] has to be 7. Only then are the sent bytes reported as DP 36 and
    // the mode set to scene, so a stale scene isn't taken for the one that plays.
    constexpr int MODE_SCENE = 2;
    if (is_too_short(value, 2)) return;
    std::vector<uint8_t> sent;
    if (value[1] != 1) {
        PR_WARN("device  mixlight  Parsing error");
    } else if (const int ret = ceilinglight_get_mixlight(d.dev_id, sent); ret || sent.size() < 2) {
        PR_ERR("get mixlight data error: %d", ret);
    } else if (sent[1] != value[0]) {
        PR_ERR("device Scene number does not match: %d, %d", sent[1], value[0]);
    } else {
        report_raw(d, 36, sent);
        d.add(2, PROP_ENUM, MODE_SCENE);
    }
}

template <int DP>
void fade_time(DECODING_S& d, BYTES value) {
    // Three bytes with the high one first, unlike the le16() fields of the other records: 00 01 F4
    // is 500.
    if (!is_too_short(value, 3)) d.add(DP, PROP_VALUE, int64_t(ByteReader(value).be(3)));
}

// DP 4 has two sources: 0x0007 is scaled from 0 to 255, while 0xE000 already has the DP's own
// scale. For 0xF004 the function named encode does the same job as the decode one for 0xF003: it
// gets the record's bytes and fills in the text to report.
constexpr ROW_S COLOUR_ROWS[] = {
    {COLOUR, 0x0007, U16, 4, PROP_VALUE, nullptr, temperature},
    {COLOUR, 0xE000, U16, 4, PROP_VALUE, "Report WHITE_TEMP colur:%d"},
    own(COLOUR, 0xE001, colour_as_it_is<5>),
    own(COLOUR, 0xE100, colour_as_it_is<5>),
    {COLOUR, 0xF000, U8, 2, PROP_ENUM},
    own(COLOUR, 0xF002, state_in_bytes),
    own(COLOUR, 0xF102, exact_state),
    own(COLOUR, 0xF003, scene<6, rori_z3_light_unit_decode>),
    own(COLOUR, 0xF004, scene<103, rori_z3_light_unit_encode>),
    own(COLOUR, 0xF005, raw<104>),
    own(COLOUR, 0xF006, raw<105>),
    own(COLOUR, 0xF007, raw<31>),
    own(COLOUR, 0xF008, raw<32>),
    own(COLOUR, 0xF009, raw<30>),
    own(COLOUR, 0xF00A, raw<210>),
    own(COLOUR, 0xF00B, raw<209>),
    own(COLOUR, 0xF00C, raw<33>),
    own(COLOUR, 0xF00E, raw<35>),
    own(COLOUR, 0xF00F, raw<51>),
    own(COLOUR, 0xF012, raw<52>),
    {COLOUR, 0xF00D, U8, 34, PROP_BOOL},
    {COLOUR, 0xF011, U8, 53, PROP_BOOL},
    own(COLOUR, 0xF013, fade_time<48>),
    own(COLOUR, 0xF014, fade_time<49>),
    own(COLOUR, 0xF010, mix_light),
    own(COLOUR, 0x0000, colour_of_three_records),
    own(COLOUR, 0x0001, colour_of_three_records),
    own(COLOUR, 0xF001, colour_of_three_records),
};

// --- lamps with a motion sensor, and the private clusters

void all_sensor_settings(DECODING_S& d, BYTES value) {
    // One record with the settings that SENSOR_ROWS also takes one by one, under the same DPs. The
    // reader moves on with each call, so the order of the lines is the layout: 12 bytes, with DPs
    // 55, 58 and 59 taking two each.
    PR_DEBUG("sensor light 0xF008");
    if (is_too_short(value, 12)) return;
    ByteReader in(value);
    d.add(51, PROP_ENUM, in.u8());
    d.add(52, PROP_ENUM, bit_clear<0>(in.u8()));
    d.add(53, PROP_ENUM, in.u8());
    d.add(54, PROP_ENUM, in.u8());
    d.add(55, PROP_VALUE, in.le16());
    d.add(56, PROP_BOOL, in.u8());
    d.add(58, PROP_VALUE, in.le16());
    d.add(59, PROP_VALUE, in.le16());
    d.add(61, PROP_BOOL, in.u8());
}

// Occupancy itself depends on the subtype: 6 and 12 have it as the enum DP 52, made by bit_clear,
// and the others as the bool DP 101, made by bit. The two conditions exclude each other.
constexpr ROW_S SENSOR_ROWS[] = {
    only(subtype<6, 12>, {OCCUPANCY, 0x0000, U8, 52, PROP_ENUM, nullptr, bit_clear<0>}),
    only(other_than<6, 12>, {OCCUPANCY, 0x0000, U8, 101, PROP_BOOL, nullptr, bit<0>}),
    {OCCUPANCY, 0x0010, U16, 102, PROP_ENUM},
    {OCCUPANCY, 0xF000, U8, 51, PROP_ENUM},
    {OCCUPANCY, 0xF001, U8, 53, PROP_ENUM},
    {OCCUPANCY, 0xF002, U8, 54, PROP_ENUM},
    {OCCUPANCY, 0xF003, U16, 55, PROP_VALUE},
    {OCCUPANCY, 0xF004, U8, 56, PROP_BOOL},
    {OCCUPANCY, 0xF005, U16, 58, PROP_VALUE},
    {OCCUPANCY, 0xF006, U16, 59, PROP_VALUE},
    {OCCUPANCY, 0xF007, U8, 61, PROP_BOOL},
    own(OCCUPANCY, 0xF008, all_sensor_settings),
};

// Holds for any subtype. The types matter for large numbers: 0xD001 as a bitmap can use all 32
// bits, but a PROP_VALUE above 2147483647 is refused by rori_z3_dp_fill.
constexpr ROW_S METER_ROWS[] = {
    {0xE001, 0xD000, U8, 63, PROP_VALUE},  {0xE001, 0xD001, U32, 68, PROP_BITMAP},
    {0xE001, 0xD002, U32, 64, PROP_VALUE}, {0xE001, 0xD003, U32, 65, PROP_VALUE},
    {0xE001, 0xD004, U32, 66, PROP_VALUE}, {0xE001, 0xD005, U32, 67, PROP_VALUE},
    {0xE001, 0xE002, U8, 30, PROP_ENUM},
};

// Past the hooks of the application.
template <uint8_t DP>
void direct_raw(DECODING_S& d, BYTES value) {
    // The bytes go straight to ty_dp_report and not into the list of `d`, so they arrive as a
    // message apart from the frame's other DPs.
    PR_DEBUG("#### %d unit_list[i].data= %s", DP, uni_hex_to_ascs(value).c_str());
    (void)ty_dp_report(  // logs what it refuses
        {.type = T_RAW_REPT, .dev_id = d.dev_id, .raw_dpid = DP, .raw_data = text_of(value)},
        {.wait = false, .timeout_s = Z3_RAW_TIMEOUT_S});
}

// times<10> brings a reading to the DP's finer unit, so 25 is reported as 250.
constexpr ROW_S SUBTYPE_12_ROWS[] = {
    {0xE003, 0xF000, U16, 40, PROP_VALUE, nullptr, times<10>},
    {0xE003, 0xF001, U16, 62, PROP_VALUE, nullptr, times<10>},
    {0xE003, 0xF002, U16, 61, PROP_VALUE},
    {0xE003, 0xF003, U16, 39, PROP_VALUE, nullptr, times<10>},
    own(0xE003, 0xF012, direct_raw<37>),
    own(0xE003, 0xF013, direct_raw<38>),
    {0xE003, 0xF014, U8, 71, PROP_BOOL},
    own(0xE003, 0xF015, direct_raw<73>),
    own(0xE003, 0xF016, direct_raw<74>),
    {0xE003, 0xF017, U8, 76, PROP_VALUE},
    own(0xE003, 0xF018, direct_raw<72>),
};

// For subtypes other than 12, which use the same attribute ids of 0xE003 differently: 0xF012 is DP
// 52 here and DP 37 there. The two tables can't be merged without a condition on each row.
constexpr ROW_S STRIP_ROWS[] = {
    own(0xE003, 0xF010, raw<61>),          own(0xE003, 0xF011, raw<51>),
    own(0xE003, 0xF012, raw<52>),          {0xE003, 0xF013, U16, 46, PROP_VALUE},
    {0xE003, 0xF014, U16, 47, PROP_VALUE}, {0xE003, 0xF015, U16, 53, PROP_VALUE},
};

// --- the choice

constexpr COMPLAINT_S NO_LAMP_CLUSTER = {"Don't support cluster %x", LOG_LEVEL_DEBUG};
constexpr COMPLAINT_S NO_LAMP_ATTRIBUTE = {
    "HaDimmableLight don't support attribute ID 0x%04X in on/off cluster", LOG_LEVEL_WARN};
constexpr char NO_LAMP_SUBTYPE[] = "Don't support dev type: 0x%x.\n";

// The values are given by position, so they must follow the order of the members in FAMILY_S. The
// span only points at the rows, so a table has to outlive the family, as the constants here do.
constexpr FAMILY_S lamp(std::span<const ROW_S> rows, COMPLAINT_S id = NO_LAMP_ATTRIBUTE,
                        COMPLAINT_S subtype = {}) {
    return {rows, NO_LAMP_CLUSTER, id, subtype, /*group_rule=*/true, /*default_response=*/true};
}

// None: such a lamp has no colours.
std::optional<FAMILY_S> colour_family(uint8_t type) {
    // Subtype 0 has its colour split over endpoints and needs its own table. Others that are not
    // listed, such as 16 or 113, are logged and get no family, so the caller drops the frame
    // before decode().
    constexpr uint8_t COLOURFUL[] = {5, 6, 7, 11, 12};
    if (type == 0) return lamp(FIRST_COLOUR_ROWS, {});
    if (std::ranges::count(COLOURFUL, type))
        return lamp(COLOUR_ROWS,
                    {"HaDimmableLight don't support attribute ID 0x%04X in colorcontrol cluster",
                     LOG_LEVEL_WARN});
    PR_ERR(NO_LAMP_SUBTYPE, type);
    return std::nullopt;
}

std::optional<FAMILY_S> lamp_family(const Z3_INPUT_S& in) {
    switch (in.frame.clusterId) {
        case LEVEL:
            return lamp(LEVEL_ROWS, NO_LAMP_ATTRIBUTE, {NO_LAMP_SUBTYPE});
        case COLOUR:
            return colour_family(in.subtype());
        case OCCUPANCY:
            return lamp(SENSOR_ROWS,
                        {"RORI_ZCL_OCCUPANCY_SENSING_CLUSTER_ID Don't support this attr %X"});
        case 0xE001:
            return lamp(METER_ROWS);
        case 0xE003:
            return in.subtype() == 12 ? lamp(SUBTYPE_12_ROWS) : lamp(STRIP_ROWS);
        // Takes in clusters that no table knows as well as ON_OFF. STATE_ROWS has rows for ON_OFF
        // only, so nothing is decoded from the others.
        default:
            return lamp(STATE_ROWS);
    }
}

void log_private_dps(const std::vector<OBJ_DP_S>& dps) {
    for (const OBJ_DP_S& dp : dps)
        PR_DEBUG(dp.type == PROP_BOOL
                     ? "#### dp_data[offset].dpid = %d, dp_data[offset].value.dp_bool = %d"
                     : "#### dp_data[offset].dpid = %d, dp_data[offset].value.dp_value = %d",
                 dp.dpid, int(dp_number(dp)));
}

// The second column is a command here, not an attribute, because HADimmableLight gets cluster
// commands.
constexpr ROW_S BUTTONS[] = {
    {ON_OFF, 0xFD, U8, ep(1, 30), PROP_ENUM, "####ucOnOffVal = %u. command :fd"},
};

}  // namespace

void DevDataReport_HaDimmableSwitch(const Z3_INPUT_S& in) {
    decode(DIMMER, in);
}

void DevDataReport_HaColorLight(const Z3_INPUT_S& in) {
    const std::optional<FAMILY_S> family = lamp_family(in);
    // colour_family() has logged the subtype already.
    if (!family) return;
    const std::vector<OBJ_DP_S> dps = decode(*family, in);
    if (dps.empty()) PR_DEBUG("Don't support this attr");
    if (in.frame.clusterId >= Z3_CLUSTER_COMMON_PRIVATE) log_private_dps(dps);
}

void HADimmableLight(const Z3_INPUT_S& in) {
    // Names just the rows and the cluster complaint, so the group rule and default response that
    // lamp() turns on are left at their defaults.
    if (decode({BUTTONS, NO_LAMP_CLUSTER}, in).empty()) PR_DEBUG("Don't support this attr");
    if (in.frame.clusterId != ON_OFF)
        PR_ERR("Waring: This CMD is not supported in HADimmableLight.\n");
}
