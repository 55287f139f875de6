// Runs the gateway's one CLUSTER_S (cluster_state.h) on "lan_dev", and shows it to others.
//
// Call from any thread; nothing here waits. Before the start events are dropped.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "lan_cluster/decisions/cluster_state.h"

int cluster_loop_init();                                   // before the start
int cluster_loop_start(CLUSTER_S& cluster, bool role_on);  // it lives as long as the process

void cluster_post(CLUSTER_EVENT event);
// For what a stranger can cause at any rate, so that it can't crowd out the others.
void cluster_post_or_drop(CLUSTER_EVENT event);

// What other threads may read: a copy, made at each step and before each callback.
struct CLUSTER_VIEW_S {
    LAN_CLUSTER_NODE_BRIEF_S own;  // empty before the start
    bool role_on = true;
    NODE_TABLE_S nodes;
    std::string session_key;           // of this node; empty: its local key serves
    uint32_t session_ip = 0;           // 0: that session is with another master
    std::vector<uint32_t> master_ips;  // see supervision_master_ips
    int64_t confirm_ms = 0;            // the master's last
    uint16_t profile_cap = 0;          // also while the role is off
};
std::shared_ptr<const CLUSTER_VIEW_S> cluster_view();  // never null
void cluster_show();                                   // on "lan_dev": makes that copy
