#include "tal_zigbee_host_slabs/loop/host_routes.h"

#include <algorithm>
#include <optional>

#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/ops/link_quality.h"

namespace {

constexpr uint8_t NO_INDEX = 255;

struct ENTRY_S {
    uint16_t node_id = 0;
    uint8_t closer = NO_INDEX;  // the entry of the next node towards us
};

std::optional<ENTRY_S> read_entry(const char* role, uint8_t index, uint8_t total) {
    ENTRY_S entry;
    if (tal_zigbee_host_get_source_route_table_entry(0, index, entry.node_id, entry.closer) == 0)
        return entry;
    PR_ERR("%s 0x%04X get_source_route_table_entry %d of %d total entries error.", role,
           entry.node_id, index, total);
    return std::nullopt;
}

void add_hop(Z3_ROUTE_S& route, uint16_t node_id) {
    (void)route_chain_add(node_id, route.hops.empty());  // fails only without memory
    EUI64 eui64{};
    const bool known = tal_zigbee_host_get_eui64(0, eui64, node_id) == 0;
    if (!known) PR_ERR("get eui64 error !!");
    route.hops.push_back({known ? zb_eui64_text(eui64) : "", node_id});
}

// False: the route breaks off, or runs in a circle.
bool add_relays(Z3_ROUTE_S& route, uint8_t index) {
    while (index != NO_INDEX) {
        const auto relay = read_entry("destination", index, route.total);
        if (!relay || route.hops.size() + 1 == Z3_ROUTE_HOPS_MAX ||
            std::ranges::count(route.hops, relay->node_id, &Z3_ROUTE_S::HOP_S::node_id) > 0)
            return false;
        PR_DEBUG("0x%04X -> ", relay->node_id);
        add_hop(route, relay->node_id);
        index = relay->closer;
    }
    return true;
}

void send_route(const ENTRY_S& device, uint8_t index, uint8_t total) {
    Z3_ROUTE_S route{index, total};
    add_hop(route, device.node_id);
    if (add_relays(route, device.closer)) {
        const auto own = uint16_t(tal_zigbee_host_get_ncp_node_id(0));
        (void)route_chain_add(own, false);
        PR_DEBUG("0x%04X (Me)", own);
    }
    route.hops.emplace_back();
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::route, route));  // logged
}

}  // namespace

void get_route_table_rep_handle(const Z3_ROUTE_REQUEST_S& request) {
    const auto total = uint8_t(tal_zigbee_host_get_source_route_table_size(0));
    PR_DEBUG("retrieveFlag=0x%04X", request.retrieveFlag);
    if (request.retrieveFlag == Z3_ROUTE_ALL) {
        PR_DEBUG("Get all nodes up lqi.");
        (void)lqi_all_nodes_request();  // logged
        return;
    }
    const auto node_id = uint16_t(tal_zigbee_host_find_node_id(0, request.id, Z3_ANY_ENDPOINT));
    PR_DEBUG(">>>LQI>>>eui64=%s nodeID 0x%04X", request.id.c_str(), node_id);
    if (node_id == ZB_NO_NODE) {
        PR_ERR("Failed to get the nodeID from %s", request.id.c_str());
        return;
    }

    const bool route_only = request.retrieveFlag == Z3_ROUTE_ONLY;
    route_chain_clear();
    for (uint8_t index = 0; index < total; ++index) {
        const auto entry = read_entry("cNodeid", index, total);
        if (!entry) break;
        if (entry->node_id != node_id) continue;
        PR_DEBUG("RouteChain:%d: 0x%04X -> ", index, node_id);
        send_route(*entry, route_only ? NO_INDEX : index, total);
        break;
    }
    if (route_only)
        PR_DEBUG("Skip LqiTblRequest and only return the route table");
    else
        (void)lqi_route_chain_request(node_id);  // logged
}

void get_route_table_eui64_info_rep_handle() {
    const auto total = uint8_t(tal_zigbee_host_get_source_route_table_size(0));
    if (total == 0) {
        PR_ERR("SourceRouteTable is null.");
        return;
    }
    std::vector<EUI64> nodes;
    for (uint8_t index = 0; index < total; ++index) {
        const auto entry = read_entry("cNodeid", index, total);
        if (EUI64 eui64{}; entry && tal_zigbee_host_get_eui64(0, eui64, entry->node_id) == 0)
            nodes.push_back(eui64);
    }
    const auto packages = uint8_t((nodes.size() + Z3_NODE_LIST_MAX - 1) / Z3_NODE_LIST_MAX);
    PR_DEBUG("AllRouteTableNum:%d, ValidNodesNum:%zu; PagsNum:%d", total, nodes.size(), packages);
    for (uint8_t index = 0; index < packages; ++index) {
        auto part = std::span(nodes).subspan(index * Z3_NODE_LIST_MAX);
        part = part.first(std::min(part.size(), Z3_NODE_LIST_MAX));
        const Z3_NODE_LIST_S list{
            packages, index, uint8_t(nodes.size()), {part.begin(), part.end()}};
        (void)rori_msg_send_now(host_msg(FROM_HOST_E::node_list, list));  // logged
    }
}
