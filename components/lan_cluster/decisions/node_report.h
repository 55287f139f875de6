// When the master tells the cloud its members. A part of CLUSTER_S
// (cluster_state.h); the request itself is in cloud_nodes.h.
//
// The answer brings the members' local keys. After four failures 10 s apart the
// stored keys serve, so a cluster forms without the cloud too.
#pragma once

#include <cstdint>
#include <span>

#include "lan_cluster/cluster_node.h"
#include "lan_cluster/deadline.h"

struct CLUSTER_S;

struct NODE_REPORT_S {
    Deadline send;
    int retries = 0;
    bool under_way = false;
    bool after_suspend = false;  // the cloud is yet to hear that this master has no members
};

int64_t node_report_run(CLUSTER_S& c);

void __on_node_list_change(CLUSTER_S& c);
void __on_cluster_suspend(CLUSTER_S& c, bool is_suspended);  // before the role is given up
void lan_master_node_report_on_mqtt_online(CLUSTER_S& c);

// An event. `acks` counts with the result 0.
void node_report_ended(CLUSTER_S& c, int result, std::span<const LAN_CLUSTER_NODE_KEY_S> acks);
