// The gateway's one CLUSTER_S (cluster_state.h): runs it on "lan_dev", and carries
// out what it decides with the sockets, the cloud and the stores.
//
// Call from any thread; nothing here waits. Before the start events are dropped.
#pragma once

#include <cjson/cJSON.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "lan_cluster/cluster_state.h"

int cluster_runner_start(const LAN_CLUSTER_PROFILE_S& profile, LAN_CLUSTER_NODE_BRIEF_S own,
                         bool role_on);
void cluster_runner_forget_homes();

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
};
std::shared_ptr<const CLUSTER_VIEW_S> cluster_view();  // never null

// The answer to a node report, when the installer's tool brings it in the cloud's place.
int lan_master_node_report_ack(const cJSON* result);

// On "lan_dev", when a gateway's home state changes. -1: there are 4.
using LAN_HOME_CHANGE_CB = std::function<void(const std::string& id, LAN_HOME_ST_E home)>;
int lan_cluster_multi_home_cb_reg(LAN_HOME_CHANGE_CB tell);
int lan_cluster_multi_home_get(std::string_view id, LAN_HOME_ST_E& home);  // -6: never heard of
void lan_cluster_multi_home_sync(int delay_s);  // asks the cloud about those that are in doubt

// The local key of a device on the LAN. It is kept for requests of other nodes, of
// which the protocol has none yet.
using LAN_LOCALKEY_CB = std::function<int(std::string_view dev_id, std::string& local_key)>;
void lan_master_report_reg_get_localkey_cb(LAN_LOCALKEY_CB get);
