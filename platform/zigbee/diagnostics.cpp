/*
 * Drives the radio's test mode and writes the stack's tables to the log. For a test,
 * zb_test_start() comes first, then sending or receiving, then zb_test_end(), which logs the count
 * kept in the shared zb_test_received(). The table printers read row by row; print_table() serves
 * those whose size is a configuration value.
 */
#include "platform/zigbee/diagnostics.h"

#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/network_state.h"
#include "platform/zigbee/source_routes.h"
#include "runtime/tal_log.h"

namespace {

constexpr int PACKET_MIN = 3, PACKET_MAX = 16;

// Calls `print` for each entry that can be read of a table whose size is configured.
template <class ENTRY, class Print>
void print_table(uint8_t size_id, EmberStatus (*get)(uint8_t, ENTRY&), Print print) {
    uint16_t size = 0;
    if (ezspGetConfigurationValue(size_id, size) != ZB_OK) PR_ERR("the table can't be read");
    // The getters take a uint8_t, so at most 256 rows are read. The counter is wider, since a
    // uint8_t would wrap to 0 and never pass the limit.
    for (unsigned index = 0; index < size && index <= UINT8_MAX; ++index) {
        ENTRY entry;
        // A row that can't be read is left out, and the next is still tried.
        if (get(uint8_t(index), entry) == ZB_OK) print(index, entry);
    }
}

}  // namespace

ZB_TEST_RECEIVED_S& zb_test_received() {
    static auto* received = new ZB_TEST_RECEIVED_S;
    return *received;
}

EmberStatus zb_test_start(bool receive) {
    // Reset before the mode starts, so that the first packet to arrive is counted. The total and
    // the first packet's values are left alone.
    zb_test_received().count = 0;
    return ezspMfglibStart(receive);
}

int zb_test_send(ZB_BYTES packet, uint16_t count) {
    if (packet.size() < PACKET_MIN) {
        PR_ERR("Error: Minimum length is %d bytes.", PACKET_MIN);
    } else if (packet.size() > PACKET_MAX) {
        PR_ERR("Error: Maximum length is %d bytes.", PACKET_MAX);
    } else if (count == 0) {
        PR_ERR("Error: Number of packets cannot be 0.");
    } else {
        // Sending stops at the first failure: if the third of five fails, two have been sent and
        // the third's status is returned.
        EmberStatus status = ZB_OK;
        while (count-- > 0 && status == ZB_OK) status = ezspMfglibSendPacket(packet);
        return status;
    }
    return OPRT_COM_ERROR;
}

EmberStatus zb_test_end() {
    // Logged for a sending test too, where the count may well be 0.
    PR_NOTICE("rx %d packets while in mfg mode", zb_test_received().count);
    return ezspMfglibEnd();
}

void zb_print_counters() {
    std::vector<uint16_t> counters;
    // Reading clears, so a second call shows what was counted since the first.
    if (ezspReadAndClearCounters(counters) != ZB_OK) PR_ERR("the counters can't be read");
    for (size_t i = 0; i < counters.size(); ++i) PR_NOTICE("counter %zu: %u", i, counters[i]);
}

void zb_print_routes() {
    print_table(ZB_CONFIG_ROUTE_TABLE, ezspGetRouteTableEntry, [](unsigned i, const ZB_ROUTE_S& r) {
        // Unused rows are passed over, but the others keep their table index, so the numbers in
        // the log may have gaps.
        if (r.node == ZB_NO_NODE) return;
        PR_NOTICE("%u: node 0x%04x over 0x%04x, status %u, age %u", i, r.node, r.next_hop, r.status,
                  r.age);
    });
}

void zb_print_source_routes() {
    ZB_SOURCE_ROUTE_S route;
    // The size isn't asked for; the first index without ZB_OK ends the list.
    for (uint8_t i = 0; zb_source_route_entry(i, route) == ZB_OK; ++i)
        PR_NOTICE("%u: node 0x%04x, closer entry %u", i, route.node, route.closer);
}

void zb_print_neighbors() {
    const uint8_t count = ezspNeighborCount();
    ZB_NEIGHBOR_S n;
    // Unlike print_table(), this stops at the first row that fails.
    for (uint8_t i = 0; i < count && ezspGetNeighbor(i, n) == ZB_OK; ++i)
        PR_NOTICE("%u: node 0x%04x %s, lqi %u, cost in %u out %u, age %u", i, n.node,
                  zb_eui64_text(n.eui64).c_str(), n.lqi, n.in_cost, n.out_cost, n.age);
}

void zb_print_children() {
    print_table(ZB_CONFIG_CHILDREN, ezspGetChildData, [](unsigned i, const ZB_CHILD_S& c) {
        PR_NOTICE("%u: node 0x%04x %s, type %u", i, c.node, zb_eui64_text(c.eui64).c_str(), c.type);
    });
}

void zb_print_bindings() {
    print_table(ZB_CONFIG_BINDING_TABLE, ezspGetBinding, [](unsigned i, const ZB_BINDING_S& b) {
        // Type 0 marks a row without a binding.
        if (b.type == 0) return;
        PR_NOTICE("%u: type %u, endpoint %u, cluster 0x%04x, to %s endpoint %u", i, b.type,
                  b.local_endpoint, b.cluster, zb_eui64_text(b.eui64).c_str(), b.remote_endpoint);
    });
}

void zb_print_network() {
    const ZB_NETWORK_S& own = zb_network();
    // The extended PAN id has eight bytes like an EUI-64, hence the same text function.
    PR_NOTICE("node 0x%04x %s, state %d, channel %u, power %d, PAN id 0x%04x, extended %s",
              own.node_id, zb_eui64_text(own.eui64).c_str(), own.state, own.parameters.channel,
              own.parameters.power_dbm, own.parameters.pan_id,
              zb_eui64_text(own.parameters.extended_pan_id).c_str());
}
