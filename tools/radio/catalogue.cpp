/*
 * Builds the table of device rows once and completes copies of them. radio_kind hands out a bare
 * row, and radio_complete first adds the clusters that go without saying, then the attributes that
 * USUAL lists for the clusters served. This order matters, because usual_values reads the
 * endpoints' finished server lists. A row's own attributes win over the usual ones, and one
 * without a type removes its usual counterpart. Roles and data points pass through as data.
 */
#include "tools/radio/catalogue.h"

#include <algorithm>
#include <utility>

#include "runtime/bytes.h"
#include "tools/radio/role.h"

namespace {

constexpr uint16_t BASIC = 0x0000, POWER = 0x0001, IDENTIFY = 0x0003, GROUPS = 0x0004,
                   SCENES = 0x0005, ON_OFF = 0x0006, LEVEL = 0x0008, OTA = 0x0019, COLOUR = 0x0300,
                   TEMPERATURE = 0x0402, HUMIDITY = 0x0405, ZONE = 0x0500, METERING = 0x0702,
                   ELECTRICAL = 0x0B04, COVERING = 0x0102, THERMOSTAT = 0x0201, FAN = 0x0202,
                   GREEN_POWER = 0x0021, WARNING = 0x0502, KEYPAD = 0x0501;
// Attribute types of the cluster library. NO_DATA has the same value as the raw type of a data
// point, so a test for it must look at the cluster too.
constexpr uint8_t NO_DATA = 0x00, BOOL = 0x10, MAP8 = 0x18, MAP16 = 0x19, U8 = 0x20, U16 = 0x21,
                  U48 = 0x25, S16 = 0x29, ENUM8 = 0x30, ENUM16 = 0x31, OCTETS = 0x41, TEXT = 0x42,
                  EUI = 0xF0;
// Flags to be joined with a bitwise or. FIXED is merely the absence of the others and can't be
// tested for.
constexpr int FIXED = 0, WRITABLE = 1, REPORTED = 2, HABIT = 4;  // HABIT: only of the maker "_TZ"

struct USUAL_S {
    uint16_t cluster;
    uint16_t id;
    uint8_t type;
    // Sixteen bits do for the whole table. Wider types such as U48 and EUI get zeros above them,
    // see usual_bytes.
    uint16_t value;
    int flags;
};
// The numbers are in the attribute's own unit: 2150 is 21.50 °C, 1800 is 18.00 °C and 30 is 3.0 V.
// A new row reaches each device that serves the cluster, unless the device's own row overrides it
// or HABIT keeps it to one maker.
constexpr USUAL_S USUAL[] = {
    {BASIC, 0x0000, U8, 3, FIXED},                         // version of the cluster library
    {BASIC, 0x0001, U8, 0x45, FIXED},                      // of the firmware
    {BASIC, 0xFFC1, U8, 1, WRITABLE | HABIT},              // safe mode
    {BASIC, 0xFFDE, U8, 0, WRITABLE | HABIT},              // power to send with
    {BASIC, 0xFFFE, ENUM8, 0, HABIT},                      // a reset is under way
    {POWER, 0x0020, U8, 30, REPORTED},                     // 0.1 V
    {POWER, 0x0021, U8, 200, REPORTED},                    // half percents
    {IDENTIFY, 0x0000, U16, 0, WRITABLE},                  // seconds left
    {GROUPS, 0x0000, MAP8, 0, FIXED},                      // it keeps no names
    {SCENES, 0x0004, MAP8, 0, FIXED},                      // nor here
    {ON_OFF, 0x0000, BOOL, 0, REPORTED},                   // on
    {ON_OFF, 0x4001, U16, 0, WRITABLE | REPORTED},         // time until it goes off
    {ON_OFF, 0x4002, U16, 0, WRITABLE},                    // 0.1 s to stay off
    {LEVEL, 0x0000, U8, 254, REPORTED},                    // brightness
    {COVERING, 0x0008, U8, 0, REPORTED},                   // percent closed
    {COVERING, 0xF000, ENUM8, 1, REPORTED | HABIT},        // last told to 0 open, 1 stop, 2 close
    {THERMOSTAT, 0x0012, S16, 1800, WRITABLE | REPORTED},  // heats up to 0.01 °C
    {THERMOSTAT, 0x001C, ENUM8, 4, WRITABLE | REPORTED},   // 3 cools, 4 heats
    {FAN, 0x0000, ENUM8, 5, WRITABLE | REPORTED},          // 1 low to 3 high, 5 automatic
    {COLOUR, 0x0000, U8, 0, REPORTED},                     // hue
    {COLOUR, 0x0001, U8, 0, REPORTED},                     // saturation
    {COLOUR, 0x0007, U16, 250, REPORTED},                  // mireds
    {COLOUR, 0x0008, ENUM8, 2, FIXED},                     // which of them count
    {COLOUR, 0x400B, U16, 153, FIXED},                     // the coldest
    {COLOUR, 0x400C, U16, 500, FIXED},                     // the warmest
    {TEMPERATURE, 0x0000, S16, 2150, REPORTED},            // 0.01 °C
    {HUMIDITY, 0x0000, U16, 4500, REPORTED},               // 0.01 %
    {ZONE, 0x0000, ENUM8, 0, FIXED},                       // enrolled
    {ZONE, 0x0001, ENUM16, 0x0015, FIXED},                 // a contact
    {ZONE, 0x0002, MAP16, 0, FIXED},                       // 1 open or in alarm, 4 tampered with
    {ZONE, 0x0010, EUI, 0, WRITABLE},                      // whom it tells
    {ZONE, 0x0011, U8, 0xFF, FIXED},                       // its number there
    {METERING, 0x0000, U48, 0, REPORTED},                  // 0.01 kWh
    {ELECTRICAL, 0x0505, U16, 230, REPORTED},              // V
    {ELECTRICAL, 0x0508, U16, 0, REPORTED},                // mA
    {ELECTRICAL, 0x050B, S16, 0, REPORTED},                // W
    {ELECTRICAL, 0x0603, U16, 1, FIXED},                   // what divides the next
    {ELECTRICAL, 0x0802, S16, 16, FIXED},                  // A at most
};

// Data points sit on endpoint 1 and keep the defaults, writable and reported. radio_complete later
// clears the second.
RADIO_VALUE_S dp(uint16_t id, uint8_t type, RADIO_BYTES bytes) {
    return {{RADIO_DP_CLUSTER, id}, type, std::move(bytes)};
}

// Has the same address as the usual zone type on endpoint 1 and so replaces it. 0x000D becomes the
// bytes 0D 00. It is neither writable nor reported, like the usual one.
RADIO_VALUE_S zone_type(uint16_t type) {
    return {{ZONE, 0x0001}, ENUM16, ByteWriter().le16(type).take(), false, false};
}

// The role is kept by name, so the row stays plain data that can be copied and compared with the
// name in a RADIO_ROLE_S.
RADIO_DEVICE_S with_role(const RADIO_ROLE_S& role, RADIO_DEVICE_S row) {
    row.role = role.name;
    return row;
}

// The locks are alike but for names and role: asleep most of the time, with the data point cluster
// as the one server on endpoint 1.
RADIO_DEVICE_S lock(const char* kind, const char* maker, const char* model,
                    const RADIO_ROLE_S& role = RADIO_LOCK) {
    return with_role(role, {kind, maker, model, true, {{1, 0x000A, {RADIO_DP_CLUSTER}}}});
}

// An endpoint reads as number, device id, servers, clients and profile; an attribute as address,
// type, bytes, writable and reported. Bytes of numbers stand least significant first: E8 03 is
// 1000, and 94 11 is 4500, or 45.00 %. Only what differs from the usual is listed, so most rows
// end after their endpoints.
std::vector<RADIO_DEVICE_S> make_catalogue() {
    constexpr bool MAINS = false, SLEEPY = true;
    return {
        {"light", "_TZ18_homelight0000001", "TS0001", MAINS, {{1, 0x0100, {ON_OFF}}}},
        {"switch",
         "_TZ18_homeswitch000001",
         "TS0002",
         MAINS,
         {{1, 0x0100, {ON_OFF}}, {2, 0x0100, {ON_OFF}}}},
        {"plug",
         "_TZ18_homeplug00000001",
         "TS0121",
         MAINS,
         {{1, 0x0051, {ON_OFF, METERING, ELECTRICAL}}}},
        {"door", "_TZ18_homedoor00000001", "TS0203", SLEEPY, {{1, 0x0402, {POWER, ZONE}}}},
        {"thermometer",
         "_TZ18_hometemp00000001",
         "TS0201",
         SLEEPY,
         {{1, 0x0302, {POWER, TEMPERATURE, HUMIDITY}}}},
        {"colour", "Home Lights", "RGBW1", MAINS, {{1, 0x010D, {ON_OFF, LEVEL, COLOUR}}}},
        {"module",
         "_TZ40_homedps000000001",
         "TS0001",
         MAINS,
         {{1, 0x0100, {RADIO_DP_CLUSTER}}},
         {dp(1, 1, {0}), dp(2, 2, {0, 0, 0, 0}), dp(3, 3, {'n', 'e', 'w'}), dp(4, 4, {0}),
          dp(5, 5, {0, 0, 0, 0}), dp(6, 0, {})}},
        {"motion",
         "_TZ18_homemotion000001",
         "TS0202",
         SLEEPY,
         {{1, 0x0402, {POWER, ZONE}}},
         {zone_type(0x000D)}},
        {"smoke",
         "_TZ18_homesmoke0000001",
         "TS0205",
         SLEEPY,
         {{1, 0x0402, {POWER, ZONE}}},
         {zone_type(0x0028)}},
        {"valve", "_TZ18_homevalve0000001", "TS0049", SLEEPY, {{1, 0x0000, {POWER, ON_OFF}}}},
        {"bulb",
         "_TZ18_homebulb00000001",
         "TS0505B",
         MAINS,
         {{1, 0x010D, {ON_OFF, LEVEL, COLOUR}}},
         {{{LEVEL, 0xF000}, U16, {0xE8, 0x03}},           // brightness, 0 to 1000
          {{COLOUR, 0x0007}, NO_DATA, {}},                // it has no mireds
          {{COLOUR, 0xE000}, U16, {0, 0}},                // colour temperature, 0 to 1000
          {{COLOUR, 0xE100}, U48, {0, 0, 0, 0, 0, 0}},    // hue, saturation, value
          {{COLOUR, 0xF000}, ENUM8, {0}},                 // work mode
          {{COLOUR, 0xF102}, OCTETS, {0}, false, false},  // all of these
          {{COLOUR, 0xF003}, OCTETS, {10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}}},  // scene
        {"dimmer2",
         "_TZ18_homedimm20000001",
         "TS110E",
         MAINS,
         {{1, 0x0101, {ON_OFF, LEVEL}}, {2, 0x0101, {ON_OFF, LEVEL}}},
         {{{LEVEL, 0xF000, 1}, U16, {0xE8, 0x03}}, {{LEVEL, 0xF000, 2}, U16, {0xE8, 0x03}}}},
        {"curtain",
         "_TZ18_homeblind0000001",
         "TS130F",
         MAINS,
         {{1, 0x0202, {COVERING}}, {2, 0x0202, {COVERING}}}},
        // No gateway knows it without a translation file. It tells nothing unasked.
        {"mister",
         "Home Works",
         "MIST1",
         MAINS,
         {{1, 0x0FF0, {ON_OFF, LEVEL, HUMIDITY}}},
         {{{ON_OFF, 0x0000}, BOOL, {0}, false, false},
          {{ON_OFF, 0x4001}, U16, {0, 0}, true, false},
          {{LEVEL, 0x0000}, U8, {254}, false, false},
          {{LEVEL, 0x0010}, U16, {0, 0}, true, false},               // 0.1 s to come on
          {{LEVEL, 0x4000, 1, 0xABCD}, ENUM8, {0x10}, true, false},  // 0x10 steady, 0x83 pulse
          {{HUMIDITY, 0x0000}, U16, {0x94, 0x11}, false, false}}},
        {"thermostat",
         "_TZ18_homeheat00000001",
         "TS0305",
         MAINS,
         {{1, 0x0301, {ON_OFF, THERMOSTAT, FAN}}}},
        {"relay", "Home Lights", "REL1", MAINS, {{1, 0x0100, {ON_OFF}}}},
        {"bare",
         "Home Lights",
         "RGBW2",
         MAINS,
         {{1, 0x010D, {ON_OFF, LEVEL, COLOUR}}},
         {{{BASIC, 0x0001}, NO_DATA, {}}}},
        {"proxy",
         "Home Lights",
         "RGBW3",
         MAINS,
         {{242, 0x0061, {}, {GREEN_POWER}, RADIO_GREEN_POWER_PROFILE},
          {1, 0x010D, {ON_OFF, LEVEL, COLOUR}}}},
        {"xy",  // knows colours by these alone
         "Home Lights",
         "RGBW4",
         MAINS,
         {{1, 0x010D, {ON_OFF, LEVEL, COLOUR}}},
         {{{COLOUR, 0x0000}, NO_DATA, {}},
          {{COLOUR, 0x0001}, NO_DATA, {}},
          {{COLOUR, 0x0003}, U16, {0, 0x50}},
          {{COLOUR, 0x0004}, U16, {0, 0x54}}}},
        {"siren",
         "_TZ18_homesiren0000001",
         "TS0219",
         MAINS,
         {{1, 0x0403, {ZONE, WARNING}}},
         {zone_type(0x0225)}},
        {"button",
         "_TZ18_homebutton000001",
         "TS0042",
         SLEEPY,
         {{1, 0x0000, {POWER}, {ON_OFF}}, {2, 0x0000, {POWER}, {ON_OFF}}}},
        {"panel",
         "_TZ18_homescenes000001",
         "TS0022",
         MAINS,
         {{1, 0x0004, {}, {ON_OFF}}, {2, 0x0004, {}, {ON_OFF}}}},
        {"keypad", "_TZ18_homekeypad000001", "TS0215A", SLEEPY, {{1, 0x0401, {POWER}, {KEYPAD}}}},
        {"garage",  // names a plug's device id, and moves a door
         "_TZ40_homegarage000001",
         "TS0601",
         MAINS,
         {{1, 0x0051, {RADIO_DP_CLUSTER}}},
         {dp(1, 1, {0}), dp(3, 1, {0})}},
        {"fob",  // a button that speaks in data points
         "_TZ40_homefob000000001",
         "TS0001",
         SLEEPY,
         {{1, 0x0100, {RADIO_DP_CLUSTER}}},
         {dp(1, 4, {0})}},
        lock("lock", "_TZC3_homelock00000001", "TY0A01"),
        lock("fingerlock", "_TZ43_homefinger000001", "TY0A02"),
        lock("authlock", "_TZ432_homeauth00000001", "TY0A01", RADIO_AUTH_LOCK),
        with_role(RADIO_MCU, {"mcu",
                              "_TZC284_homemcu000000001",
                              "TS0001",
                              MAINS,
                              {{1, 0x0100, {RADIO_DP_CLUSTER, RADIO_BLOCK_CLUSTER}}},
                              {dp(1, 1, {0}), dp(2, 2, {0, 0, 0, 0}), dp(6, 0, {})}}),
        with_role(RADIO_BRIDGE, {"bridge",
                                 "_TZ42_homebridge000001",
                                 "TS0603",
                                 MAINS,
                                 {{1, 0x0301, {RADIO_DP_CLUSTER}}},
                                 {dp(1, 1, {1})}}),
        with_role(RADIO_BLASTER, {"blaster",
                                  "_TZ108_homeblaster00001",
                                  "TS1201",
                                  MAINS,
                                  {{1, 0xF000, {RADIO_INFRARED_CLUSTER, RADIO_BLOCK_CLUSTER}}}}),
        {.kind = "rocker",
         .green_power =
             {0x01020304,
              ByteWriter().u8(0x10).text("rocker01").u8(1).text("VOZI01").u8(0x70).take()}},
    };
}

// Removing the clusters first keeps each from standing twice when a row already names it. The
// given order is kept: {ON_OFF} becomes GROUPS, SCENES, ON_OFF, and after the second call BASIC,
// IDENTIFY, GROUPS, SCENES, ON_OFF.
void put_in_front(std::vector<uint16_t>& clusters, std::initializer_list<uint16_t> more) {
    for (const uint16_t cluster : more) std::erase(clusters, cluster);
    clusters.insert(clusters.begin(), more);
}

// Widens the value to eight bytes, enough for the longest type in USUAL, and lets the type decide
// how many are taken. 2150 as S16 gives 66 08. A text would take its first byte for a length,
// which is why add_names builds those by hand.
RADIO_BYTES usual_bytes(const USUAL_S& usual) {
    const RADIO_BYTES widest = ByteWriter().le(usual.value, 8).take();
    ByteReader in(widest);
    return radio_zcl_value(in, usual.type);
}

// These values depend on the row, so they can't stand in USUAL. None is writable or reported.
void add_names(std::vector<RADIO_VALUE_S>& values, const RADIO_DEVICE_S& row, uint8_t endpoint) {
    constexpr uint8_t FROM_MAINS = 1, FROM_BATTERY = 3;
    const auto add = [&](uint16_t id, uint8_t type, RADIO_BYTES bytes) {
        values.push_back({{BASIC, id, endpoint}, type, std::move(bytes), false, false});
    };
    // A text carries its length in one byte in front, so a name must fit that: "Home Lights"
    // begins with 0B.
    add(0x0004, TEXT, ByteWriter().u8(uint8_t(row.maker.size())).text(row.maker).take());
    add(0x0005, TEXT, ByteWriter().u8(uint8_t(row.model.size())).text(row.model).take());
    add(0x0007, ENUM8, {row.sleepy ? FROM_BATTERY : FROM_MAINS});
}

// Goes through the endpoints one by one, so a switch with ON_OFF on endpoints 1 and 2 gets two
// separate values. The server lists must be complete by now, or Basic, Groups and Scenes would
// bring nothing.
std::vector<RADIO_VALUE_S> usual_values(const RADIO_DEVICE_S& row) {
    std::vector<RADIO_VALUE_S> values;
    for (const RADIO_ENDPOINT_S& endpoint : row.endpoints) {
        if (std::ranges::count(endpoint.servers, BASIC)) add_names(values, row, endpoint.number);
        for (const USUAL_S& usual : USUAL) {
            if (!std::ranges::count(endpoint.servers, usual.cluster)) continue;
            // Another maker's device must not show these attributes at all, so they are left out
            // and not merely set to zero.
            if (usual.flags & HABIT && !radio_has_habits(row)) continue;
            values.push_back({{usual.cluster, usual.id, endpoint.number},
                              usual.type,
                              usual_bytes(usual),
                              bool(usual.flags & WRITABLE),
                              bool(usual.flags & REPORTED)});
        }
    }
    return values;
}

}  // namespace

std::span<const RADIO_DEVICE_S> radio_catalogue() {
    // Built on the first call and never deleted, so spans and references to the rows stay valid
    // until the program ends, even while other static objects are destroyed.
    static const auto* catalogue = new std::vector(make_catalogue());
    return *catalogue;
}

// The row comes as written, without the usual clusters and attributes; pass it to radio_complete
// after changing it. An unknown kind gives nullopt.
std::optional<RADIO_DEVICE_S> radio_kind(std::string_view kind) {
    for (const RADIO_DEVICE_S& row : radio_catalogue())
        if (row.kind == kind) return row;
    return std::nullopt;
}

// Run it once per row. It erases the markers without a type at the end, so a second run on the
// bulb would bring back the mireds that the first one kept away. A row without endpoints, such as
// the rocker, gains nothing.
RADIO_DEVICE_S radio_complete(RADIO_DEVICE_S row) {
    bool is_first = true;
    for (auto& endpoint : row.endpoints) {
        // Skipped before is_first is used up. The proxy lists endpoint 242 ahead of 1, and Basic
        // must still land on 1.
        if (endpoint.profile == RADIO_GREEN_POWER_PROFILE) continue;
        if (!row.sleepy) put_in_front(endpoint.servers, {GROUPS, SCENES});
        // exchange gives true for the first ordinary endpoint and false from then on, so Basic,
        // Identify and the OTA client are added once.
        if (!std::exchange(is_first, false)) continue;
        put_in_front(endpoint.servers, {BASIC, IDENTIFY});
        put_in_front(endpoint.clients, {OTA});
    }

    for (RADIO_VALUE_S& own : row.attributes)
        if (own.at.cluster == RADIO_DP_CLUSTER) own.reported = false;  // DPs have their own frames
    // The whole address is compared, with endpoint and maker code. An own value on endpoint 1 does
    // not displace the usual one on endpoint 2, and one under a maker code displaces none.
    for (const RADIO_VALUE_S& usual : usual_values(row))
        if (!std::ranges::count(row.attributes, usual.at, &RADIO_VALUE_S::at))
            row.attributes.push_back(usual);
    // Must follow the merge, since the markers have to be there to hold back the usual values. A
    // data point of type 0 is a raw one and stays.
    std::erase_if(row.attributes, [](const RADIO_VALUE_S& value) {
        return value.type == NO_DATA && value.at.cluster != RADIO_DP_CLUSTER;
    });
    return row;
}

bool radio_has_habits(const RADIO_DEVICE_S& row) {
    return row.maker.starts_with("_TZ");
}
