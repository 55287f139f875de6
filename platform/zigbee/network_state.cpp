#include "platform/zigbee/network_state.h"

#include "platform/zigbee/ezsp_commands.h"

namespace {

constinit ZB_NETWORK_S network;

}  // namespace

const ZB_NETWORK_S& zb_network() {
    return network;
}

void zb_network_renew() {
    ZB_NETWORK_S now{.state = ezspNetworkState()};
    bool known = now.state != ZB_STATE_UNKNOWN && ezspGetEui64(now.eui64) == ZB_OK;
    if (known && now.state != ZB_NO_NETWORK) {
        now.node_id = ezspGetNodeId();
        known = ezspGetNetworkParameters(now.parameters) != ZB_FAILED;
    }
    if (known) {
        network = now;
    } else {
        network.state = ZB_STATE_UNKNOWN;
    }
}
