/*
 * Turns the device layer's frames, and the interview's reads and writes, into what the radio gets.
 * A message is decoded and checked, put behind any frames to many that already wait, then
 * addressed by find_node, given its ZCL header by build_zcl and sent; ZDO frames get no such
 * header. The status decides what follows: a read is noted so that its answer can be joined, and a
 * congested frame to many waits for host_late_frames_step, which tries one at a time. The
 * interview's functions skip the search, since they bring the node id.
 */
#include "tal_zigbee_host_slabs/loop/host_send.h"

#include <algorithm>
#include <optional>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/join/join_table.h"
#include "tal_zigbee_host_slabs/loop/host_incoming.h"
#include "tal_zigbee_host_slabs/loop/host_network.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/loop/late_frames.h"
#include "tal_zigbee_host_slabs/loop/read_answers.h"
#include "tal_zigbee_host_slabs/ncp/ncp_config.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr size_t FRAME_MAX = 255;  // with its header
constexpr int REJOIN_QUIET_S = 3;
constexpr int64_t BRIEF_OVER_MS = 8000;
constexpr int64_t LATE_GAP_MS = 300;  // each router repeats a frame to many
constexpr uint16_t ALL_NODES = 0xFFFF;
constexpr uint8_t ZCL_UINT8 = 0x20;

constexpr int UNKNOWN_TYPE = 254;
constexpr int REFUSED = 255;
constexpr int FLOW_BAD_LENGTH = -12817;
constexpr int FLOW_REJOINING = -12818;

constexpr int RADIO_CONGESTED[] = {0x18, 0x22, ZB_NETWORK_BUSY};

int64_t late_from_ms = 0;  // the next one that waits may go

constexpr uint8_t CONTROL_CLUSTER = 0x01;
constexpr uint8_t CONTROL_MAKER = 0x04;
constexpr uint8_t CONTROL_NO_RESPONSE = 0x10;

void trace(const TY_APS_FRAME_S& frame, int err) {
    if (frame.seqNum == 0) return;
    const auto& point =
        frame.traceLink == 0 ? zb_flow::host_rev_rs_cmd : zb_flow::host_rev_data_cmd;
    PR_FLOW(point, err, " [ devId:%s, seqNum:%u ]", zb_eui64_text(frame.eui64).c_str(),
            frame.seqNum);
}

int refuse_length(const TY_APS_FRAME_S& frame, size_t size) {
    PR_ERR(" Error: recv SlabsCmd Msg len[%zu] error.", size);
    trace(frame, FLOW_BAD_LENGTH);
    return REFUSED;
}

// Of a message whose length field lies: the rest of its head, for the trace line.
int refuse_message(std::span<const uint8_t> payload) {
    // The length field at bytes 16 and 17 is set to 0, so that the head decodes by itself as a
    // frame without data. With fewer than 64 bytes there is no whole head, and only the plain
    // error line is left.
    constexpr size_t HEAD_SIZE = 64, LENGTH_AT = 16;
    ByteReader in(payload);
    auto head = in.array<HEAD_SIZE>();
    head[LENGTH_AT] = head[LENGTH_AT + 1] = 0;
    TY_APS_FRAME_S frame;
    if (in.ok() && host_decode(head, frame)) return refuse_length(frame, payload.size());
    PR_ERR(" Error: recv SlabsCmdAps len[%zu] error.", payload.size());
    return REFUSED;
}

// The broadcast flag wins over sendMode, for ZDO too. Any other ZDO frame goes to one node unless
// its sendMode is broadcast, so a group mode is ignored there.
uint8_t send_mode(const TY_APS_FRAME_S& frame) {
    if (frame.broadcast || frame.sendMode == Z3_SEND_BROADCAST) return Z3_SEND_BROADCAST;
    return frame.cmdType == Z3_CMD_ZDO ? Z3_SEND_UNICAST : frame.sendMode;
}

bool is_to_many(const TY_APS_FRAME_S& frame) {
    return send_mode(frame) == Z3_SEND_GROUP || send_mode(frame) == Z3_SEND_BROADCAST;
}

// Control byte, number and command make 3 bytes, and a maker code adds 2. Under FRAME_MAX that
// leaves 252 bytes of body, or 250 with a maker code.
size_t header_size(const TY_APS_FRAME_S& frame) {
    if (frame.cmdType == Z3_CMD_ZDO) return 0;
    return frame.mfrCode == 0 ? 3 : 5;
}

// What follows the header.
std::span<const uint8_t> body_of(const TY_APS_FRAME_S& frame) {
    const std::span<const uint8_t> body = frame.data;
    if (frame.cmdType != Z3_CMD_GLOBAL || frame.cmdId == ZCL_WRITE_ATTRIBUTES ||
        frame.cmdId == ZCL_CONFIGURE_REPORTING)
        return body;
    if (frame.cmdId != ZCL_READ_ATTRIBUTES) {
        PR_DEBUG("Waring:Don't support command:%x.", frame.cmdId);
        return body;
    }
    for (size_t i = 0; frame.clusterId != 0 && i < body.size() / 2; ++i)
        PR_DEBUG("attrbuf[%zu]:0x%04x.", i, ByteReader(body.subspan(2 * i)).le16());
    // An odd byte at the end is no whole attribute id and is cut off: of 5 bytes, 4 are sent.
    return body.first(body.size() / 2 * 2);
}

// Numbers the frame, and makes `data` the whole of it.
void build_zcl(TY_APS_FRAME_S& frame, std::span<const uint8_t> body) {
    frame.zclSeq = uint8_t(tal_zigbee_host_get_zcl_next_seq(0));
    ByteWriter out;
    // A cluster command 0x02 with number 0x2A, no maker code and defaultRsp set begins 01 2A 02;
    // with defaultRsp 0 the first byte is 0x11.
    out.u8((frame.cmdType == Z3_CMD_CLUSTER ? CONTROL_CLUSTER : 0) |
           (frame.mfrCode != 0 ? CONTROL_MAKER : 0) |
           (frame.defaultRsp == 0 ? CONTROL_NO_RESPONSE : 0));
    if (frame.mfrCode != 0) out.le16(frame.mfrCode);
    frame.data = out.u8(frame.zclSeq).u8(frame.cmdId).bytes(body).take();
}

// A radio may look at the time when it gets the frame, or only when it is over: so the usual
// one returns when no such frame can be left. Other sleepers lose little by that, since a
// lamp in the gateway's place keeps a frame no longer.
void choose_keeping(const TY_APS_FRAME_S& frame) {
    std::optional<int64_t>& brief_ms = host_state().brief_ms;
    const int64_t now_ms = plat_now_ms();
    // After a brief frame at 1000 ms, an ordinary one at 9000 leaves the radio's setting alone,
    // while one at 9001 sets it back and clears brief_ms. Each further brief frame starts the 8000
    // ms afresh.
    if (frame.keepMs == 0 && (!brief_ms || now_ms - *brief_ms <= BRIEF_OVER_MS)) return;
    ncpKeepFrames(frame.keepMs);
    brief_ms = frame.keepMs ? std::optional(now_ms) : std::nullopt;
}

int send_zdo(const TY_APS_FRAME_S& frame) {
    choose_keeping(frame);
    return tal_zigbee_host_send_zdo(0, frame);
}

bool is_congested(int status) {
    return std::ranges::count(RADIO_CONGESTED, status) > 0;
}

// Leaves the overflow flag alone, so that a waiting frame which still finds no room doesn't raise
// it again; send_zcl adds that for the rest. The keeping time has to be set before the radio takes
// the frame.
int give_to_radio(const TY_APS_FRAME_S& frame) {
    choose_keeping(frame);
    const int status = tal_zigbee_host_send_zcl(0, frame);
    if (status == ZB_NETWORK_DOWN) host_network_lost();
    return status;
}

int send_zcl(const TY_APS_FRAME_S& frame) {
    const int status = give_to_radio(frame);
    if (is_congested(status)) host_state().overflow = true;
    return status;
}

// Goes from the exact to the vague: the endpoint asked for, the table of joining devices, an
// endpoint of the device with this cluster, and last any endpoint at all. Only the search by
// cluster may change the endpoint; the other steps keep dstEp and just take the node id.
std::optional<Z3_ENDPOINT_S> find_node(const TY_APS_FRAME_S& frame) {
    const std::string id = zb_eui64_text(frame.eui64);
    const auto node_with = [&](uint8_t endpoint) {
        return uint16_t(tal_zigbee_host_find_node_id(0, id, endpoint));
    };
    Z3_ENDPOINT_S found{frame.dstEp, node_with(frame.anyEndpoint ? Z3_ANY_ENDPOINT : frame.dstEp)};
    if (found.node_id != ZB_NO_NODE) return found;
    if (const TY_Z3_TABLE_TEMP_S* joining = get_dev_z3_table(id))
        return Z3_ENDPOINT_S{frame.dstEp, joining->dev_if.nodeId};
    if (tal_zigbee_host_find_endpoint(0, {id, Z3_ANY_DEVICE_ID, frame.clusterId}, found) == 0) {
        PR_DEBUG(" change dest endpoint, old:%d, new:%d.", frame.dstEp, found.endpoint);
        return found;
    }
    PR_DEBUG(" Waring:Don't find node id by %s . step 1.", id.c_str());
    // The first lookup has already asked for any endpoint, so the last one would only repeat it.
    if (frame.dstEp == Z3_ANY_ENDPOINT) {
        PR_WARN(" Waring:Don't find node id by %s . step 3.", id.c_str());
        return std::nullopt;
    }
    found = {frame.dstEp, node_with(Z3_ANY_ENDPOINT)};
    if (found.node_id != ZB_NO_NODE) return found;
    PR_WARN(" Waring:Don't find node id by %s . step 2.", id.c_str());
    return std::nullopt;
}

TY_APS_FRAME_S global_command(const EUI64& eui64, uint8_t endpoint, uint16_t node_id,
                              uint16_t cluster_id, uint8_t cmd_id, std::span<const uint8_t> body) {
    TY_APS_FRAME_S frame{.eui64 = eui64,
                         .nodeId = node_id,
                         .clusterId = cluster_id,
                         .dstEp = endpoint,
                         .cmdType = Z3_CMD_GLOBAL,
                         .cmdId = cmd_id};
    build_zcl(frame, body);
    return frame;
}

}  // namespace

int slabs_cmd_aps_handle(std::span<const uint8_t> payload) {
    if (host_recovery_running()) {
        PR_WARN("zigbee recovery ing dont send  message");
        return 0;
    }
    TY_APS_FRAME_S frame;
    if (!host_decode(payload, frame)) return refuse_message(payload);
    if (header_size(frame) + frame.data.size() > FRAME_MAX)
        return refuse_length(frame, frame.data.size());
    const std::string id = zb_eui64_text(frame.eui64);
    if (!is_to_many(frame) && !rori_gw_host_rejoin_check(id, REJOIN_QUIET_S)) {
        PR_WARN("Waring:dev %s rejoinning, don't send data.", id.c_str());
        trace(frame, FLOW_REJOINING);
        return REFUSED;
    }
    trace(frame, 0);
    const bool may_wait = is_to_many(frame) && frame.cmdType != Z3_CMD_ZDO;
    // It goes behind the waiting ones even if the radio has room by now, else an older command
    // sent after it could undo it. Its number is drawn only when its turn comes.
    if (may_wait && late_frames_any()) return late_frames_add(frame), 0;

    TY_APS_FRAME_S out;
    const int ret = rori_gw_host_aps_frame_decode(frame, out);
    if (frame.clusterId != 0) PR_DEBUG("eui:%s, cmdType:%x.", id.c_str(), frame.cmdType);
    if (ret != 0) return ret == UNKNOWN_TYPE ? 2 : REFUSED;
    // The send logs its status; the device layer sees a failure by the missing report.
    const int status = out.cmdType == Z3_CMD_ZDO ? send_zdo(out) : send_zcl(out);
    // `frame` still has the bare attribute ids, while `out` has the number and the endpoint really
    // used. Matching the answer needs both.
    if (status == ZB_OK) read_answers_await(frame, out);
    if (!may_wait)
        late_frames_passed_by(frame);
    else if (is_congested(status))
        late_frames_add(frame);
    return 0;
}

// Doesn't note the read again, since read_answers.cpp already holds its entry. None comes back
// during a recovery too, or if the node isn't found; the answer is then closed with what it has.
std::optional<uint8_t> host_read_rest(const TY_APS_FRAME_S& read) {
    TY_APS_FRAME_S out;
    if (host_recovery_running() || rori_gw_host_aps_frame_decode(read, out) != 0) return {};
    return send_zcl(out) == ZB_OK ? std::optional(out.zclSeq) : std::nullopt;
}

void host_late_frames_step() {
    if (plat_now_ms() < host_late_frames_due_ms()) return;
    // Set before the try, so that a refusal is followed by the pause as well: after a try at 1000
    // ms the next comes at 1300 or later.
    late_from_ms = plat_now_ms() + LATE_GAP_MS;
    late_frames_try([](const TY_APS_FRAME_S& frame) {
        TY_APS_FRAME_S out;  // its device may have left the network meanwhile
        // True takes the frame off the queue. So only congestion keeps it, and one whose node
        // isn't found or that fails otherwise is dropped.
        return rori_gw_host_aps_frame_decode(frame, out) != 0 || !is_congested(give_to_radio(out));
    });
}

int64_t host_late_frames_due_ms() {
    return late_frames_any() && !host_recovery_running() ? late_from_ms : HOST_NEVER_MS;
}

int rori_gw_host_aps_frame_decode(const TY_APS_FRAME_S& frame, TY_APS_FRAME_S& out) {
    if (frame.cmdType < Z3_CMD_GLOBAL || frame.cmdType > Z3_CMD_ZDO) {
        PR_ERR(" Waring:Don't support cmd type = 0x%x.", frame.cmdType);
        return UNKNOWN_TYPE;
    }
    // All changes go to a copy, so `out` stays untouched on an error. find_node gets this copy
    // because a ZDO frame has its endpoint widened to any here. For a group nodeId stays 0.
    TY_APS_FRAME_S sent = frame;
    sent.sendMode = send_mode(frame);
    sent.nodeId = sent.sendMode == Z3_SEND_BROADCAST ? ALL_NODES : 0;
    if (frame.cmdType == Z3_CMD_ZDO) sent.dstEp = Z3_ANY_ENDPOINT;
    if (!is_to_many(frame)) {
        const auto node = find_node(sent);
        if (!node) return REFUSED;
        sent.nodeId = node->node_id;
        sent.dstEp = node->endpoint;
    }
    if (frame.cmdType != Z3_CMD_ZDO) build_zcl(sent, body_of(frame));
    out = std::move(sent);
    return 0;
}

int rori_gw_host_zcl_read_attr_send(const EUI64& eui64, uint8_t endpoint, uint16_t node_id,
                                    uint16_t cluster_id, std::span<const uint16_t> attributes) {
    PR_DEBUG(" nodeId:0x%04x.", node_id);
    ByteWriter body;
    for (const uint16_t id : attributes) body.le16(id);
    return send_zcl(
        global_command(eui64, endpoint, node_id, cluster_id, ZCL_READ_ATTRIBUTES, body.view()));
}

int rori_gw_host_zcl_write_attr_send(const EUI64& eui64, uint8_t endpoint, uint16_t node_id,
                                     uint16_t cluster_id, uint16_t attribute, uint8_t type,
                                     uint8_t value, uint8_t* seq) {
    if (type != ZCL_UINT8) {
        PR_ERR(" nodeId:0x%04x.", node_id);
        return 1;
    }
    // The body is a single record: attribute 0x0010 with value 5 becomes 10 00 20 05. `seq` is
    // filled before sending, so it holds a number even if the radio then refuses the frame.
    TY_APS_FRAME_S frame =
        global_command(eui64, endpoint, node_id, cluster_id, ZCL_WRITE_ATTRIBUTES,
                       ByteWriter().le16(attribute).u8(type).u8(value).view());
    frame.noApsRetry = true;
    if (seq) *seq = frame.zclSeq;
    return send_zcl(frame);
}

int rori_gw_host_zcl_report_cfg_send(std::string_view id, uint8_t endpoint, uint16_t node_id,
                                     uint16_t cluster_id, std::span<const uint8_t> records) {
    const auto eui64 = z3_eui64_parse(id);
    if (!eui64) return 1;
    return send_zcl(
        global_command(*eui64, endpoint, node_id, cluster_id, ZCL_CONFIGURE_REPORTING, records));
}
