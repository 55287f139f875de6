#include "rori_z3/decoders/zones.h"

#include "rori_z3/decoders/colours.h"
#include "rori_z3/decoders/conversions.h"
#include "runtime/uni_codec.h"

using namespace z3_decode;

namespace {

constexpr uint16_t WARNING = Z3_CLUSTER_IAS_WD;
constexpr uint16_t STATUS_CHANGED = 0x00, ENROLL_REQUEST = 0x01;  // the commands of a zone
constexpr uint8_t SIREN_WITH_LIGHT = 145;

// --- the zone status

constexpr auto alarm1 = bit<0>, alarm2 = bit<1>, tamper = bit<2>, test = bit<6>;
constexpr auto quiet = bit_clear<0>;

NUMBER any_alarm(int64_t status) {
    return (status & 3) != 0;
}

// Which kind of shock it was.
NUMBER vibration(int64_t status) {
    constexpr struct { int bit, value; } KINDS[] = {{11, 2}, {12, 3}, {10, 1}, {6, 4}};
    for (const auto& kind : KINDS)
        if ((status & 1) && (status >> kind.bit & 1)) return kind.value;
    return 0;
}

struct ZONE_DP_S {
    int dpid = 0;  // 0: no more
    DP_PROP_TP_E type = PROP_BOOL;
    NUMBER (*of)(int64_t status) = nullptr;
};

enum REPORTS_E { TOGETHER, APART };

struct ZONE_S {
    int subtype;  // ANY: all others
    REPORTS_E reports;
    ZONE_DP_S dps[3];
    const char* failure_log = REPORT_FAILED;
};

constexpr ZONE_S PLAIN_ZONES[] = {
    {3, TOGETHER, {{101, PROP_BOOL, tamper}, {102, PROP_BOOL, alarm1}}},
    {1, TOGETHER, {{101, PROP_BOOL, any_alarm}, {104, PROP_BOOL, tamper}}},
    {ANY, TOGETHER, {{101, PROP_BOOL, any_alarm}}},
};

constexpr ZONE_S STD_ZONES[] = {
    {6, TOGETHER, {{1, PROP_ENUM, vibration}, {5, PROP_BOOL, tamper}}},
    {5,
     TOGETHER,
     {{23, PROP_BOOL, alarm1}, {24, PROP_BOOL, tamper}},
     "TY_TYPE_REMOTE_ALARM report_dev_dp_json_cycle op_ret:%d"},
    {8,
     TOGETHER,
     {{23, PROP_BOOL, alarm2}},
     "TY_IAS_ZONE_REMOTE_ALARM_B report_dev_dp_json_cycle op_ret:%d"},
    {1, TOGETHER, {{1, PROP_BOOL, alarm1}, {4, PROP_BOOL, tamper}}},
    {9, TOGETHER, {{4, PROP_BOOL, tamper}}},
    {10, TOGETHER, {{1, PROP_ENUM, alarm1}, {25, PROP_BOOL, tamper}}},
    {4, APART, {{1, PROP_ENUM, quiet}, {11, PROP_BITMAP, test}}},
    {3, APART, {{1, PROP_ENUM, quiet}, {6, PROP_ENUM, alarm2}, {5, PROP_BOOL, tamper}}},
    {0, APART, {{1, PROP_ENUM, quiet}, {5, PROP_BOOL, tamper}}},
    {2, APART, {{1, PROP_ENUM, quiet}, {4, PROP_BOOL, tamper}, {11, PROP_BITMAP, test}}},
    {ANY, APART, {{1, PROP_ENUM, quiet}}},
};

constexpr ZONE_S BOSCH_ZONES[] = {
    {0x11, TOGETHER, {{1, PROP_BOOL, alarm1}, {4, PROP_BOOL, tamper}}},
    {0x10, TOGETHER, {{1, PROP_ENUM, quiet}, {5, PROP_BOOL, tamper}}},
    {0x13, TOGETHER, {{1, PROP_ENUM, quiet}, {5, PROP_BOOL, tamper}}},
};

void report_zone(std::span<const ZONE_S> zones, const Z3_INPUT_S& in, uint16_t status) {
    const auto zone = std::ranges::find_if(
        zones, [&](const ZONE_S& z) { return z.subtype == in.subtype() || z.subtype == ANY; });
    if (zone == zones.end()) return;
    DECODING_S d = {in};
    for (const ZONE_DP_S& dp : zone->dps) {
        if (dp.dpid != 0) d.add(dp.dpid, dp.type, dp.of(status));
        if (zone->reports == APART) d.report();
    }
    d.report(zone->failure_log);
}

// --- the commands of sensors

// Subtype 11 says in a third byte which bits are meant.
void sensor_status(DECODING_S& d, BYTES payload) {
    const bool is_extended = d.subtype() == 11;
    if (is_too_short(payload, is_extended ? 3 : 2)) return;
    const auto status = uint16_t(number_of(payload, U16));
    PR_DEBUG("usZoneStatus :0x%02x.\n", status);
    if (!is_extended) return DevDataReport_IasZoneStatus(d, status);
    PR_DEBUG("extend_status:%x.", payload[2]);
    if (payload[2] & 2) d.add(1, PROP_ENUM, bit_clear<1>(status));
    if (payload[2] & 4) d.add(12, PROP_BOOL, tamper(status));
}

// The host enrolls zones by itself.
void enroll_request(DECODING_S&, BYTES) {
    PR_ERR("Waring: don't handle???.\n");
}

constexpr ROW_S SENSOR_COMMANDS[] = {
    own(ZONE, STATUS_CHANGED, sensor_status),
    own(ZONE, ENROLL_REQUEST, enroll_request),
    only(subtype<8>, {0xE002, ANY, U8, 22, PROP_ENUM}),
    only(other_than<8>,
         own(0xE002, ANY,
             [](DECODING_S& d, BYTES) { PR_ERR("No't has match ucTyType:%d", d.subtype()); })),
};

constexpr char STATUS_LOG[] = "usZoneStatus :0x%04x.\n";
constexpr ROW_S AIR_COMMANDS[] = {{ZONE, STATUS_CHANGED, U16, 5, PROP_BOOL, STATUS_LOG, tamper}};

// --- sirens

// One of four values: for 0, up to LOW, up to MIDDLE, and above.
template <int LOW, int MIDDLE, int... VALUES>
NUMBER band(int64_t level) {
    constexpr int BANDS[4] = {VALUES...};
    return BANDS[(level > 0) + (level > LOW) + (level > MIDDLE)];
}

// The DP has "none" last.
NUMBER warning_kind(int64_t two_bits) {
    return (two_bits + 3) % 4;
}

NUMBER warning_mode(int64_t mode) {
    PR_ERR("Heiman handle");
    if (mode <= 3) return warning_kind(mode);
    PR_ERR("Unsupport warning type %d", int(mode));
    return std::nullopt;
}

void siren_colour(DECODING_S& d, BYTES value) {
    PR_DEBUG("Color data:%s", uni_hex_to_ascs(value).c_str());
    colour_as_it_is<24>(d, value);
}

constexpr char TIME_LOG[] = "Warning time = 0x%x.\n";
constexpr char VOLUME_LOG[] = "Vol = 0d%x.\n";
constexpr char SUPPLY_LOG[] = "SUPPLY_STATE = %d.\n";

constexpr ROW_S SIREN[] = {
    {WARNING, 0x0000, U16, 18, PROP_VALUE, TIME_LOG},
    {WARNING, 0x0000, U16, 7, PROP_VALUE},
    {WARNING, 0x0001, U8, 17, PROP_ENUM, "Alarm light = 0x%d.\n", band<30, 60, 0, 1, 2, 3>},
    {WARNING, 0x0002, U8, 5, PROP_ENUM, VOLUME_LOG, band<10, 30, 0, 1, 2, 3>},
    {WARNING, 0x0003, U8, 4, PROP_BOOL, TIME_LOG},
    {WARNING, 0xE000, U8, 16, PROP_BOOL},
    {WARNING, 0xF000, U8, 1, PROP_ENUM, "ucWarningMode = 0x%x.\n", warning_mode},
    {BASIC, 0x0007, U8, 6, PROP_BOOL, SUPPLY_LOG, is_not<6>},
};

constexpr ROW_S LIT_SIREN[] = {
    {WARNING, 0x0002, U8, 5, PROP_ENUM, VOLUME_LOG, band<10, 30, 3, 0, 1, 2>},
    {WARNING, 0x0000, U16, 7, PROP_VALUE, TIME_LOG},
    {WARNING, 0x0004, U8, 8, PROP_BOOL},
    {WARNING, 0xE000, U8, 16, PROP_BOOL},
    {WARNING, 0x0005, U8, 21, PROP_ENUM},
    {WARNING, 0x0006, U8, 26, PROP_ENUM, VOLUME_LOG, band<10, 30, 3, 2, 1, 0>},
    {BASIC, 0x0007, U8, 6, PROP_BOOL, SUPPLY_LOG, is_not<131>},
    {ON_OFF, 0x0000, U8, 22, PROP_BOOL, "Switch light= %d.\n", is_not<0>},
    own(COLOUR, 0xE100, siren_colour),
};

// What sounds goes ahead alone, and then again with the tamper bit.
void DevDataReport_HaIasWdZone(DECODING_S& d, uint16_t status) {
    d.add(1, PROP_ENUM, warning_kind(status & 3));
    d.report();
    d.add(1, PROP_ENUM, warning_kind(status & 3));
}

void siren_status(DECODING_S& d, BYTES payload) {
    if (is_too_short(payload, 2)) return;
    const auto status = uint16_t(number_of(payload, U16));
    PR_DEBUG(STATUS_LOG, status);
    if (d.subtype() == SIREN_WITH_LIGHT)
        DevDataReport_HaIasWdZone(d, status);
    else
        d.add(13, PROP_BOOL, alarm1(status));
    d.add(20, PROP_BOOL, tamper(status));
}

constexpr ROW_S SIREN_COMMANDS[] = {
    own(ZONE, STATUS_CHANGED, siren_status),
    own(ZONE, ENROLL_REQUEST, enroll_request),
};

constexpr ROW_S SIREN_STATE[] = {own(ZONE, 0x0002, siren_status)};

void decode_siren(std::span<const ROW_S> rows, const Z3_INPUT_S& in) {
    const FAMILY_S families[] = {{SIREN_STATE}, {rows}};
    decode(families, in);
}

}  // namespace

void DevDataReport_IasZoneStatus(const Z3_INPUT_S& in, uint16_t status) {
    if (in.subtype() >> 4 == 1) {
        PR_DEBUG("Bosch sensor");
        DevDataReport_BoschIasZone(in, status);
    } else if (in.is_std_dp()) {
        report_zone(STD_ZONES, in, status);
    } else {
        report_zone(PLAIN_ZONES, in, status);
    }
}

void DevDataReport_BoschIasZone(const Z3_INPUT_S& in, uint16_t status) {
    report_zone(BOSCH_ZONES, in, status);
}

void DevDataReport_HaIasZone(const Z3_INPUT_S& in) {
    decode({SENSOR_COMMANDS, UNKNOWN_CLUSTER, UNKNOWN_COMMAND}, in);
}

void DevDataReport_AirQualityZone(const Z3_INPUT_S& in) {
    decode({.rows = AIR_COMMANDS, .id = UNKNOWN_COMMAND}, in);
}

void DevDataReport_HaIasWd(const Z3_INPUT_S& in) {
    if (in.subtype() == SIREN_WITH_LIGHT) return DevDataReport_HaIasWdLight(in);
    decode_siren(in.subtype() == 0 ? std::span<const ROW_S>() : SIREN, in);
}

void DevDataReport_HaIasWdLight(const Z3_INPUT_S& in) {
    decode_siren(LIT_SIREN, in);
}

void DevDataReport_HaIasWdCmd(const Z3_INPUT_S& in) {
    decode({.rows = SIREN_COMMANDS, .id = UNKNOWN_COMMAND}, in);
}
