#include "platform/zigbee/zdo.h"

#include <set>

#include "platform/zigbee/device_table.h"
#include "platform/zigbee/framework.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint8_t NOT_SUPPORTED = 0x84;
constexpr uint8_t BIND_TO_ONE = 3;
constexpr uint16_t SINGLE_RESPONSE = 0;  // request type and start index: no list of children

struct STATE_S {
    uint8_t sequence = 0;
    std::set<EUI64> sought;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

EmberStatus request(uint16_t node, uint16_t cluster, uint16_t options, const ByteWriter& fields) {
    const uint8_t sequence = ++state().sequence & 0x7F;  // the co-processor uses the upper half
    return zb_zdo_send(node, cluster, options,
                       ByteWriter().u8(sequence).bytes(fields.view()).view());
}

void on_address_response(const ZB_MESSAGE_S& message) {
    ByteReader in(message.bytes);
    in.skip(1);
    if (in.u8() != ZB_OK) return;
    const EUI64 eui64 = in.array<8>();
    const uint16_t node = in.le16();
    if (!in.ok()) {
        PR_WARN("node 0x%04x: its address response is cut off", message.sender);
    } else if (state().sought.erase(eui64) > 0) {
        zb_call(zb_hooks().address_response, eui64, node);
    }
}

}  // namespace

EmberStatus zb_zdo_send(uint16_t node, uint16_t cluster, uint16_t options, ZB_BYTES bytes) {
    ZB_APS_S aps{.cluster = cluster, .options = options};
    return node >= ZB_BROADCAST_MIN && node != ZB_LOST_NODE ? emberAfSendBroadcast(node, aps, bytes)
                                                            : emberAfSendUnicast(node, aps, bytes);
}

EmberStatus zb_zdo_nwk_addr(const EUI64& eui64) {
    return request(ZB_BROADCAST_AWAKE, ZB_ZDO_NWK_ADDR, 0,
                   ByteWriter().bytes(eui64).le16(SINGLE_RESPONSE));
}

EmberStatus zb_zdo_ieee_addr(uint16_t node, uint16_t options) {
    return request(node, ZB_ZDO_IEEE_ADDR, options, ByteWriter().le16(node).le16(SINGLE_RESPONSE));
}

EmberStatus zb_zdo_simple_desc(uint16_t node, uint8_t endpoint, uint16_t options) {
    return request(node, ZB_ZDO_SIMPLE_DESC, options, ByteWriter().le16(node).u8(endpoint));
}

EmberStatus zb_zdo_active_ep(uint16_t node, uint16_t options) {
    return request(node, ZB_ZDO_ACTIVE_EP, options, ByteWriter().le16(node));
}

EmberStatus zb_zdo_mgmt_lqi(uint16_t node, uint8_t start_index, uint16_t options) {
    return request(node, ZB_ZDO_MGMT_LQI, options, ByteWriter().u8(start_index));
}

EmberStatus zb_zdo_permit_joining(uint8_t seconds) {
    return request(ZB_BROADCAST_ROUTERS, ZB_ZDO_MGMT_PERMIT_JOINING, 0,
                   ByteWriter().u8(seconds).u8(1));
}

EmberStatus zb_zdo_bind(uint16_t node, const ZB_BIND_S& bind, uint16_t options) {
    ByteWriter out;
    out.bytes(bind.source).u8(bind.source_endpoint).le16(bind.cluster);
    out.u8(BIND_TO_ONE).bytes(bind.destination).u8(bind.destination_endpoint);
    return request(node, ZB_ZDO_BIND, options, out);
}

EmberStatus zb_zdo_leave(uint16_t node, uint8_t flags, uint16_t options, const EUI64& who) {
    // As a broadcast it would empty the whole network.
    if (node >= ZB_BROADCAST_MIN) return ZB_BAD_ARGUMENT;
    EUI64 eui64 = who;  // zeros mean the receiver itself
    if (who == EUI64{}) emberAfDeviceTableGetEui64FromNodeId(node, eui64);
    const EmberStatus status =
        request(node, ZB_ZDO_MGMT_LEAVE, options, ByteWriter().bytes(eui64).u8(flags));
    zb_call(zb_hooks().node_state, node, ZB_DEVICE_LEAVE_SENT);
    if (status == ZB_OK) zb_call(zb_hooks().leave_sent, eui64, node, flags);
    return status;
}

EmberStatus emberAfFindNodeId(const EUI64& eui64) {
    std::set<EUI64>& sought = state().sought;
    if (sought.size() >= ZB_DEVICE_TABLE_SIZE) sought.clear();  // of devices that never answered
    const EmberStatus status = zb_zdo_nwk_addr(eui64);
    if (status == ZB_OK) sought.insert(eui64);
    return status;
}

void zb_zdo_on_message(const ZB_MESSAGE_S& message) {
    const uint16_t cluster = message.aps.cluster;
    if (message.bytes.empty()) {
        PR_WARN("node 0x%04x: ZDO frame 0x%04x is empty", message.sender, cluster);
    } else if (cluster == (ZB_ZDO_NWK_ADDR | ZB_ZDO_RESPONSE)) {
        on_address_response(message);
    } else if (cluster < ZB_ZDO_RESPONSE && cluster != ZB_ZDO_ANNOUNCE &&
               message.cast == ZB_CAST_E::unicast) {
        const uint8_t refusal[] = {message.bytes[0], NOT_SUPPORTED};
        // If it is lost, the device's own time-out says the same.
        (void)zb_zdo_send(message.sender, cluster | ZB_ZDO_RESPONSE, ZB_APS_RETRY, refusal);
    }
}
