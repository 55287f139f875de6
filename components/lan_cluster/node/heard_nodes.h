// What this gateway knows of itself and of the others on the LAN.
//
// Call from any thread; nothing waits.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lan_cluster/cluster_node.h"

std::string lan_dev_module_get_my_id();                      // empty before the start
int lan_cluster_get_my_node(LAN_CLUSTER_NODE_BRIEF_S& out);  // -2 before the start

// 0 for a gateway that is or once was a member here, else -6; -2 for no id.
int lan_dev_base_topo_is_udp_node(std::string_view id);
// No gateway is reached over TCP alone.
inline int lan_dev_base_topo_is_no_udp_node(std::string_view) {
    return 0;
}
// Of another gateway of this home, as it was last heard (LAN_ABILITY_E); else -6.
int lan_dev_base_topo_get_node_ability(std::string_view id, uint32_t& ability);
int lan_dev_base_topo_get_node_cap(std::string_view id, uint16_t& cap);  // also of this one
