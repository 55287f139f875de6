// ZDO: questions to a device about itself. The answers arrive at the hook `pre_zdo`.
#pragma once

#include "platform/zigbee/zigbee_types.h"

enum : uint16_t {
    ZB_ZDO_NWK_ADDR = 0x0000,
    ZB_ZDO_IEEE_ADDR = 0x0001,
    ZB_ZDO_SIMPLE_DESC = 0x0004,
    ZB_ZDO_ACTIVE_EP = 0x0005,
    ZB_ZDO_ANNOUNCE = 0x0013,
    ZB_ZDO_BIND = 0x0021,
    ZB_ZDO_MGMT_LQI = 0x0031,
    ZB_ZDO_MGMT_LEAVE = 0x0034,
    ZB_ZDO_MGMT_PERMIT_JOINING = 0x0036,
    ZB_ZDO_RESPONSE = 0x8000,  // added to a request's cluster
};

// The bytes as they are, from and to endpoint 0. `node` may be a broadcast
// address; `options` are those of the APS frame.
EmberStatus zb_zdo_send(uint16_t node, uint16_t cluster, uint16_t options, ZB_BYTES bytes);

// These put their own sequence number in front.
EmberStatus zb_zdo_nwk_addr(const EUI64& eui64);  // a broadcast
EmberStatus zb_zdo_ieee_addr(uint16_t node, uint16_t options);
EmberStatus zb_zdo_simple_desc(uint16_t node, uint8_t endpoint, uint16_t options);
EmberStatus zb_zdo_active_ep(uint16_t node, uint16_t options);
EmberStatus zb_zdo_mgmt_lqi(uint16_t node, uint8_t start_index, uint16_t options);
EmberStatus zb_zdo_permit_joining(uint8_t seconds);  // to all routers

struct ZB_BIND_S {
    EUI64 source{};
    uint8_t source_endpoint = 0;
    uint16_t cluster = 0;
    EUI64 destination{};
    uint8_t destination_endpoint = 0;
};
EmberStatus zb_zdo_bind(uint16_t node, const ZB_BIND_S& bind, uint16_t options);

// Sends a node away; then the hooks `node_state` and, if it went out, `leave_sent`. With
// `who` nobody else obeys who may have that node id.
EmberStatus zb_zdo_leave(uint16_t node, uint8_t flags, uint16_t options, const EUI64& who = {});

// zb_zdo_nwk_addr, whose answer also goes to the hook `address_response`.
EmberStatus emberAfFindNodeId(const EUI64& eui64);

// For the framework: a message for endpoint 0 that nobody has consumed.
void zb_zdo_on_message(const ZB_MESSAGE_S& message);
