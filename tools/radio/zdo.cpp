/*
 * Answers questions about a simulated device and carries out binding and leave requests. REQUESTS
 * maps a cluster to a handler, which reads the request behind its sequence number and returns the
 * response from the status on. radio_zdo_receive puts the sequence number back in front and sends
 * the result at once or after the row's delay. A handler that returns nothing, or reads past the
 * end of the request, leaves it unanswered.
 */
#include "tools/radio/zdo.h"

#include <algorithm>

#include "tools/radio/air.h"

namespace {

constexpr uint16_t RESPONSE = 0x8000, DEVICE_ANNOUNCE = 0x0013;
constexpr uint8_t NOT_FOUND = 0x81, INVALID_ENDPOINT = 0x82, NOT_ACTIVE = 0x83,
                  NOT_SUPPORTED = 0x84, NO_ENTRY = 0x88, TABLE_FULL = 0x8C;
constexpr size_t LQI_PAGE = 3;
constexpr int64_t LQI_MS = 300;  // until a relay answers

// A request gives its response from the status on; nothing: it stays unanswered.
using REQUEST_FN = RADIO_BYTES (*)(RADIO_NODE_S& node, ByteReader& in);

const RADIO_ENDPOINT_S* find_endpoint(const RADIO_NODE_S& node, uint8_t number) {
    const auto found = std::ranges::find(node.endpoints, number, &RADIO_ENDPOINT_S::number);
    return found == node.endpoints.end() ? nullptr : &*found;
}

RADIO_BYTES addresses(const RADIO_NODE_S& node, uint8_t status) {
    return ByteWriter().u8(status).bytes(node.eui).le16(node.node_id).take();
}

// A request for another device's EUI gets silence, not an error, while on_ieee_address does answer
// NOT_FOUND to a wrong id.
RADIO_BYTES on_network_address(RADIO_NODE_S& node, ByteReader& in) {
    return in.array<8>() == node.eui ? addresses(node, 0) : RADIO_BYTES();
}

RADIO_BYTES on_ieee_address(RADIO_NODE_S& node, ByteReader& in) {
    return addresses(node, in.le16() == node.node_id ? 0 : NOT_FOUND);
}

RADIO_BYTES on_node_descriptor(RADIO_NODE_S& node, ByteReader&) {
    constexpr uint8_t ROUTER = 1, END_DEVICE = 2, BAND_2400 = 0x40, MESSAGE_MAX = 82;
    constexpr uint16_t REVISION_22 = 22 << 9;
    ByteWriter out;
    out.u8(0).le16(node.node_id).u8(node.row.sleepy ? END_DEVICE : ROUTER).u8(BAND_2400);
    out.u8(device_capabilities(node)).le16(RADIO_MAKER_CODE).u8(MESSAGE_MAX).le16(MESSAGE_MAX);
    return out.le16(REVISION_22).le16(MESSAGE_MAX).u8(0).take();
}

RADIO_BYTES on_simple_descriptor(RADIO_NODE_S& node, ByteReader& in) {
    // These two bytes are passed over unchecked; the response carries the device's own id.
    in.skip(2);
    const uint8_t number = in.u8();
    const RADIO_ENDPOINT_S* endpoint = find_endpoint(node, number);
    // Used only if the endpoint isn't found: 0 and 0xFF are invalid numbers, any other is merely
    // not active.
    const uint8_t failure = number == 0 || number == 0xFF ? INVALID_ENDPOINT : NOT_ACTIVE;
    if (!endpoint) return ByteWriter().u8(failure).le16(node.node_id).u8(0).take();

    // Built apart because its length goes ahead of it. With two server clusters and one client
    // cluster it has 6 + (1 + 4) + (1 + 2) = 14 bytes.
    ByteWriter descriptor;
    descriptor.u8(number).le16(endpoint->profile).le16(endpoint->device_id).u8(1);
    for (const auto* clusters : {&endpoint->servers, &endpoint->clients}) {
        descriptor.u8(uint8_t(clusters->size()));
        for (const uint16_t cluster : *clusters) descriptor.le16(cluster);
    }
    ByteWriter out;
    out.u8(0).le16(node.node_id).u8(uint8_t(descriptor.size()));
    return out.bytes(descriptor.view()).take();
}

RADIO_BYTES on_active_endpoints(RADIO_NODE_S& node, ByteReader&) {
    ByteWriter out;
    out.u8(0).le16(node.node_id).u8(uint8_t(node.endpoints.size()));
    for (const RADIO_ENDPOINT_S& endpoint : node.endpoints) out.u8(endpoint.number);
    return out.take();
}

// Binds or unbinds. An equal binding is removed first in both cases, so binding twice leaves one
// entry, and unbinding knows from the removal whether there was one. A request cut short changes
// nothing and gets no answer.
template <bool ADD>
RADIO_BYTES on_binding(RADIO_NODE_S& node, ByteReader& in) {
    constexpr uint8_t TO_GROUP = 1;
    const RADIO_EUI source = in.array<8>();
    RADIO_BINDING_S binding = {in.u8(), in.le16()};
    if (in.u8() == TO_GROUP)
        binding.group = in.le16();
    else
        binding.to = in.array<8>();
    if (!in.ok()) return {};
    if (source != node.eui) return {NOT_SUPPORTED};
    if (!find_endpoint(node, binding.endpoint)) return {INVALID_ENDPOINT};
    // An unbound node refuses new bindings as if its table were full, but can still remove old
    // ones.
    if (ADD && node.unbound) return {TABLE_FULL};
    const bool known = std::erase(node.bindings, binding);
    if (ADD) node.bindings.push_back(binding);
    return {ADD || known ? uint8_t(0) : NO_ENTRY};
}

// nullptr is the co-processor.
void put_neighbour(ByteWriter& out, const RADIO_AIR_S& air, const RADIO_NODE_S* neighbour,
                   bool is_parent) {
    constexpr uint8_t COORDINATOR = 0x04, ROUTER = 0x05, SLEEPER = 0x02, CHILD = 0x10, UNKNOWN = 2;
    out.bytes(air.network.extended_pan_id);
    if (!neighbour) {
        out.bytes(air.eui).le16(0).u8(COORDINATOR).u8(UNKNOWN).u8(0).u8(RADIO_LQI);
        return;
    }
    out.bytes(neighbour->eui).le16(neighbour->node_id);
    // A sleepy child gives 0x02 | 0x10 = 0x12, a router child 0x15 and a router as parent 0x05.
    out.u8((neighbour->row.sleepy ? SLEEPER : ROUTER) | (is_parent ? 0 : CHILD));
    out.u8(UNKNOWN).u8(is_parent ? 1 : 2).u8(RADIO_LQI);
}

RADIO_BYTES on_link_quality(RADIO_NODE_S& node, ByteReader& in) {
    auto table = air_children(*node.air, &node);
    // The parent always takes index 0, which is how the loop below recognises it on the first
    // page.
    table.insert(table.begin(), air_parent(node));
    const size_t first = in.u8();
    // The inner min keeps the unsigned subtraction from wrapping. With 5 entries, a start at 3
    // gives 2, and a start at 9 gives 5 - 5 = 0; without it the latter would read beyond the
    // table.
    const size_t count = std::min(table.size() - std::min(first, table.size()), LQI_PAGE);
    ByteWriter out;
    out.u8(0).u8(uint8_t(table.size())).u8(uint8_t(first)).u8(uint8_t(count));
    for (size_t i = first; i < first + count; i++) put_neighbour(out, *node.air, table[i], i == 0);
    return out.take();
}

RADIO_BYTES on_leave(RADIO_NODE_S& node, ByteReader& in) {
    constexpr uint8_t AND_REJOIN = 0x80;
    const RADIO_EUI who = in.array<8>();
    const bool rejoin = in.u8() & AND_REJOIN;
    if (!in.ok()) return {};
    // An all-zero EUI also means this device.
    if (who != node.eui && who != RADIO_EUI()) return {NOT_FOUND};
    // Queued even with no delay, so that radio_zdo_receive sends the response before the node
    // leaves or rejoins.
    node.air->time.after(
        0, [&node, rejoin] { rejoin ? air_rejoin(node, false) : device_leave(node); });
    return {0};
}

struct REQUEST_S {
    uint16_t cluster;
    REQUEST_FN answer;
    int64_t after_ms = 0;
};
constexpr REQUEST_S REQUESTS[] = {
    {0x0000, on_network_address},   {0x0001, on_ieee_address},         {0x0002, on_node_descriptor},
    {0x0004, on_simple_descriptor}, {0x0005, on_active_endpoints},     {0x0021, on_binding<true>},
    {0x0022, on_binding<false>},    {0x0031, on_link_quality, LQI_MS}, {0x0034, on_leave},
};

}  // namespace

void radio_zdo_receive(RADIO_NODE_S& node, const RADIO_FRAME_S& frame) {
    // Devices hear each other's responses and announcements as well; answering those would make
    // new traffic out of each one.
    if (frame.cluster & RESPONSE || frame.cluster == DEVICE_ANNOUNCE) return;
    const auto* request = std::ranges::find(REQUESTS, frame.cluster, &REQUEST_S::cluster);
    const bool known = request != std::end(REQUESTS);
    // An unknown request is refused only when sent to this device alone, so a broadcast doesn't
    // set every device answering.
    if (!known && frame.to != RADIO_TO_E::one) return;

    ByteReader in(frame.bytes);
    const uint8_t sequence = in.u8();
    const RADIO_BYTES answer = known ? request->answer(node, in) : RADIO_BYTES{NOT_SUPPORTED};
    // The handler shares this reader, so a request too short for it shows here, whatever the
    // handler returned.
    if (!in.ok() || answer.empty()) return;
    // Setting the top bit turns a request's cluster into its response's: 0x0031 becomes 0x8031.
    const RADIO_FRAME_S response = {.cluster = uint16_t(frame.cluster | RESPONSE),
                                    .bytes = ByteWriter().u8(sequence).bytes(answer).take(),
                                    .endpoint = 0};
    if (!known || request->after_ms == 0) return air_send(node, response);
    // The response is copied into the callback, but the node is held by reference and must still
    // exist when the delay is over.
    node.air->time.after(request->after_ms, [&node, response] { air_send(node, response); });
}
