// Frames too long for the air, in blocks: one at a time in each direction. Numbers have their
// least significant byte first.
#include <numeric>

#include "tools/radio/air.h"
#include "tools/radio/dp_cluster.h"
#include "tools/radio/role.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint8_t NOTIFY = 0, ACCEPT = 1, WANT_PART = 2, PART = 3, RESULT = 4, THANKS = 5;
constexpr uint8_t PART_BYTES = 50;

// The sum modulo 256: bytes 200 and 100 give 300, so 44.
uint8_t check_of(std::span<const uint8_t> part) {
    return uint8_t(std::accumulate(part.begin(), part.end(), 0U));
}

void send_step(RADIO_NODE_S& node, uint8_t command, const ByteWriter& payload) {
    air_send(node, radio_zcl_command(node, {RADIO_BLOCK_CLUSTER}, command, payload.view()));
}

RADIO_ZCL_E on_want_part(RADIO_CALL_S& call) {
    RADIO_LONG_S& frame = call.node.talk.going;
    if (call.in.le16() != frame.id) return ok;
    // A request for a part shows that the host has the notice, so its repetition stops.
    call.node.air->time.cancel(frame.timer);
    const uint32_t offset = call.in.le32();
    ByteReader from(frame.bytes);
    from.skip(offset);
    // The host names the offset, so nothing is remembered between requests and a lost part is
    // simply asked for again. Of a frame of 120 bytes, offset 100 gives the last 20. An empty part
    // is marked by status 1.
    const auto part = from.bytes(std::min<size_t>({call.in.u8(), PART_BYTES, from.left()}));
    ByteWriter out;
    out.u8(part.empty()).le16(frame.id).le32(offset).u8(uint8_t(part.size())).bytes(part);
    send_step(call.node, PART, out.u8(check_of(part)));
    return ok;
}

RADIO_ZCL_E on_result(RADIO_CALL_S& call) {
    call.in.skip(1);
    send_step(call.node, THANKS, ByteWriter().le16(call.in.le16()).le16(0));
    return ok;
}

RADIO_ZCL_E on_nothing(RADIO_CALL_S&) {
    return ok;
}

void ask_for_part(RADIO_NODE_S& node) {
    // The offset is the number of bytes received so far, read afresh at each repetition.
    role_repeat(node, node.talk.coming.timer, [&node] {
        const RADIO_LONG_S& frame = node.talk.coming;
        send_step(node, WANT_PART,
                  ByteWriter().le16(frame.id).le32(uint32_t(frame.bytes.size())).u8(PART_BYTES));
        return true;
    });
}

RADIO_ZCL_E on_notify(RADIO_CALL_S& call) {
    // The answer echoes the whole notice. Reading from a copy leaves call.in at the start for the
    // fields below.
    send_step(call.node, ACCEPT, ByteWriter().u8(0).bytes(ByteReader(call.in).rest()));
    RADIO_LONG_S& frame = call.node.talk.coming;
    frame.id = call.in.le16();
    frame.size = call.in.le32();
    call.in.skip(4);
    frame.cluster = call.in.le16();
    const bool is_specific = call.in.u8() != 0;
    // Rebuilds the short ZCL header that the blocks lack: control, sequence 0 and command. The
    // control byte is 0x11 for a command of the cluster and 0x10 for a general one.
    frame.header = {uint8_t(0x10 | is_specific), 0, call.in.u8()};
    frame.bytes.clear();
    ask_for_part(call.node);
    return ok;
}

RADIO_ZCL_E on_part(RADIO_CALL_S& call) {
    RADIO_NODE_S& node = call.node;
    RADIO_LONG_S& frame = node.talk.coming;
    const bool is_refused = call.in.u8() != 0;
    // Once the frame is complete, a repeated last part stops here and cannot deliver it twice.
    if (call.in.le16() != frame.id || frame.bytes.size() >= frame.size) return ok;
    if (is_refused) node.air->time.cancel(frame.timer);
    // Only the part that follows directly is taken, so duplicates and stale answers are not
    // appended.
    if (is_refused || call.in.le32() != frame.bytes.size()) return ok;
    const auto part = call.in.bytes(call.in.u8());
    if (call.in.u8() != check_of(part)) return ok;  // it is asked for again
    std::ranges::copy(part, std::back_inserter(frame.bytes));
    if (frame.bytes.size() < frame.size) {
        ask_for_part(node);
        return ok;
    }
    node.air->time.cancel(frame.timer);
    send_step(node, RESULT, ByteWriter().u8(0).le16(frame.id).le16(0));
    // From here the frame is handled as if it had come in one piece.
    radio_zcl_receive(node,
                      {frame.cluster, ByteWriter().bytes(frame.header).bytes(frame.bytes).take()});
    return ok;
}

constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {RADIO_BLOCK_CLUSTER, NOTIFY, 16, on_notify},
    {RADIO_BLOCK_CLUSTER, ACCEPT, 17, on_nothing},
    {RADIO_BLOCK_CLUSTER, WANT_PART, 7, on_want_part},
    {RADIO_BLOCK_CLUSTER, PART, 9, on_part},
    {RADIO_BLOCK_CLUSTER, RESULT, 5, on_result},
    {RADIO_BLOCK_CLUSTER, THANKS, 4, on_nothing},
};

}  // namespace

std::span<const RADIO_CLUSTER_COMMAND_S> block_transfer_commands() {
    return COMMANDS;
}

// One frame at a time: a new one overwrites the last, and its new id makes on_want_part ignore
// requests for the old. The payload is copied, since parts are read from it long after the call.
void block_transfer_send(RADIO_NODE_S& node, uint8_t command, std::span<const uint8_t> payload) {
    RADIO_LONG_S& frame = node.talk.going;
    frame.bytes.assign(payload.begin(), payload.end());
    ByteWriter notify;
    // The same 16 bytes that on_notify reads: id, size, four unused, cluster, whether the command
    // is the cluster's own, command, and two more. It is repeated until the first request for a
    // part.
    notify.le16(++frame.id).le32(uint32_t(payload.size())).le32(0);
    notify.le16(RADIO_DP_CLUSTER).u8(1).u8(command).le16(0);
    role_repeat(node, frame.timer, [&node, notify] {
        send_step(node, NOTIFY, notify);
        return true;
    });
}
