/*
 * Turns the raw parameters of a callback into a record and hands it to the part of the kit that
 * acts on it, or straight to a hook. zb_ezsp_dispatch finds the handler by id and gives it a
 * ByteReader; the handler reads the fields in the order they travel and tests in.ok() once before
 * it passes anything on. The reader remembers a failed read, so that one test covers every read
 * before it. No state is kept here between two callbacks.
 */
#include "platform/zigbee/ezsp_callbacks.h"

#include <algorithm>

#include "platform/zigbee/ezsp_fields.h"
#include "platform/zigbee/framework.h"
#include "platform/zigbee/green_power.h"
#include "platform/zigbee/joining.h"
#include "platform/zigbee/network_creator.h"
#include "platform/zigbee/source_routes.h"
#include "runtime/tal_log.h"

namespace {

void on_stack_status(ByteReader& in) {
    const uint8_t status = in.u8();
    if (in.ok()) zb_on_stack_status(status);
}

void on_incoming_message(ByteReader& in) {
    enum : uint8_t { UNICAST, REPLY, GROUP, OWN_GROUP, BROADCAST };  // and further ones of our own
    const uint8_t type = in.u8();
    const ZB_CAST_E cast = type == GROUP       ? ZB_CAST_E::group
                           : type == BROADCAST ? ZB_CAST_E::broadcast
                                               : ZB_CAST_E::unicast;
    // Braces evaluate their initializers from left to right, so the reads follow the bytes; in the
    // parentheses of a function call the order would be open. Other records here rely on the same
    // rule.
    ZB_MESSAGE_S message{cast, zb_read_aps(in), in.u8(), in.i8(), in.le16()};
    in.skip(2);  // places in the binding and the address table
    message.bytes = in.bytes(in.u8());
    // OWN_GROUP and the types beyond BROADCAST are our own sends coming back; handed on, they
    // would be served like messages from another node.
    if (in.ok() && type != OWN_GROUP && type <= BROADCAST) zb_on_message(message);
}

void on_message_sent(ByteReader& in) {
    const bool direct = in.u8() == 0;
    ZB_SENT_S sent{.destination = in.le16(), .aps = zb_read_aps(in)};
    in.skip(1);  // the tag
    sent.status = in.u8();
    sent.bytes = in.bytes(in.u8());
    // The type is 0 for a send by node id, the same 0 that ezspSendUnicast puts first. Otherwise
    // the destination decides: from ZB_BROADCAST_MIN upwards it is a broadcast, below that a
    // group.
    if (!direct)
        sent.cast = sent.destination >= ZB_BROADCAST_MIN ? ZB_CAST_E::broadcast : ZB_CAST_E::group;
    if (in.ok()) zb_on_sent(sent);
}

void on_trust_center_join(ByteReader& in) {
    const ZB_JOIN_S join{in.le16(), in.array<8>(), in.u8(), in.u8(), in.le16()};
    if (in.ok()) zb_on_join(join);
}

void on_key_establishment(ByteReader& in) {
    const EUI64 partner = in.array<8>();
    const uint8_t status = in.u8();
    if (in.ok()) zb_on_key_status(partner, status);
}

void on_route_record(ByteReader& in) {
    const uint16_t node = in.le16();
    in.skip(8 + 2);  // its EUI-64, LQI and RSSI
    // The count sizes the list before the node ids are read. If fewer bytes follow than it
    // promises, the test below drops the whole route, not just its end.
    std::vector<uint16_t> relays(in.u8());
    for (uint16_t& relay : relays) relay = in.le16();
    if (in.ok()) zb_source_route_record(node, relays);
}

void on_network_found(ByteReader& in) {
    ZB_SCAN_RESULT_S found;
    found.channel = in.u8();
    found.pan_id = in.le16();
    in.skip(8 + 3);  // extended PAN id, whether it is open, stack profile, update id
    found.lqi = in.u8();
    found.rssi = in.i8();
    if (in.ok()) zb_on_scan_result(found);
}

void on_energy_result(ByteReader& in) {
    // An energy scan finds no network, so pan_id keeps its default; both kinds of result go to the
    // same receiver.
    const ZB_SCAN_RESULT_S energy{.channel = in.u8(), .rssi = in.i8()};
    if (in.ok()) zb_on_scan_result(energy);
}

void on_scan_complete(ByteReader& in) {
    in.skip(1);  // the channel
    const uint8_t status = in.u8();
    if (in.ok()) zb_on_scan_complete(status);
}

void on_custom_frame(ByteReader& in) {
    const ZB_BYTES payload = in.bytes(in.u8());
    if (in.ok()) zb_call(zb_hooks().custom_frame, payload);
}

void on_test_packet(ByteReader& in) {
    const uint8_t lqi = in.u8();
    const int8_t rssi = in.i8();
    const ZB_BYTES packet = in.bytes(in.u8());
    if (in.ok()) zb_call(zb_hooks().mfglib_rx, lqi, rssi, packet);
}

// ? The layout could not be checked.
void on_green_power_frame(ByteReader& in) {
    constexpr uint8_t NO_PROXY_ENTRY = 0xFF;
    const uint8_t status = in.u8();
    const uint8_t link = in.u8();
    in.skip(1);  // the sequence number
    ZB_GP_FRAME_S frame;
    frame.address.application = in.u8();
    frame.address.id = in.array<8>();
    frame.address.endpoint = in.u8();
    // A source ID takes four of the eight bytes. The rest is zeroed, so that leftovers there do
    // not become part of the address.
    if (frame.address.application == ZB_GP_BY_SOURCE_ID)
        std::fill(frame.address.id.begin() + 4, frame.address.id.end(), 0);
    in.skip(4);  // security level, key type, two flags
    frame.counter = in.le32();
    frame.command = in.u8();
    in.skip(4);  // the MIC
    const bool paired = in.u8() != NO_PROXY_ENTRY;
    frame.payload = in.bytes(in.u8());
    // With another status the co-processor could not verify the frame.
    if (in.ok()) zb_on_gp_frame(frame, link, paired && status == ZB_OK);
}

struct CALLBACK_S {
    uint16_t id;
    void (*run)(ByteReader& in);
};

constexpr CALLBACK_S CALLBACKS[] = {
    {0x45, on_incoming_message},   //
    {0x3F, on_message_sent},       //
    {0x59, on_route_record},       //
    {0x19, on_stack_status},       //
    {0x24, on_trust_center_join},  //
    {0x9B, on_key_establishment},  //
    {0x1B, on_network_found},      //
    {0x48, on_energy_result},      //
    {0x1C, on_scan_complete},      //
    {0x54, on_custom_frame},       //
    {0x8E, on_test_packet},        //
    {0xC5, on_green_power_frame},
};

}  // namespace

void zb_ezsp_dispatch(uint16_t id, ZB_BYTES parameters) {
    const auto* callback = std::ranges::find(CALLBACKS, id, &CALLBACK_S::id);
    if (callback == std::end(CALLBACKS)) return;
    ByteReader in(parameters);
    callback->run(in);
    // The handler has already dropped the record by the same flag; this only leaves a trace.
    if (!in.ok()) PR_WARN("ezsp: callback 0x%02x is cut off at %zu bytes", id, parameters.size());
}
