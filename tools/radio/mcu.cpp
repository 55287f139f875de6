// A module with a second processor: it tells that one's version, takes its firmware in
// blocks of 48, answers a query for some DPs, and moves long frames by block transfer.
#include <numeric>

#include "tools/radio/air.h"
#include "tools/radio/dp_cluster.h"
#include "tools/radio/role.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint8_t QUERY_SOME = 0x08, WHICH_VERSION = 0x10, VERSION = 0x11, IMAGE = 0x12,
                  WANT_BLOCK = 0x13, BLOCK = 0x14, UPDATED = 0x15;
constexpr uint8_t NOTIFY = 0, ACCEPT = 1, WANT_PART = 2, PART = 3, RESULT = 4, THANKS = 5;
constexpr uint8_t BLOCK_BYTES = 48, PART_BYTES = 50;
constexpr size_t IMAGE_NAME_BYTES = 9;  // key and version

uint32_t sum_of(std::span<const uint8_t> bytes) {
    return std::accumulate(bytes.begin(), bytes.end(), 0U);
}

RADIO_ZCL_E on_query_some(RADIO_CALL_S& call) {
    call.in.skip(2);
    const auto ids = call.in.rest();
    auto values = dp_cluster_values(call.node, call.endpoint);
    std::erase_if(values,
                  [&](const auto* slot) { return !std::ranges::count(ids, slot->value.at.id); });
    dp_cluster_tell(call.node, values);
    return ok;
}

// --- firmware

RADIO_ZCL_E on_which_version(RADIO_CALL_S& call) {
    role_send(call.node, VERSION,
              ByteWriter().be16(call.in.be16()).u8(call.node.mcu_version).view());
    return ok;
}

void ask_for_block(RADIO_NODE_S& node) {
    role_repeat(node, node.talk.fetch.timer, [&node] {
        const RADIO_FETCH_S& image = node.talk.fetch;
        ByteWriter out;
        out.be16(++node.dp_sequence).bytes(image.name).be32(uint32_t(image.bytes.size()));
        role_send(node, WANT_BLOCK, out.u8(BLOCK_BYTES).view());
        return true;
    });
}

RADIO_ZCL_E on_image(RADIO_CALL_S& call) {
    RADIO_FETCH_S& image = call.node.talk.fetch;
    call.in.skip(2);
    const auto name = call.in.bytes(IMAGE_NAME_BYTES);
    image.name.assign(name.begin(), name.end());
    image.size = call.in.be32();
    image.sums[0] = call.in.be32();
    image.bytes.clear();
    ask_for_block(call.node);
    return ok;
}

RADIO_ZCL_E on_block(RADIO_CALL_S& call) {
    RADIO_NODE_S& node = call.node;
    RADIO_FETCH_S& image = node.talk.fetch;
    call.in.skip(2);
    const bool is_refused = call.in.u8() != 0;
    call.in.skip(IMAGE_NAME_BYTES);
    if (is_refused) node.air->time.cancel(image.timer);
    if (is_refused || image.name.empty() || call.in.be32() != image.bytes.size()) return ok;
    std::ranges::copy(call.in.rest(), std::back_inserter(image.bytes));
    if (image.bytes.size() < image.size) {
        ask_for_block(node);
        return ok;
    }
    node.air->time.cancel(image.timer);
    const bool is_sound = sum_of(image.bytes) == image.sums[0];
    if (is_sound) node.file = image.bytes;
    if (is_sound) node.mcu_version = image.name.back();
    role_send(node, UPDATED,
              ByteWriter().be16(++node.dp_sequence).u8(!is_sound).bytes(image.name).view());
    return ok;
}

// --- block transfer, one at a time in each direction; least significant byte first

void send_step(RADIO_NODE_S& node, uint8_t command, const ByteWriter& payload) {
    air_send(node, radio_zcl_command(node, {RADIO_BLOCK_CLUSTER}, command, payload.view()));
}

RADIO_ZCL_E on_want_part(RADIO_CALL_S& call) {
    RADIO_LONG_S& frame = call.node.talk.going;
    if (call.in.le16() != frame.id) return ok;
    call.node.air->time.cancel(frame.timer);
    const uint32_t offset = call.in.le32();
    ByteReader from(frame.bytes);
    from.skip(offset);
    const auto part = from.bytes(std::min<size_t>({call.in.u8(), PART_BYTES, from.left()}));
    ByteWriter out;
    out.u8(part.empty()).le16(frame.id).le32(offset).u8(uint8_t(part.size())).bytes(part);
    send_step(call.node, PART, out.u8(uint8_t(sum_of(part))));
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
    role_repeat(node, node.talk.coming.timer, [&node] {
        const RADIO_LONG_S& frame = node.talk.coming;
        send_step(node, WANT_PART,
                  ByteWriter().le16(frame.id).le32(uint32_t(frame.bytes.size())).u8(PART_BYTES));
        return true;
    });
}

RADIO_ZCL_E on_notify(RADIO_CALL_S& call) {
    send_step(call.node, ACCEPT, ByteWriter().u8(0).bytes(ByteReader(call.in).rest()));
    RADIO_LONG_S& frame = call.node.talk.coming;
    frame.id = call.in.le16();
    frame.size = call.in.le32();
    call.in.skip(4);
    frame.cluster = call.in.le16();
    const bool is_specific = call.in.u8() != 0;
    frame.header = {uint8_t(0x10 | is_specific), 0, call.in.u8()};
    frame.bytes.clear();
    ask_for_part(call.node);
    return ok;
}

RADIO_ZCL_E on_part(RADIO_CALL_S& call) {
    RADIO_NODE_S& node = call.node;
    RADIO_LONG_S& frame = node.talk.coming;
    const bool is_refused = call.in.u8() != 0;
    if (call.in.le16() != frame.id || frame.bytes.size() >= frame.size) return ok;
    if (is_refused) node.air->time.cancel(frame.timer);
    if (is_refused || call.in.le32() != frame.bytes.size()) return ok;
    const auto part = call.in.bytes(call.in.u8());
    if (call.in.u8() != uint8_t(sum_of(part))) return ok;  // it is asked for again
    std::ranges::copy(part, std::back_inserter(frame.bytes));
    if (frame.bytes.size() < frame.size) {
        ask_for_part(node);
        return ok;
    }
    node.air->time.cancel(frame.timer);
    send_step(node, RESULT, ByteWriter().u8(0).le16(frame.id).le16(0));
    radio_zcl_receive(node,
                      {frame.cluster, ByteWriter().bytes(frame.header).bytes(frame.bytes).take()});
    return ok;
}

constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {RADIO_DP_CLUSTER, QUERY_SOME, 3, on_query_some},
    {RADIO_DP_CLUSTER, WHICH_VERSION, 2, on_which_version},
    {RADIO_DP_CLUSTER, IMAGE, 19, on_image},
    {RADIO_DP_CLUSTER, BLOCK, 3, on_block},
    {RADIO_BLOCK_CLUSTER, NOTIFY, 16, on_notify},
    {RADIO_BLOCK_CLUSTER, ACCEPT, 17, on_nothing},
    {RADIO_BLOCK_CLUSTER, WANT_PART, 7, on_want_part},
    {RADIO_BLOCK_CLUSTER, PART, 9, on_part},
    {RADIO_BLOCK_CLUSTER, RESULT, 5, on_result},
    {RADIO_BLOCK_CLUSTER, THANKS, 4, on_nothing},
};

}  // namespace

constinit const RADIO_ROLE_S RADIO_MCU = {"mcu", COMMANDS};

void mcu_send_long(RADIO_NODE_S& node, uint8_t command, std::span<const uint8_t> payload) {
    RADIO_LONG_S& frame = node.talk.going;
    frame.bytes.assign(payload.begin(), payload.end());
    ByteWriter notify;
    notify.le16(++frame.id).le32(uint32_t(payload.size())).le32(0);
    notify.le16(RADIO_DP_CLUSTER).u8(1).u8(command).le16(0);
    role_repeat(node, frame.timer, [&node, notify] {
        send_step(node, NOTIFY, notify);
        return true;
    });
}
