/*
 * Lets a device take, list and announce its DPs as binary records. COMMANDS leads a SET to on_set,
 * which stores the records and echoes them, and a QUERY to on_query, which sends all values;
 * dp_cluster_tell sends changes. All three end in send_records, which adds the sequence where the
 * maker wants it and goes through the role if there is one. send_values takes a new dp_sequence
 * for each frame, while on_set returns the number it was sent.
 */
#include "tools/radio/dp_cluster.h"

#include "runtime/uni_codec.h"
#include "tools/radio/air.h"
#include "tools/radio/role.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint8_t SET = 0x00, DONE = 0x01, CHANGED = 0x02, QUERY = 0x03, STATE = 0x0A;
constexpr uint8_t RAW = 0, TEXT = 3;
constexpr size_t RECORD_HEAD = 4, RECORDS_MAX = 77;  // what one frame of the air has room for

// The second digit of the name holds abilities 4 to 7, and 5 is the sequence.
bool has_sequence(const RADIO_NODE_S& node) {
    // In "_TZ42_" maker[4] is '2', whose bit 1 is set, so there is a sequence; a '4' there would
    // mean none.
    const std::string& maker = node.row.maker;
    return device_has_habits(node) && maker.size() > 4 && uni_hex_char_to_nibble(maker[4]) & 2;
}

void send_records(RADIO_NODE_S& node, uint8_t endpoint, uint8_t command, uint16_t sequence,
                  std::span<const uint8_t> records) {
    ByteWriter out;
    if (has_sequence(node)) out.be16(sequence);
    out.bytes(records);
    if (role_of(node)) return role_send(node, command, out.view());
    air_send(node, radio_zcl_command(node, {RADIO_DP_CLUSTER, 0, endpoint}, command, out.view()));
}

// A raw DP has a frame to itself.
void send_values(RADIO_NODE_S& node, uint8_t command, const std::vector<RADIO_SLOT_S*>& dps) {
    ByteWriter records;
    for (size_t i = 0; i < dps.size(); i++) {
        const RADIO_VALUE_S& dp = dps[i]->value;
        dp_cluster_put(records, dp);
        const RADIO_VALUE_S* next = i + 1 < dps.size() ? &dps[i + 1]->value : nullptr;
        // A frame is closed after the last record, on either side of a raw one, or when the next
        // won't fit. Records with four-byte values take 8 bytes: nine make 72, a tenth would make
        // 80, over 77. A single longer value still goes out, alone.
        if (!next || dp.type == RAW || next->type == RAW ||
            records.size() + RECORD_HEAD + next->bytes.size() > RECORDS_MAX)
            send_records(node, dp.at.endpoint, command, ++node.dp_sequence, records.take());
    }
}

RADIO_ZCL_E on_set(RADIO_CALL_S& call) {
    const uint16_t sequence = has_sequence(call.node) ? call.in.be16() : 0;
    const auto records = call.in.rest();
    // The result is empty for a record that is cut off and also for no records at all; both are
    // malformed and get no DONE.
    if (dp_cluster_store(call.node, call.endpoint, records).empty()) return malformed;
    send_records(call.node, call.endpoint, DONE, sequence, records);
    return ok;
}

RADIO_ZCL_E on_query(RADIO_CALL_S& call) {
    send_values(call.node, STATE, dp_cluster_values(call.node, call.endpoint));
    return ok;
}

constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {RADIO_DP_CLUSTER, SET, RECORD_HEAD, on_set},
    {RADIO_DP_CLUSTER, QUERY, 0, on_query},
};

}  // namespace

std::span<const RADIO_CLUSTER_COMMAND_S> dp_cluster_commands() {
    return COMMANDS;
}

std::vector<RADIO_SLOT_S*> dp_cluster_values(RADIO_NODE_S& node, uint8_t endpoint) {
    std::vector<RADIO_SLOT_S*> dps;
    // An empty text is a value like others; a DP of another type without bytes has none to show
    // and is left out.
    for (auto& [at, slot] : node.slots)
        if (at.cluster == RADIO_DP_CLUSTER && at.endpoint == endpoint &&
            (!slot.value.bytes.empty() || slot.value.type == TEXT))
            dps.push_back(&slot);
    return dps;
}

void dp_cluster_put(ByteWriter& out, const RADIO_VALUE_S& dp) {
    out.u8(uint8_t(dp.at.id)).u8(dp.type).be16(uint16_t(dp.bytes.size())).bytes(dp.bytes);
}

std::vector<RADIO_SLOT_S*> dp_cluster_store(RADIO_NODE_S& node, uint8_t endpoint,
                                            std::span<const uint8_t> records) {
    // All records are read before the first is stored, so a cut-off one leaves the slots
    // untouched.
    std::vector<RADIO_VALUE_S> dps;
    for (ByteReader in(records); in.left();) {
        const RADIO_ATTR_S at = {RADIO_DP_CLUSTER, in.u8(), endpoint};
        const uint8_t type = in.u8();
        const auto bytes = in.bytes(in.be16());
        if (!in.ok()) return {};
        dps.push_back({at, type, {bytes.begin(), bytes.end()}, true, false});
    }
    std::vector<RADIO_SLOT_S*> stored;
    for (const RADIO_VALUE_S& dp : dps) {
        // A DP that the device lacked gets a slot here. The pointers stay valid as the map grows,
        // and if an id comes twice the later value wins.
        stored.push_back(&node.slots[dp.at]);
        stored.back()->value = dp;
    }
    return stored;
}

void dp_cluster_tell(RADIO_NODE_S& node, const std::vector<RADIO_SLOT_S*>& changed) {
    send_values(node, CHANGED, changed);
}
