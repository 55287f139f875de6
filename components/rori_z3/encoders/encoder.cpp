/*
 * Turns the DPs of a command into ZCL frames by way of a table of rows, and sends each frame as
 * soon as it is built. encode() passes a raw command to encode_raw() and the DPs of an object
 * command in turn to encode_object(); both find a row, and run_row() calls its function with an
 * ENCODING_S made for that DP. The row functions shape a payload for ENCODING_S::send(). A refusal
 * comes back as a return value and stops the walk, while a failed send is kept in `failure` and
 * lets later DPs go. WALK_S gathers the first failure and the endpoints reached, from which a
 * scene is booked at the end.
 */
#include "rori_z3/encoders/encoder.h"

#include <algorithm>

#include "rori_z3/groups/scene_list.h"
#include "rori_z3/host_link.h"
#include "rori_z3/models/endpoints.h"
#include "rori_z3/payload_log.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/bytes.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace encoder {
namespace {

constexpr size_t SCENE_DPS_MAX = 8;
constexpr uint16_t ON_TIME = 0x4001, OFF_WAIT_TIME = 0x4002;

// What the DPs of one command have come to.
struct WALK_S {
    const TABLE_S& table;
    uint32_t uddd;
    const Z3_CMD_S& cmd;
    const TY_APS_FRAME_S& to;
    int failure = 0;
    std::vector<uint8_t> endpoints = {};  // for the scene
};

int refuse_dp(const REFUSAL_S& refusal, uint32_t uddd, const OBJ_DP_S& dp) {
    // The enum's value is the index, so the order here must follow TELLS_E.
    const uint32_t told[] = {dp.dpid, dp.type, rori_z3_uddd_subtype(uddd), uddd};  // by TELLS_E
    if (refusal.text) PR_ERR(refusal.text, told[size_t(refusal.tells)]);
    // Code 0, as in SKIP, looks like success to the walk, which goes on with the next DP.
    return refusal.code;
}

bool is_within(int64_t number, int32_t min, int32_t max, const char* text) {
    if (number >= min && number <= max) return true;
    // The log text takes ints, so a wide number is shown as the nearest int: 3000000000 as
    // 2147483647.
    PR_ERR(text, int(std::clamp<int64_t>(number, INT_MIN, INT_MAX)), min, max);
    return false;
}

// Writes field.size bytes and checks nothing. Callers must have asked fits() first, or high bytes
// would be lost.
ByteWriter& put(ByteWriter& out, const FIELD_S& field, int64_t number) {
    return field.big_endian ? out.be(uint64_t(number), field.size)
                            : out.le(uint64_t(number), field.size);
}

// The first match wins. A subtype without a row for this DP falls through to its later entries and
// then to the common rows. Raw commands match raw rows only.
const ROW_S* find_row(const WALK_S& walk, uint8_t dpid) {
    const auto find_in = [&](ROWS rows) -> const ROW_S* {
        for (const ROW_S& row : rows)
            if (row.is_raw == bool(walk.cmd.raw) && row.ids.has(dpid)) return &row;
        return nullptr;
    };
    for (const SUBTYPE_ROWS_S& special : walk.table.subtypes)
        if (special.subtype == rori_z3_uddd_subtype(walk.uddd))
            if (const ROW_S* row = find_in(special.rows)) return row;
    return find_in(walk.table.rows);
}

int run_row(WALK_S& walk, const ROW_S& row, const OBJ_DP_S& dp) {
    uint8_t endpoint = row.options.endpoint;
    // An endpoint named in the row wins. By DP it stays 0, which makes send() leave the choice to
    // rori_z3_grp_ctrl_send().
    if (endpoint == 0 && walk.table.way == WAY_E::direct) endpoint = 1;
    // `to` is copied for each DP, so a row that readdresses its frames doesn't affect the next
    // one.
    ENCODING_S enc = {walk.table, row, walk.uddd, walk.cmd, dp, walk.to, endpoint};
    const int ret = row.run(enc);
    if (walk.failure == 0) walk.failure = enc.failure;
    if (row.options.in_scene)
        walk.endpoints.insert(walk.endpoints.end(), enc.reached.begin(), enc.reached.end());
    return ret;
}

int encode_object(WALK_S& walk, const OBJ_DP_S& dp) {
    if (walk.table.trace) PR_DEBUG(walk.table.trace, dp.dpid);
    const ROW_S* row = find_row(walk, dp.dpid);
    if (!row) return refuse_dp(walk.table.unknown, walk.uddd, dp);
    const NEED_S& need = *row->options.need;
    // The comparison comes first because a shift by an unchecked type could exceed the width of
    // the mask. Rows made by refuse() have no function; their empty mask must end them here,
    // before run_row() would call null.
    if (dp.type > PROP_ARRAY || !(need.types >> dp.type & 1))
        return refuse_dp(need.refusal, walk.uddd, dp);
    if (!is_within(dp_number(dp), need.min, need.max, need.range_text)) return OPRT_COM_ERROR;
    if (row->options.log) PR_DEBUG(row->options.log, dp_number(dp));
    return run_row(walk, *row, dp);
}

int encode_raw(WALK_S& walk) {
    if (is_too_long(walk.cmd.raw->data.size())) return OPRT_COM_ERROR;
    PR_DEBUG("RAW_DATA_TYPE");
    const OBJ_DP_S dp = {walk.cmd.raw->dpid};
    const ROW_S* row = find_row(walk, dp.dpid);
    if (!row) return refuse_dp(walk.table.unknown_raw, walk.uddd, dp);
    const int ret = run_row(walk, *row, dp);
    // No NEED_S is applied to a raw DP, and no scene is booked for it, since encode() returns this
    // result directly.
    return ret != 0 ? ret : walk.failure;
}

int book(const Z3_CMD_S& cmd, std::span<const uint8_t> endpoints) {
    const int ret = __update_sce_list(cmd.cid(), endpoints);
    if (ret == 0) return 0;
    PR_ERR("__update_sce_list err:%d", ret);
    return OPRT_COM_ERROR;
}

int book_reached(WALK_S& walk) {
    std::vector<uint8_t>& endpoints = walk.endpoints;
    // The entry for all endpoints is replaced by the device's own list. Duplicates stay: two DPs
    // that both reach endpoint 1 give {1, 1}.
    if (std::erase(endpoints, Z3_ENDPOINT_ALL) > 0) {
        std::vector<uint8_t> all;
        if (rori_z3_get_dev_default_grp_eps(walk.cmd.cid(), all) != 0) return OPRT_COM_ERROR;
        endpoints.insert(endpoints.end(), all.begin(), all.end());
    }
    return endpoints.empty() ? 0 : book(walk.cmd, endpoints);
}

}  // namespace

// Without `raw`, `obj` must be set, as it is read unchecked.
int encode(const TABLE_S& table, uint32_t uddd, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& to) {
    if (table.entry) PR_DEBUG("%s", table.entry);
    WALK_S walk = {table, uddd, cmd, to};
    if (cmd.raw) return encode_raw(walk);

    const bool books_by_row = cmd.is_scene() && table.scene == SCENE_E::by_row;
    // Checked before the loop, so that a scene with too many DPs is refused before anything is
    // sent.
    if (books_by_row && cmd.obj->dps.size() > SCENE_DPS_MAX) {
        PR_ERR("dps cnt err dps_cnt:%d", int(cmd.obj->dps.size()));
        return OPRT_COM_ERROR;
    }
    if (table.scene == SCENE_E::endpoint_1 && book_endpoint_1(cmd) != 0) return OPRT_COM_ERROR;
    // A refusal returns at once, ahead of any earlier failed send, and leaves a scene that books
    // by row unbooked.
    for (const OBJ_DP_S& dp : cmd.obj->dps)
        if (const int ret = encode_object(walk, dp)) return ret;
    if (walk.failure != 0) return walk.failure;
    return books_by_row ? book_reached(walk) : 0;
}

int book_endpoint_1(const Z3_CMD_S& cmd) {
    constexpr uint8_t FIRST[] = {1};
    return cmd.is_scene() ? book(cmd, FIRST) : 0;
}

bool is_too_long(size_t payload_bytes) {
    // The limit itself is allowed: 128 bytes pass, 129 don't.
    if (payload_bytes <= PAYLOAD_MAX) return false;
    PR_ERR("data is too long, %d", int(payload_bytes));
    return true;
}

void address_group(TY_APS_FRAME_S& frame, uint16_t group_id) {
    PR_DEBUG("ctl grp id = %d", group_id);
    frame.groupId = group_id;
    frame.sendMode = Z3_SEND_GROUP;
    frame.noApsRetry = false;
}

bool fits(int64_t number, const FIELD_S& field) {
    return is_within(number, field.min, field.max, RANGE_TEXT);
}

int64_t ENCODING_S::number() const {
    // The result is 64 bits wide so that a conversion can't overflow unseen: 300000000 times 10
    // stays 3000000000, and fits() then refuses it.
    return row.options.convert ? row.options.convert(dp_number(dp)) : dp_number(dp);
}

int ENCODING_S::send(uint16_t cluster, uint8_t cmd_type, uint8_t cmd_id,
                     std::vector<uint8_t> payload) {
    if (is_too_long(payload.size())) return OPRT_COM_ERROR;
    TY_APS_FRAME_S frame = rori_z3_frame_like(to, cluster, cmd_type, cmd_id, std::move(payload));
    frame.dstEp = endpoint;
    if (table.label) rori_z3_print_msg(frame, table.label);

    // The frame's endpoint is read only after this call, because with endpoint 0 it is the group
    // sender that has to fill it in. If it is still 0 after a failure, none was found.
    const int ret = endpoint ? rori_z3_send_zcl(frame) : rori_z3_grp_ctrl_send(dp.dpid, frame);
    if (ret == 0) {
        reached.push_back(frame.dstEp);
        return 0;
    }
    if (frame.dstEp == 0 && cmd.is_scene()) PR_ERR("can't find the ep, dpid: %d.", dp.dpid);
    PR_ERR(row.options.failed ? row.options.failed : table.failed, ret);
    // Gives 0, so the walk goes on; the error waits in `failure`.
    return sent(OPRT_COM_ERROR);
}

int ENCODING_S::command(uint16_t cluster, uint8_t cmd_id, const FIELD_S& field, int64_t value,
                        const std::vector<uint8_t>& head, const std::vector<uint8_t>& tail) {
    if (!fits(value, field)) return OPRT_COM_ERROR;
    ByteWriter out;
    // Goes through the overload without a number, so the length of the whole payload is still
    // checked by send().
    return command(cluster, cmd_id, put(out.bytes(head), field, value).bytes(tail).take());
}

int ENCODING_S::write(uint16_t cluster, uint16_t attribute, const FIELD_S& field, int64_t value) {
    if (!fits(value, field)) return OPRT_COM_ERROR;
    ByteWriter out;
    // Attribute id, type, value: 1 written to attribute 0x8002 as ENUM8 gives 02 80 30 01.
    put(out.le16(attribute).u8(field.zcl_type), field, value);
    return send(cluster, Z3_CMD_GLOBAL, ZCL_WRITE_ATTRIBUTES, out.take());
}

int ENCODING_S::sent(int result) {
    // The first failure stays; a result of 0 changes nothing.
    if (failure == 0) failure = result;
    return 0;
}

int ENCODING_S::report_back() const {
    // Reports the number as it came in, before the row's conversion.
    const OBJ_DP_S value = dp_make(dp.dpid, PROP_ENUM, dp_number(dp));
    return rori_z3_dev_report_obj_dp(dev_id(), {&value, 1}, NONE_QUERY_TYPE);
}

int ENCODING_S::refuse(const REFUSAL_S& refusal) const {
    return refuse_dp(refusal, uddd, dp);
}

int run_attr(ENCODING_S& enc) {
    return enc.write(enc.row.cluster, enc.row.id, enc.row.field, enc.number());
}

int run_command(ENCODING_S& enc) {
    return enc.command(enc.row.cluster, uint8_t(enc.row.id), enc.row.field, enc.number());
}

int run_move(ENCODING_S& enc) {
    // The transition is a 16-bit little-endian field whose high byte is 0. Level 254 with
    // transition 10 as UINT8 gives FE 0A 00.
    return enc.command(enc.row.cluster, uint8_t(enc.row.id), enc.row.field, enc.number(), {},
                       {enc.row.options.transition, 0});
}

int run_choice(ENCODING_S& enc) {
    const int64_t cmd_id = enc.number();
    // Without the check the cast would turn 256 into 0, which is another command.
    return fits(cmd_id, UINT8) ? enc.command(enc.row.cluster, uint8_t(cmd_id)) : OPRT_COM_ERROR;
}

// The default is chosen here and not in the row: with the sanitizers, whether a
// function's address is null is no constant.
int run_on_off(ENCODING_S& enc) {
    if (enc.row.options.convert) return run_choice(enc);
    // Without a conversion of the row's own, any number but 0 and 1 toggles: 5 becomes 2.
    const int64_t cmd_id = on_off_or_toggle(int32_t(enc.number()));
    return fits(cmd_id, UINT8) ? enc.command(ON_OFF, uint8_t(cmd_id)) : OPRT_COM_ERROR;
}

int run_countdown(ENCODING_S& enc) {
    if (!fits(enc.number(), UINT16)) return OPRT_COM_ERROR;
    const auto time_s = uint16_t(enc.number());
    // A zero control byte, then the time twice: 60 seconds give 00 3C 00 3C 00.
    return enc.command(ON_OFF, ON_WITH_TIMED_OFF,
                       ByteWriter().u8(0).le16(time_s).le16(time_s).take());
}

int run_countdown_query(ENCODING_S& enc) {
    return enc.send(ON_OFF, Z3_CMD_GLOBAL, ZCL_READ_ATTRIBUTES,
                    ByteWriter().le16(ON_TIME).le16(OFF_WAIT_TIME).take());
}

int run_countdown_or_query(ENCODING_S& enc) {
    // The query number also fits UINT16, so it must be caught here; run_countdown() would send it
    // as a time.
    return enc.number() == COUNTDOWN_QUERY ? run_countdown_query(enc) : run_countdown(enc);
}

int run_text(ENCODING_S& enc) {
    const std::string& payload = enc.dp.value.dp_str;
    // Nothing is sent and no endpoint is added, so this DP has no part in the booking of a scene.
    if (payload.empty()) return 0;
    return enc.command(enc.row.cluster, uint8_t(enc.row.id), {payload.begin(), payload.end()});
}

int run_raw(ENCODING_S& enc) {
    // Reads cmd.raw unchecked, so it suits only rows with is_raw set. encode_raw() has already
    // checked the length.
    return enc.command(enc.row.cluster, uint8_t(enc.row.id), enc.cmd.raw->data);
}

}  // namespace encoder
