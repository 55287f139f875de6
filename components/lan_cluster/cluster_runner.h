// Starts the gateway's one CLUSTER_S (cluster_state.h), and carries out what it decides
// with the sockets, the cloud and the stores.
//
// Call from any thread; nothing here waits.
#pragma once

#include <cjson/cJSON.h>

#include <functional>
#include <string>
#include <string_view>

#include "lan_cluster/decisions/cluster_state.h"

int cluster_runner_start(const LAN_CLUSTER_PROFILE_S& profile, LAN_CLUSTER_NODE_BRIEF_S own,
                         bool role_on);
void cluster_runner_forget_homes();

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
