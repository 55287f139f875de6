/*
 * Hands an incoming frame to the addressed endpoints that have its cluster, and sends what goes
 * back. radio_zcl_receive picks the endpoints, serve builds the RADIO_CALL_S, and run_command
 * looks the command up in the tables. A handler answers through the call or returns a status, from
 * which serve may make a default response. Frames of the device's own come from own_frame, which
 * can also schedule repeats; a default response with the same sequence number cancels them.
 */
#include "tools/radio/zcl.h"

#include <algorithm>
#include <climits>

#include "runtime/plat_clock.h"
#include "tools/radio/air.h"
#include "tools/radio/clusters.h"
#include "tools/radio/dp_cluster.h"
#include "tools/radio/groups.h"
#include "tools/radio/ota_client.h"
#include "tools/radio/role.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint8_t SPECIFIC = 0x01, OF_MAKER = 0x04, FROM_SERVER = 0x08, NO_DEFAULT_RESPONSE = 0x10;
constexpr uint8_t READ = 0x00, READ_RESPONSE = 0x01, WRITE = 0x02, WRITE_RESPONSE = 0x04,
                  WRITE_UNANSWERED = 0x05, CONFIGURE = 0x06, CONFIGURE_RESPONSE = 0x07,
                  REPORT = 0x0A, DEFAULT_RESPONSE = 0x0B;
// The longest header make_frame writes is 5 bytes: control, two of maker code, sequence number and
// command.
constexpr size_t PAYLOAD_MAX = RADIO_FRAME_MAX - 5;

// One row covers the types from first to last. In a growing row each step up adds a byte, and an
// analog type carries a reportable change when reporting is configured.
struct TYPES_S {
    uint8_t first, last;
    uint8_t size;  // of the first; of a text, the size of its length
    bool growing = false;
    bool analog = false;
    bool text = false;
};
constexpr TYPES_S TYPES[] = {
    {0x08, 0x0F, 1, true},
    {0x10, 0x10, 1},
    {0x18, 0x1F, 1, true},
    {0x20, 0x27, 1, true, true},
    {0x28, 0x2F, 1, true, true},
    {0x30, 0x31, 1, true},
    {0x38, 0x38, 2, false, true},
    {0x39, 0x39, 4, false, true},
    {0x3A, 0x3A, 8, false, true},
    {0x41, 0x42, 1, false, false, true},
    {0x43, 0x44, 2, false, false, true},
    {0xE0, 0xE2, 4, false, true},
    {0xE8, 0xE9, 2},
    {0xF0, 0xF0, 8},
    {0xF1, 0xF1, 16},
};

const TYPES_S* find_type(uint8_t type) {
    for (const TYPES_S& row : TYPES)
        if (row.first <= type && type <= row.last) return &row;
    return nullptr;
}

bool has(const std::vector<uint16_t>& clusters, uint16_t cluster) {
    return std::ranges::count(clusters, cluster);
}

RADIO_FRAME_S make_frame(const RADIO_NODE_S& node, RADIO_ATTR_S from, bool specific,
                         uint8_t sequence, uint8_t command, std::span<const uint8_t> payload) {
    RADIO_FRAME_S frame = {.cluster = from.cluster, .endpoint = from.endpoint};
    // Frames go out as from the server. Only an endpoint that has the cluster as a client and not
    // as a server flips the direction; with both, it stays the server.
    uint8_t control = NO_DEFAULT_RESPONSE | FROM_SERVER | (specific ? SPECIFIC : 0);
    for (const RADIO_ENDPOINT_S& endpoint : node.endpoints) {
        if (endpoint.number != from.endpoint) continue;
        if (has(endpoint.clients, from.cluster) && !has(endpoint.servers, from.cluster))
            control ^= FROM_SERVER;
    }
    ByteWriter out;
    if (from.maker)
        out.u8(control | OF_MAKER).le16(from.maker);
    else
        out.u8(control);
    frame.bytes = out.u8(sequence).u8(command).bytes(payload).take();
    return frame;
}

// Each sequence number has one timer, so a new repeat replaces the pending one. The first sending
// is left to the caller: with times at 5, up to five more follow, each setting up the next. The
// callback holds a reference to the node, which must outlive the timer.
void repeat_later(RADIO_NODE_S& node, const RADIO_FRAME_S& frame, int times) {
    constexpr int64_t ANSWER_MS = 1500;
    RADIO_TIMER& timer = node.unanswered[frame.sequence()];
    node.air->time.restart(timer, plat_peer_ms(ANSWER_MS), [&node, frame, times] {
        // A fast clock puts this off for so long that it may not be true any more.
        const bool is_put_off = plat_peer_ms(ANSWER_MS) > ANSWER_MS;
        // A different zcl_sequence means the device has made a newer frame since, so this one is
        // dropped and its repeats end.
        if (is_put_off && node.zcl_sequence != frame.sequence()) return;
        air_send(node, frame);
        if (times > 1) repeat_later(node, frame, times - 1);
    });
}

RADIO_FRAME_S own_frame(RADIO_NODE_S& node, RADIO_ATTR_S from, bool specific, uint8_t command,
                        std::span<const uint8_t> payload) {
    RADIO_FRAME_S frame = make_frame(node, from, specific, ++node.zcl_sequence, command, payload);
    if (!node.insists) return frame;
    // make_frame has set this bit, so the XOR clears it and asks the peer for a default response.
    // That response is what stops the repeats.
    frame.bytes[0] ^= NO_DEFAULT_RESPONSE;
    repeat_later(node, frame, 5);
    return frame;
}

// Turns the request around: same sequence number, profile and host endpoint, and the cluster,
// endpoint and maker code from call.at(0), whose attribute id goes unused. Setting answered keeps
// serve from adding a default response.
void send_answer(RADIO_CALL_S& call, bool specific, uint8_t command,
                 std::span<const uint8_t> payload) {
    RADIO_FRAME_S frame =
        make_frame(call.node, call.at(0), specific, call.frame.sequence(), command, payload);
    frame.profile = call.frame.profile;
    frame.host_endpoint = call.frame.host_endpoint;
    air_send(call.node, frame);
    call.answered = true;
}

// DPs lie among the attributes, but are none.
RADIO_SLOT_S* attribute(RADIO_CALL_S& call, uint16_t id) {
    return call.frame.cluster == RADIO_DP_CLUSTER ? nullptr : device_slot(call.node, call.at(id));
}

RADIO_ZCL_E on_read(RADIO_CALL_S& call) {
    // The payload is a list of two-byte ids, so an odd length can't be right.
    if (call.in.left() % 2) return malformed;
    ByteWriter out;
    // An answers_at_most of 0 means no limit. With a limit of 2 and three ids asked for, the third
    // gets no_room if refuses_rest is set, and is otherwise left out of the response.
    const int most = call.node.answers_at_most ? call.node.answers_at_most : INT_MAX;
    for (int answers = 0; call.in.left(); answers++) {
        if (answers >= most && !call.node.refuses_rest) break;
        const uint16_t id = call.in.le16();
        cluster_before_read(call.node, call.at(id));
        ByteWriter record;
        if (answers >= most)
            record.le16(id).u8(uint8_t(no_room));
        else if (const RADIO_SLOT_S* slot = attribute(call, id))
            record.le16(id).u8(0).u8(slot->value.type).bytes(slot->value.bytes);
        else
            record.le16(id).u8(uint8_t(no_attribute));
        // A record that no longer fits ends the response, and the ids after it go without an
        // answer. With answers_apart, out stays empty, so each record is measured alone.
        if (out.size() + record.size() > PAYLOAD_MAX) break;
        if (call.node.answers_apart)
            call.answer(READ_RESPONSE, record.view());
        else
            out.bytes(record.view());
    }
    if (!call.node.answers_apart) call.answer(READ_RESPONSE, out.view());
    return ok;
}

// The order of the checks decides which status is reported: a read-only attribute written with the
// wrong type gives invalid_type. The value is stored before cluster_written is called, so that
// call comes after the change.
RADIO_ZCL_E write_one(RADIO_CALL_S& call, uint16_t id, uint8_t type, const RADIO_BYTES& bytes) {
    RADIO_SLOT_S* slot = attribute(call, id);
    if (!slot) return no_attribute;
    if (slot->value.type != type) return invalid_type;
    if (!slot->value.writable) return read_only;
    device_store(call.node, *slot, bytes);
    cluster_written(call.node, slot->value.at);
    return ok;
}

// The response lists what failed, or is one 0.
RADIO_ZCL_E on_write(RADIO_CALL_S& call) {
    ByteWriter failed;
    while (call.in.left()) {
        const uint16_t id = call.in.le16();
        const uint8_t type = call.in.u8();
        const RADIO_BYTES bytes = radio_zcl_value(call.in, type);
        // Records ahead of the malformed one have been written by now. The failures gathered so
        // far are not sent, as the status goes back instead.
        if (!call.in.ok()) return malformed;
        if (const RADIO_ZCL_E status = write_one(call, id, type, bytes); status != ok)
            failed.u8(uint8_t(status)).le16(id);
    }
    if (!failed.size()) failed.u8(0);
    if (call.frame.command() == WRITE) call.answer(WRITE_RESPONSE, failed.view());
    // Set for an unanswered write too, where nothing was sent, so that serve stays silent even if
    // some records failed.
    call.answered = true;
    return ok;
}

RADIO_ZCL_E configure_one(RADIO_SLOT_S* slot, uint8_t type, const RADIO_REPORTING_S& reporting) {
    if (!slot) return no_attribute;
    if (slot->value.type != type) return invalid_type;
    // A max_s of 0 skips the comparison: min 10 with max 0 is accepted, min 10 with max 5 is not.
    if (reporting.max_s && reporting.max_s < reporting.min_s) return invalid_value;
    device_configure(*slot, reporting);
    return ok;
}

RADIO_ZCL_E on_configure(RADIO_CALL_S& call) {
    ByteReader& in = call.in;
    ByteWriter failed;
    while (in.left()) {
        if (in.u8() != 0) return invalid_field;  // it expects no reports itself
        const uint16_t id = in.le16();
        const uint8_t type = in.u8();
        // Braces make the two reads happen from left to right; as plain function arguments their
        // order would be open.
        RADIO_REPORTING_S reporting = {in.le16(), in.le16()};
        if (const TYPES_S* row = find_type(type); row && row->analog) {
            // Only analog types have this field, and it is as wide as the type. Reading it for
            // another type would shift every record after it. The change is kept in 32 bits.
            const RADIO_BYTES change = radio_zcl_value(in, type);
            reporting.change = uint32_t(ByteReader(change).le(change.size()));
        }
        if (!in.ok()) return malformed;
        if (const auto status = configure_one(attribute(call, id), type, reporting); status != ok)
            failed.u8(uint8_t(status)).u8(0).le16(id);
    }
    if (!failed.size()) failed.u8(0);
    call.answer(CONFIGURE_RESPONSE, failed.view());
    return ok;
}

// Takes responses and reports without acting on them. Without these rows they would be refused as
// no_global_command.
RADIO_ZCL_E on_nothing(RADIO_CALL_S&) {
    return ok;
}

struct GLOBAL_S {
    uint8_t id;
    RADIO_ZCL_E (*run)(RADIO_CALL_S& call);
};
constexpr GLOBAL_S GLOBALS[] = {
    {READ, on_read},           {WRITE, on_write},           {WRITE_UNANSWERED, on_write},
    {CONFIGURE, on_configure}, {READ_RESPONSE, on_nothing}, {REPORT, on_nothing},
};

// Global commands are found by id alone, the others by cluster and id. The role's table is
// searched first, so its command wins over a general one for the same cluster and id. A payload
// shorter than the command's least is refused here, so a handler can count on that many bytes.
RADIO_ZCL_E run_command(RADIO_CALL_S& call) {
    const uint8_t id = call.frame.command();
    if (!call.frame.specific()) {
        const auto* global = std::ranges::find(GLOBALS, id, &GLOBAL_S::id);
        return global == std::end(GLOBALS) ? no_global_command : global->run(call);
    }
    if (call.frame.maker()) return no_maker_command;
    const RADIO_ROLE_S* role = role_of(call.node);
    for (const auto table : {role ? role->commands : std::span<const RADIO_CLUSTER_COMMAND_S>(),
                             cluster_commands(), groups_commands(), dp_cluster_commands(),
                             block_transfer_commands(), ota_client_commands()})
        for (const RADIO_CLUSTER_COMMAND_S& command : table)
            if (command.cluster == call.frame.cluster && command.id == id)
                return call.in.left() < command.least ? malformed : command.run(call);
    return no_command;
}

void serve(RADIO_NODE_S& node, const RADIO_FRAME_S& frame, uint8_t endpoint, bool has_cluster) {
    RADIO_CALL_S call = {node, frame, endpoint,
                         ByteReader(std::span(frame.bytes).subspan(frame.header()))};
    const RADIO_ZCL_E status = has_cluster ? run_command(call) : no_cluster;
    if (call.answered || frame.to != RADIO_TO_E::one) return;
    // The sender's flag suppresses only a success. A missing cluster, for instance, is still
    // reported as the command id followed by 0xC3, but just to a frame sent to one device.
    if (status == ok && frame.bytes[0] & NO_DEFAULT_RESPONSE) return;
    send_answer(call, false, DEFAULT_RESPONSE, RADIO_BYTES{frame.command(), uint8_t(status)});
}

bool is_addressed(const RADIO_NODE_S& node, const RADIO_FRAME_S& frame, uint8_t endpoint) {
    // Membership belongs to an endpoint, not to the device, so a group frame may reach some
    // endpoints and pass over others.
    if (frame.to == RADIO_TO_E::group)
        return std::ranges::count(node.groups, RADIO_MEMBER_S{endpoint, frame.group});
    return frame.endpoint == endpoint || frame.endpoint == RADIO_ALL_ENDPOINTS;
}

}  // namespace

void RADIO_CALL_S::answer(uint8_t command, std::span<const uint8_t> payload) {
    send_answer(*this, frame.specific(), command, payload);
}

void radio_zcl_receive(RADIO_NODE_S& node, const RADIO_FRAME_S& frame) {
    if (frame.bytes.size() < frame.header()) return;
    // Handled before any endpoint sees it and never answered; otherwise two sides could go on
    // answering each other's default responses.
    if (!frame.specific() && frame.command() == DEFAULT_RESPONSE)
        return node.air->time.cancel(node.unanswered[frame.sequence()]);
    std::optional<uint8_t> refuser;
    bool served = false;
    for (const RADIO_ENDPOINT_S& endpoint : node.endpoints) {
        if (!is_addressed(node, frame, endpoint.number)) continue;
        const bool to_client = frame.bytes[0] & FROM_SERVER;
        // A frame from a server is meant for the client side of the cluster, and the other way
        // round.
        if (has(to_client ? endpoint.clients : endpoint.servers, frame.cluster)) {
            serve(node, frame, endpoint.number, true);
            served = true;
        } else if (!refuser) {
            refuser = endpoint.number;
        }
    }
    // Refuses once at most, in the name of the first addressed endpoint without the cluster, and
    // only if no other endpoint took the frame. A frame to all endpoints so draws no refusal when
    // just one of them has the cluster.
    if (refuser && !served) serve(node, frame, *refuser, false);
    device_report(node);
}

RADIO_FRAME_S radio_zcl_report(RADIO_NODE_S& node, RADIO_ATTR_S from,
                               std::span<const uint8_t> records) {
    return own_frame(node, from, false, REPORT, records);
}

RADIO_FRAME_S radio_zcl_command(RADIO_NODE_S& node, RADIO_ATTR_S from, uint8_t command,
                                std::span<const uint8_t> payload) {
    return own_frame(node, from, true, command, payload);
}

RADIO_BYTES radio_zcl_value(ByteReader& in, uint8_t type) {
    const TYPES_S* row = find_type(type);
    if (!row) {
        // Failing the reader is how callers learn of this, since empty bytes alone could be taken
        // for a value.
        in.fail();
        return {};
    }
    // Type 0x23 lies three above the first of its row, 0x20, so it takes 1 + 3 = 4 bytes.
    size_t size = row->size + (row->growing ? type - row->first : 0);
    // The length is read from a copy of the reader, so it stays part of the value: a 0x42 text of
    // length 5 yields 6 bytes.
    if (row->text) size += size_t(ByteReader(in).le(row->size));
    const auto bytes = in.bytes(size);
    return {bytes.begin(), bytes.end()};
}

bool radio_zcl_is_signed(uint8_t type) {
    return type >= 0x28 && type <= 0x2F;
}
