// The datagrams by which master and nodes keep sight of each other, beside the
// election's broadcasts. A part of CLUSTER_S (cluster_state.h).
//
// A node echoes the count in the master's confirms. One whose echo lags misses
// the broadcasts, as happens on Wi-Fi, and gets its confirms directly. Who follows
// nobody also asks devices to show themselves, about once a minute.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "lan_cluster/deadline.h"

struct CLUSTER_S;

struct KEEP_ALIVE_S {
    uint32_t master_seq = 0;  // of the last confirm
    Deadline send;
    std::set<std::string> lagging;
    Deadline confirm_lagging;
    Deadline search;
};

void keep_alive_start(CLUSTER_S& c);
int64_t keep_alive_run(CLUSTER_S& c);

// At each tick, of a node and of the master.
void lan_cluster_ka_send_to_master(CLUSTER_S& c);
void lan_cluster_ka_master_check_nodes(CLUSTER_S& c);

void lan_dev_base_topo_search_start(CLUSTER_S& c, int64_t delay_ms);
