// From data points to frames: one walk, over tables whose rows are plain data.
//
//   constexpr ROW_S PLUG_ROWS[] = {
//       on_off({1, 8}),                          // DPs 1 to 8
//       attr(27, ON_OFF, 0x8002, ENUM8),         // Write Attributes
//       command(45, 0xE001, 0xE4, UINT8),        // the value is the payload
//       own(66, something_odd),
//   };
//   constexpr TABLE_S PLUG = {.rows = PLUG_ROWS, .label = "plug"};
//   return encode(PLUG, uddd, cmd, frame);
//
// Rows hold no conditions. A subtype has rows of its own that are searched before
// the common ones, and what is odd is a function.
//
// DPs are built and sent one by one, in the caller's thread, which sleeps after
// each frame. A refused DP ends the command with its code: -1 as a rule, -4 for a
// wrong type. After a frame that can't be sent the others still go, and the result
// is -1. What was sent stays sent. A number that doesn't fit its field is refused,
// never cut; one that is scaled counts as the nearest end of its scale.
#pragma once

#include <algorithm>
#include <array>
#include <climits>
#include <span>

#include "rori_z3/clusters.h"
#include "rori_z3/z3_cmd.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace encoder {

constexpr uint16_t ON_OFF = Z3_CLUSTER_ON_OFF, LEVEL = Z3_CLUSTER_LEVEL, COLOUR = Z3_CLUSTER_COLOUR;
constexpr uint8_t OFF = 0x00, ON = 0x01, TOGGLE = 0x02, ON_WITH_TIMED_OFF = 0x42;
constexpr uint8_t MOVE_TO_LEVEL = 0x00, MOVE_TO_LEVEL_AND_SWITCH = 0x04, MOVE_TO_TEMPERATURE = 0x0A;
constexpr size_t PAYLOAD_MAX = 128;

// --- How a number is written

struct FIELD_S {
    uint8_t zcl_type;
    uint8_t size;
    int32_t min, max;
    bool big_endian = false;
};
constexpr FIELD_S BOOL = {0x10, 1, 0, 1};
constexpr FIELD_S BITMAP8 = {0x18, 1, 0, 0xFF};
constexpr FIELD_S UINT8 = {0x20, 1, 0, 0xFF};
constexpr FIELD_S UINT16 = {0x21, 2, 0, 0xFFFF};
constexpr FIELD_S UINT32 = {0x23, 4, 0, INT32_MAX};  // no DP holds more
constexpr FIELD_S INT16 = {0x29, 2, INT16_MIN, INT16_MAX};
constexpr FIELD_S INT32 = {0x2B, 4, INT32_MIN, INT32_MAX};
constexpr FIELD_S ENUM8 = {0x30, 1, 0, 0xFF};
constexpr FIELD_S UINT16_BE = {0x21, 2, 0, 0xFFFF, true};
constexpr FIELD_S UINT24_BE = {0x22, 3, 0, 0xFFFFFF, true};
constexpr FIELD_S UINT32_BE = {0x23, 4, 0, INT32_MAX, true};

bool fits(int64_t number, const FIELD_S& field);  // logs when it doesn't

// --- What a row wants of its DP

enum class TELLS_E { dpid, type, subtype, uddd };
struct REFUSAL_S {
    const char* text;  // logged as an error; null: nothing
    int code;          // 0: the DP is skipped
    TELLS_E tells = TELLS_E::dpid;
};
inline constexpr char UNKNOWN_DP_TEXT[] = "Don't support dpid:%d.\n";
inline constexpr char INVALID_DP_TEXT[] = "Dp id is invalid, dpid = %d.\n";
inline constexpr char WRONG_TYPE_TEXT[] = "the dp don't support the value type %d!\n";
inline constexpr char RANGE_TEXT[] = "the value %d is not be between %d and %d!\n";
constexpr REFUSAL_S SKIP = {nullptr, 0};
constexpr REFUSAL_S UNKNOWN_DP = {UNKNOWN_DP_TEXT, OPRT_COM_ERROR};
constexpr REFUSAL_S UNKNOWN_RAW_DP = {"unsupport this raw dp[%d]", OPRT_COM_ERROR};
constexpr REFUSAL_S WRONG_TYPE = {WRONG_TYPE_TEXT, OPRT_NOT_SUPPORTED, TELLS_E::type};

constexpr unsigned IS_BOOL = 1 << PROP_BOOL, IS_VALUE = 1 << PROP_VALUE, IS_STRING = 1 << PROP_STR,
                   IS_ENUM = 1 << PROP_ENUM, IS_BITMAP = 1 << PROP_BITMAP;
struct NEED_S {
    unsigned types;  // none: every DP is refused
    REFUSAL_S refusal = WRONG_TYPE;
    int32_t min = INT32_MIN, max = INT32_MAX;  // before the conversion; outside: -1
    const char* range_text = RANGE_TEXT;
};
inline constexpr NEED_S A_NUMBER = {IS_BOOL | IS_VALUE | IS_ENUM | IS_BITMAP};
inline constexpr NEED_S A_BOOL = {IS_BOOL}, AN_ENUM = {IS_ENUM}, A_STRING = {IS_STRING};
template <int32_t MAX>
inline constexpr NEED_S ENUM_UP_TO = {IS_ENUM, WRONG_TYPE, 0, MAX};
template <int32_t MIN, int32_t MAX>
inline constexpr NEED_S VALUE_IN = {IS_VALUE, WRONG_TYPE, MIN, MAX};
inline constexpr NEED_S SKIPPED = {0, SKIP};

// --- Conversions

using CONVERT = int64_t (*)(int32_t);

constexpr int64_t on_off_or_toggle(int32_t value) {
    return value == 0 || value == 1 ? value : TOGGLE;
}
constexpr int64_t is_one(int32_t value) {
    return value == 1;
}
constexpr int64_t is_not_zero(int32_t value) {
    return value != 0;
}
constexpr int64_t negated(int32_t value) {
    return value == 0;
}
template <int FACTOR>
constexpr int64_t times(int32_t value) {
    return int64_t{value} * FACTOR;
}
template <int OFFSET>
constexpr int64_t plus(int32_t value) {
    return int64_t{value} + OFFSET;
}
// The entry with that index; the last one for any other value.
template <int... ENTRIES>
constexpr int64_t one_of(int32_t index) {
    constexpr std::array LIST = {ENTRIES...};
    return uint32_t(index) < LIST.size() ? LIST[size_t(index)] : LIST.back();
}
// One of zcl_scale.h.
template <auto SCALE>
constexpr int64_t scaled(int32_t value) {
    return SCALE(value);
}

// --- Rows

struct IDS_S {  // 7, or {1, 8} for 1 to 8, or any_of(1, 7, 104)
    constexpr IDS_S(uint8_t id) : IDS_S(id, id) {}
    constexpr IDS_S(uint8_t from, uint8_t to) : first(from), last(to) {}
    bool has(uint8_t id) const {
        return (id >= first && id <= last) || (id != 0 && std::ranges::count(more, id));
    }

    uint8_t first, last;
    std::array<uint8_t, 3> more = {};  // 0: none
};
constexpr IDS_S any_of(uint8_t a, uint8_t b, uint8_t c = 0, uint8_t d = 0) {
    IDS_S ids = a;
    ids.more = {b, c, d};
    return ids;
}

struct OPTIONS_S {
    CONVERT convert = nullptr;
    const NEED_S* need = &A_NUMBER;
    uint8_t endpoint = 0;          // directly to this one; 0: the table's way
    uint8_t transition = 0;        // of a move, in tenths of a second
    bool in_scene = true;          // a table that books by row books this one
    const char* log = nullptr;     // for the debug log; gets the value
    const char* failed = nullptr;  // in place of the table's text
};

struct ENCODING_S;
using RUN = int (*)(ENCODING_S&);  // 0, or the code of a refusal

struct ROW_S {
    IDS_S ids;
    RUN run;
    OPTIONS_S options = {};
    uint16_t cluster = 0;
    uint16_t id = 0;  // of the attribute or the command
    FIELD_S field = UINT8;
    bool is_raw = false;  // a raw and an object row may share a DP id

    // The same row for a function that does something before or after its usual work.
    constexpr ROW_S through(RUN wrapper) const {
        return {ids, wrapper, options, cluster, id, field, is_raw};
    }
};
using ROWS = std::span<const ROW_S>;

int run_attr(ENCODING_S& enc);
int run_command(ENCODING_S& enc);
int run_choice(ENCODING_S& enc);
int run_on_off(ENCODING_S& enc);
int run_move(ENCODING_S& enc);
int run_countdown(ENCODING_S& enc);
int run_countdown_or_query(ENCODING_S& enc);
int run_countdown_query(ENCODING_S& enc);
int run_text(ENCODING_S& enc);
int run_raw(ENCODING_S& enc);

constexpr ROW_S own(IDS_S ids, RUN run, OPTIONS_S options = {}) {
    return {ids, run, options};
}
constexpr ROW_S own_raw(IDS_S ids, RUN run, OPTIONS_S options = {}) {
    return {.ids = ids, .run = run, .options = options, .is_raw = true};
}
// No frame; `need` takes no type, and says what is logged and returned.
constexpr ROW_S refuse(IDS_S ids, const NEED_S& need) {
    return {ids, nullptr, {.need = &need}};
}
constexpr ROW_S attr(IDS_S ids, uint16_t cluster, uint16_t attribute, FIELD_S field,
                     OPTIONS_S options = {}) {
    return {ids, run_attr, options, cluster, attribute, field};
}
constexpr ROW_S command(IDS_S ids, uint16_t cluster, uint8_t id, FIELD_S field,
                        OPTIONS_S options = {}) {
    return {ids, run_command, options, cluster, id, field};
}
// A command whose payload is the number and a transition time.
constexpr ROW_S move(IDS_S ids, uint16_t cluster, uint8_t id, FIELD_S field,
                     OPTIONS_S options = {}) {
    return {ids, run_move, options, cluster, id, field};
}
// The number is the id of a command without a payload.
constexpr ROW_S choice(IDS_S ids, uint16_t cluster, OPTIONS_S options = {}) {
    return {ids, run_choice, options, cluster};
}
constexpr ROW_S on_off(IDS_S ids, OPTIONS_S options = {}) {
    return {ids, run_on_off, options, ON_OFF};
}
// Seconds, in both fields of On With Timed Off.
constexpr ROW_S countdown(IDS_S ids, OPTIONS_S options = {}) {
    return {ids, run_countdown, options};
}
constexpr int32_t COUNTDOWN_QUERY = 43201;  // asks how much is left
constexpr ROW_S countdown_or_query(IDS_S ids) {
    return {ids, run_countdown_or_query};
}
// A command whose payload is the string; an empty one sends nothing.
constexpr ROW_S text(IDS_S ids, uint16_t cluster, uint8_t id, const NEED_S& need) {
    return {ids, run_text, {.need = &need}, cluster, id};
}
constexpr ROW_S raw(IDS_S ids, uint16_t cluster, uint8_t id) {
    return {.ids = ids, .run = run_raw, .cluster = cluster, .id = id, .is_raw = true};
}

// --- Tables

enum class WAY_E {
    by_dp,   // to the DP's endpoint in models/endpoints.h, or to that endpoint's group
    direct,  // to endpoint 1
};
// What a scene command books, see groups/scene_list.h.
enum class SCENE_E {
    none,
    endpoint_1,  // before the first frame
    by_row,      // where the frames went, when all did; 8 DPs at most
};

struct SUBTYPE_ROWS_S {
    uint8_t subtype;  // may stand more than once
    ROWS rows;
};

struct TABLE_S {
    ROWS rows;
    std::span<const SUBTYPE_ROWS_S> subtypes = {};
    WAY_E way = WAY_E::by_dp;
    SCENE_E scene = SCENE_E::by_row;
    const char* entry = nullptr;                       // for the debug log: at the start,
    const char* trace = nullptr;                       // with each DP's id,
    const char* label = nullptr;                       // and with each frame
    const char* failed = "call msg send api failed.";  // gets the result of the send
    REFUSAL_S unknown = UNKNOWN_DP;
    REFUSAL_S unknown_raw = UNKNOWN_RAW_DP;
};

int encode(const TABLE_S& table, uint32_t uddd, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& to);

// For the entries that do without the walk.
int book_endpoint_1(const Z3_CMD_S& cmd);  // nothing unless it is a scene command
bool is_too_long(size_t payload_bytes);    // logs when it is
void address_group(TY_APS_FRAME_S& frame, uint16_t group_id);

// --- For rows that are functions

// One DP on its way. The senders give 0 or the code of a refusal; a failed send is
// no refusal, and shows in `failure`.
struct ENCODING_S {
    const TABLE_S& table;
    const ROW_S& row;
    uint32_t uddd;
    const Z3_CMD_S& cmd;
    const OBJ_DP_S& dp;                 // of a raw DP only the id
    TY_APS_FRAME_S to;                  // a copy: a row may address its frames otherwise
    uint8_t endpoint;                   // 0: by DP
    int failure = 0;                    // the first
    std::vector<uint8_t> reached = {};  // endpoints

    uint8_t subtype() const { return rori_z3_uddd_subtype(uddd); }
    std::string dev_id() const { return zb_eui64_text(to.eui64); }
    int64_t number() const;  // after the row's conversion

    int send(uint16_t cluster, uint8_t cmd_type, uint8_t cmd_id, std::vector<uint8_t> payload);
    int command(uint16_t cluster, uint8_t cmd_id, std::vector<uint8_t> payload = {}) {
        return send(cluster, Z3_CMD_CLUSTER, cmd_id, std::move(payload));
    }
    // The payload is `head`, the number and `tail`.
    int command(uint16_t cluster, uint8_t cmd_id, const FIELD_S& field, int64_t value,
                const std::vector<uint8_t>& head = {}, const std::vector<uint8_t>& tail = {});
    int write(uint16_t cluster, uint16_t attribute, const FIELD_S& field, int64_t value);
    int sent(int result);     // of what another module has sent for this DP
    int report_back() const;  // an enum that the device knows nothing of; the report's result
    int refuse(const REFUSAL_S& refusal) const;
};

}  // namespace encoder
