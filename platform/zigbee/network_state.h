// The network as the co-processor last told it, so that asking costs nothing.
//
// Renewed at the start, at every stack status and by the commands that change it.
#pragma once

#include "platform/zigbee/zigbee_types.h"

struct ZB_NETWORK_S {
    EUI64 eui64{};  // our own
    uint16_t node_id = ZB_NO_NODE;
    EmberNetworkStatus state = ZB_STATE_UNKNOWN;
    ZB_NETWORK_PARAMETERS_S parameters{.pan_id = 0xFFFF};
};

const ZB_NETWORK_S& zb_network();
void zb_network_renew();  // without an answer the state is unknown, and the rest stays

inline uint16_t emberAfGetNodeId() {
    return zb_network().node_id;
}
inline uint16_t emberAfGetPanId() {
    return zb_network().parameters.pan_id;
}
inline EmberNetworkStatus emberAfNetworkState() {
    return zb_network().state;
}
