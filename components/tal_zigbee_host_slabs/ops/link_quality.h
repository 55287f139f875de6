// Link quality on request: along one device's route, or of the whole network.
//
// The routers are asked for their neighbour tables, and the coordinator's is
// read here. Each neighbour goes to the report callback `rori_z3_LqiCb`, which
// passes on only the links that `route_chain_link_check` knows. Host thread only.
#pragma once

#include <cstdint>
#include <span>

// One route: the device, each relay towards us, and last the coordinator. Links that were
// asked for in the last ten seconds are still awaited after a clear.
void route_chain_clear();
int route_chain_add(uint16_t node_id, bool is_start);
// 0 when `next_hop` follows `node_id` on a route that was asked for, else OPRT_NOT_FOUND.
int route_chain_link_check(uint16_t node_id, uint16_t next_hop);

// -1 unless the chain starts at this node.
int lqi_route_chain_request(uint16_t start_node_id);
// Replaces the chain by the links of all source routes and of our neighbours.
int lqi_all_nodes_request();

// A Mgmt_Lqi_rsp from its sequence number on; asks for the next page.
void lqi_table_rsp_handle(uint16_t node_id, std::span<const uint8_t> message);
