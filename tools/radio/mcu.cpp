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
constexpr uint8_t BLOCK_BYTES = 48;
constexpr size_t IMAGE_NAME_BYTES = 9;  // key and version

uint32_t sum_of(std::span<const uint8_t> bytes) {
    return std::accumulate(bytes.begin(), bytes.end(), 0U);
}

// After the two bytes skipped, each byte left is the id of a DP that is wanted; ids the endpoint
// lacks are passed over.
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

// role_repeat runs this on the node's fetch timer. The image is read afresh in each run, so the
// request names the bytes held by then as its offset, under a new sequence number.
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
    // Starts from nothing, even when an earlier image was half fetched.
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
    // The offset must be the number of bytes held, so a block that comes twice is dropped. With
    // full blocks of 48, an image of 100 bytes is asked for at 0, 48 and 96.
    if (is_refused || image.name.empty() || call.in.be32() != image.bytes.size()) return ok;
    std::ranges::copy(call.in.rest(), std::back_inserter(image.bytes));
    if (image.bytes.size() < image.size) {
        ask_for_block(node);
        return ok;
    }
    node.air->time.cancel(image.timer);
    // The file and the version change only when the sum, kept modulo 2^32, agrees; UPDATED goes
    // out either way, with 0 for success and 1 for failure. The version is the last of the name's
    // nine bytes.
    const bool is_sound = sum_of(image.bytes) == image.sums[0];
    if (is_sound) node.file = image.bytes;
    if (is_sound) node.mcu_version = image.name.back();
    role_send(node, UPDATED,
              ByteWriter().be16(++node.dp_sequence).u8(!is_sound).bytes(image.name).view());
    return ok;
}

// The 19 of the IMAGE row is what on_image reads: 2 + 9 + 4 + 4.
constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {RADIO_DP_CLUSTER, QUERY_SOME, 3, on_query_some},
    {RADIO_DP_CLUSTER, WHICH_VERSION, 2, on_which_version},
    {RADIO_DP_CLUSTER, IMAGE, 19, on_image},
    {RADIO_DP_CLUSTER, BLOCK, 3, on_block},
};

}  // namespace

constinit const RADIO_ROLE_S RADIO_MCU = {"mcu", COMMANDS};
