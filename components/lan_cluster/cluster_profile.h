// What a gateway and a wall panel differ in as members of the cluster.
#pragma once

#include <cstdint>

struct LAN_CLUSTER_PROFILE_S {
    uint16_t cap = 5035;
    int confirms = 6;    // sent before it leads, heard before it follows; ticks until a node joins
    int timeout_s = 40;  // of silence, before it gives its master up
    bool gateway_services = true;  // the role switch, "lan_master_cap", queries for data points
};
