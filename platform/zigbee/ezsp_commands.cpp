/*
 * Writes the parameters of each command as bytes, sends them through zb_ezsp_command and reads the
 * response back into records. Exchange carries one such round trip: its constructor sends and
 * waits, with_status takes a leading status, `in` reads the fields, and give hands them out if
 * everything was sound. order serves commands that answer with a status alone, order_and_renew
 * those that also change the network. Some responses have no status; their functions leave
 * with_status out, as it would shift the fields by a byte.
 */
#include "platform/zigbee/ezsp_commands.h"

#include "platform/zigbee/ezsp.h"
#include "platform/zigbee/ezsp_fields.h"
#include "platform/zigbee/network_state.h"

namespace {

using Put = ByteWriter;

// Sends a command, and reads its response. Without one, every read fails.
class Exchange final {
    const std::optional<std::vector<uint8_t>> response_;

public:
    explicit Exchange(uint8_t id, const Put& parameters = {})
        : response_(zb_ezsp_command(id, parameters.view())),
          in(response_ ? ZB_BYTES(*response_) : ZB_BYTES()) {
        // Without this an empty reader would still count as sound, and a command that reads no
        // fields, such as ezspSetManufacturerCode, would report ZB_OK though nothing came back.
        if (!response_) in.fail();
    }

    ByteReader in;

    // For a response that begins with a status: reads it, before all else.
    Exchange& with_status() {
        status_ = in.u8();
        return *this;
    }

    // The co-processor's own status comes first: a refusal may lack the fields that follow, and
    // the reads that then fail must not turn its reason into ZB_FAILED. Only after ZB_OK does a
    // failed read count.
    EmberStatus result() const { return status_ != ZB_OK ? status_ : in.ok() ? ZB_OK : ZB_FAILED; }

    // Arguments are evaluated before the body runs, so result() already knows whether the reads
    // that made `value` failed. In `ask.with_status().give(out, ask.in.u8())` the object is
    // evaluated before the arguments, a rule since C++17; that is why the status is read ahead of
    // the field.
    template <class T>
    EmberStatus give(T& out, T value) const {
        if (result() == ZB_OK) out = std::move(value);
        return result();
    }

private:
    EmberStatus status_ = ZB_OK;
};

// A command whose response is a status alone.
EmberStatus order(uint8_t id, const Put& parameters = {}) {
    return Exchange(id, parameters).with_status().result();
}

// A refused command, or one without a response, leaves zb_network() as it was.
EmberStatus order_and_renew(uint8_t id, const Put& parameters = {}) {
    const EmberStatus status = order(id, parameters);
    if (status == ZB_OK) zb_network_renew();
    return status;
}

// Puts the length in front as one byte: 0A 0B 0C becomes 03 0A 0B 0C. The count holds for 255
// bytes at most.
std::vector<uint8_t> counted(ZB_BYTES bytes) {
    return Put().u8(uint8_t(bytes.size())).bytes(bytes).take();
}

// Low byte first and without a count: 0x0006, 0x0300 become 06 00 00 03. The caller writes the
// count, in values and not in bytes.
std::vector<uint8_t> words(std::span<const uint16_t> values) {
    Put out;
    for (const uint16_t value : values) out.le16(value);
    return out.take();
}

EmberStatus ask_bytes(uint8_t id, const Put& parameters, std::vector<uint8_t>& out) {
    Exchange ask(id, parameters);
    // Three reads in a row: the status, then the length as the argument, then that many bytes.
    const ZB_BYTES bytes = ask.with_status().in.bytes(ask.in.u8());
    return ask.give(out, std::vector(bytes.begin(), bytes.end()));
}

EmberStatus ask_counters(uint8_t id, std::vector<uint16_t>& out) {
    Exchange ask(id);
    // The response has no count, so its length decides: 80 bytes give 40 counters, and 81 give 40
    // too, with the last byte left over. With no response the loop ends at once and give returns
    // ZB_FAILED.
    std::vector<uint16_t> counters;
    while (ask.in.left() >= 2) counters.push_back(ask.in.le16());
    return ask.give(out, counters);
}

// Expects the parameters up to and including the APS frame and any radius, and adds the tag, the
// length and the message. The sequence number comes from the response, so it reaches `aps` after
// the frame has been written, and `aps` stays as it was if the send is refused. ZB_OK means
// accepted; how the delivery ended arrives later in zb_on_sent.
EmberStatus send(uint8_t id, Put& parameters, ZB_APS_S& aps, ZB_BYTES message) {
    constexpr uint8_t TAG = 1;  // comes back with the end of the send; nobody looks at it
    Exchange ask(id, parameters.u8(TAG).bytes(counted(message)));
    return ask.with_status().give(aps.sequence, ask.in.u8());
}

}  // namespace

EmberStatus ezspVersion(uint8_t wanted_protocol, ZB_VERSION_S& version) {
    Exchange ask(0x00, Put().u8(wanted_protocol));
    return ask.give(version, {ask.in.u8(), ask.in.u8(), ask.in.le16()});
}

EmberStatus ezspGetConfigurationValue(uint8_t id, uint16_t& value) {
    Exchange ask(0x52, Put().u8(id));
    return ask.with_status().give(value, ask.in.le16());
}

EmberStatus ezspSetConfigurationValue(uint8_t id, uint16_t value) {
    return order(0x53, Put().u8(id).le16(value));
}

EmberStatus ezspSetPolicy(uint8_t id, uint8_t decision) {
    return order(0x55, Put().u8(id).u8(decision));
}

EmberStatus ezspGetValue(uint8_t id, std::vector<uint8_t>& value) {
    return ask_bytes(0xAA, Put().u8(id), value);
}

EmberStatus ezspSetValue(uint8_t id, ZB_BYTES value) {
    return order(0xAB, Put().u8(id).bytes(counted(value)));
}

EmberStatus ezspAddEndpoint(uint8_t endpoint, uint16_t profile, uint16_t device,
                            std::span<const uint16_t> servers, std::span<const uint16_t> clients) {
    Put out;
    out.u8(endpoint).le16(profile).le16(device).u8(0);
    // Both counts go ahead of both lists: one server and two clients give 01 02, then two bytes
    // and four.
    out.u8(uint8_t(servers.size())).u8(uint8_t(clients.size()));
    return order(0x02, out.bytes(words(servers)).bytes(words(clients)));
}

EmberStatus ezspSetManufacturerCode(uint16_t code) {
    return Exchange(0x15, Put().le16(code)).result();
}

EmberStatus ezspGetXncpInfo(uint16_t& maker, uint16_t& version) {
    Exchange ask(0x13);
    // Held back until the second number is read as well, so that maker and version are written
    // together or not at all.
    const uint16_t its_maker = ask.with_status().in.le16();
    if (ask.give(version, ask.in.le16()) == ZB_OK) maker = its_maker;
    return ask.result();
}

EmberStatus ezspCustomFrame(ZB_BYTES payload, std::vector<uint8_t>& reply) {
    return ask_bytes(0x47, Put().bytes(counted(payload)), reply);
}

EmberStatus ezspGetRandomNumber(uint16_t& value) {
    Exchange ask(0x49);
    return ask.with_status().give(value, ask.in.le16());
}

EmberStatus ezspLaunchStandaloneBootloader(uint8_t mode) {
    return order(0x8F, Put().u8(mode));
}

EmberStatus ezspReadCounters(std::vector<uint16_t>& counters) {
    return ask_counters(0xF1, counters);
}

EmberStatus ezspReadAndClearCounters(std::vector<uint16_t>& counters) {
    return ask_counters(0x65, counters);
}

// Does not renew zb_network() itself; zb_framework_start does so afterwards, also when the answer
// is ZB_NOT_JOINED.
EmberStatus ezspNetworkInit() {
    return order(0x17, Put().le16(0));  // ? no options
}

EmberNetworkStatus ezspNetworkState() {
    Exchange ask(0x18);
    const uint8_t state = ask.in.u8();
    return ask.in.ok() ? state : ZB_STATE_UNKNOWN;
}

EmberStatus ezspStartScan(ZB_SCAN_E kind, uint32_t channel_mask, uint8_t duration) {
    return order(0x1A, Put().u8(uint8_t(kind)).le32(channel_mask).u8(duration));
}

EmberStatus ezspFormNetwork(const ZB_NETWORK_PARAMETERS_S& parameters) {
    Put out;
    // The same record that ezspGetNetworkParameters reads, there after a status and the node's
    // type: a change of its order has to be made in both.
    out.bytes(parameters.extended_pan_id).le16(parameters.pan_id).u8(uint8_t(parameters.power_dbm));
    out.u8(parameters.channel).u8(0).le16(ZB_COORDINATOR);  // join method, manager
    return order_and_renew(0x1E, out.u8(parameters.update_id).le32(parameters.channel_mask));
}

EmberStatus ezspLeaveNetwork() {
    return order_and_renew(0x20);
}

EmberStatus ezspPermitJoining(uint8_t seconds) {
    return order(0x22, Put().u8(seconds));
}

EmberStatus ezspGetEui64(EUI64& eui64) {
    Exchange ask(0x26);
    return ask.give(eui64, ask.in.array<8>());
}

uint16_t ezspGetNodeId() {
    Exchange ask(0x27);
    const uint16_t node = ask.in.le16();
    return ask.in.ok() ? node : ZB_NO_NODE;
}

EmberStatus ezspGetNetworkParameters(ZB_NETWORK_PARAMETERS_S& parameters) {
    Exchange ask(0x28);
    ask.with_status().in.skip(1);  // the node's type
    ZB_NETWORK_PARAMETERS_S got{ask.in.array<8>(), ask.in.le16(), ask.in.i8(), ask.in.u8()};
    ask.in.skip(3);  // join method, manager
    got.update_id = ask.in.u8();
    got.channel_mask = ask.in.le32();
    return ask.give(parameters, got);
}

EmberStatus ezspLookupEui64ByNodeId(uint16_t node, EUI64& eui64) {
    Exchange ask(0x61, Put().le16(node));
    return ask.with_status().give(eui64, ask.in.array<8>());
}

EmberStatus ezspGetRadioParameters(uint8_t interface, ZB_RADIO_S& radio) {
    Exchange ask(0xFD, Put().u8(interface));  // ?
    return ask.with_status().give(radio, {ask.in.i8(), ask.in.u8(), ask.in.u8()});
}

EmberStatus ezspSetRadioPower(int8_t power_dbm) {
    // The cast keeps the bits of a negative power: -8 dBm travels as 0xF8.
    return order_and_renew(0x99, Put().u8(uint8_t(power_dbm)));
}

EmberStatus ezspSetRadioChannel(uint8_t channel) {
    return order_and_renew(0x9A, Put().u8(channel));
}

EmberStatus ezspSendUnicast(uint16_t node, ZB_APS_S& aps, ZB_BYTES message) {
    return send(0x34, Put().u8(0).le16(node).bytes(zb_aps_bytes(aps)), aps, message);
}

EmberStatus ezspSendBroadcast(uint16_t address, ZB_APS_S& aps, uint8_t radius, ZB_BYTES message) {
    return send(0x36, Put().le16(address).bytes(zb_aps_bytes(aps)).u8(radius), aps, message);
}

EmberStatus ezspSendMulticast(ZB_APS_S& aps, uint8_t hops, uint8_t nonmember_radius,
                              ZB_BYTES message) {
    return send(0x38, Put().bytes(zb_aps_bytes(aps)).u8(hops).u8(nonmember_radius), aps, message);
}

EmberStatus ezspSendManyToOneRouteRequest(uint16_t concentrator_type, uint8_t radius) {
    return order(0x41, Put().le16(concentrator_type).u8(radius));
}

EmberStatus ezspSetSourceRoute(uint16_t node, std::span<const uint16_t> relays) {
    return order(0x5A, Put().le16(node).u8(uint8_t(relays.size())).bytes(words(relays)));
}

EmberStatus ezspSetInitialSecurityState(const ZB_SECURITY_S& security) {
    Put out;
    // The link key travels first. Both keys have the same type, so the compiler would not notice
    // if they changed places.
    out.le16(security.bitmask).bytes(security.link_key).bytes(security.network_key);
    return order(0x68, out.u8(security.key_sequence).bytes(EUI64{}));
}

EmberStatus ezspGetKey(uint8_t type, ZB_KEY_INFO_S& info) {
    Exchange ask(0x6A, Put().u8(type));
    ask.with_status().in.skip(3);  // which fields count, and the type
    const ZB_KEY_INFO_S got{ask.in.array<16>(), ask.in.le32(), ask.in.le32(), ask.in.u8()};
    ask.in.skip(8);  // the partner
    return ask.give(info, got);
}

EmberStatus ezspAddTransientLinkKey(const EUI64& partner, const ZB_KEY& key) {
    return order(0xAF, Put().bytes(partner).bytes(key));
}

EmberStatus ezspClearTransientLinkKeys() {
    return Exchange(0x6B).result();  // ?
}

uint8_t ezspNeighborCount() {
    // A failed read gives 0, so a missing response looks like an empty table.
    return Exchange(0x7A).in.u8();
}

EmberStatus ezspGetNeighbor(uint8_t index, ZB_NEIGHBOR_S& neighbor) {
    Exchange ask(0x79, Put().u8(index));
    ByteReader& in = ask.with_status().in;
    // Filled by position: the four single bytes are lqi, in_cost, out_cost and age. Reordering
    // these members of ZB_NEIGHBOR_S would mix them up without an error; the same goes for the
    // routes and bindings below.
    return ask.give(neighbor, {in.le16(), in.u8(), in.u8(), in.u8(), in.u8(), in.array<8>()});
}

EmberStatus ezspGetRouteTableEntry(uint8_t index, ZB_ROUTE_S& route) {
    Exchange ask(0x7B, Put().u8(index));
    ByteReader& in = ask.with_status().in;
    return ask.give(route, {in.le16(), in.le16(), in.u8(), in.u8()});
}

EmberStatus ezspGetChildData(uint8_t index, ZB_CHILD_S& child) {
    Exchange ask(0x4A, Put().u8(index));
    return ask.with_status().give(child, {ask.in.array<8>(), ask.in.u8(), ask.in.le16()});  // ?
}

EmberStatus ezspGetBinding(uint8_t index, ZB_BINDING_S& binding) {
    Exchange ask(0x2C, Put().u8(index));
    ByteReader& in = ask.with_status().in;
    return ask.give(binding, {in.u8(), in.u8(), in.le16(), in.u8(), in.array<8>()});
}

EmberStatus ezspClearBindingTable() {
    return order(0x2A);
}

EmberStatus ezspMfglibStart(bool receive) {
    return order(0x83, Put().u8(receive));
}

EmberStatus ezspMfglibEnd() {
    return order(0x84);
}

EmberStatus ezspMfglibSendPacket(ZB_BYTES packet) {
    return order(0x89, Put().bytes(counted(packet)));
}

EmberStatus ezspMfglibSetChannel(uint8_t channel) {
    return order(0x8A, Put().u8(channel));
}

uint8_t ezspMfglibGetChannel() {
    return Exchange(0x8B).in.u8();
}

EmberStatus ezspMfglibSetPower(uint16_t mode, int8_t power_dbm) {
    return order(0x8C, Put().le16(mode).u8(uint8_t(power_dbm)));
}

int8_t ezspMfglibGetPower() {
    // 0 dBm is a valid power too, so the result does not tell it from a missing response.
    return Exchange(0x8D).in.i8();
}

// ? The layout could not be checked.
bool ezspGpProxyTableProcessGpPairing(const ZB_GP_PAIRING_S& pairing) {
    const ZB_GPD_ADDRESS_S& address = pairing.address;
    Put out;
    out.le32(pairing.options).u8(address.application).bytes(address.id).u8(address.endpoint);
    // The mode is also part of the options, in bits 5 and 6: options of 0x40 give 2. Here it
    // travels once more as a byte of its own.
    out.u8(pairing.mode()).le16(pairing.sink_node).le16(pairing.sink_group).le16(pairing.alias);
    out.bytes(pairing.sink_eui64).bytes(pairing.key).le32(pairing.counter).u8(pairing.radius);
    return Exchange(0xC9, out).in.u8() != 0;
}

EmberStatus ezspGpProxyTableGetEntry(uint8_t index, bool& in_use) {
    Exchange ask(0xC8, Put().u8(index));
    return ask.with_status().give(in_use, ask.in.u8() != 0xFF);  // ? the rest stays unread
}

EmberStatus ezspGpSinkTableClearAll() {
    return Exchange(0xE2).result();  // ?
}
