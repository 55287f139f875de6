// The local keys of the home's other gateways, as the cloud has told them. They
// lie in the encrypted store, so that a master finds them without the cloud. Their
// protocol versions are kept in memory only.
//
// Call from any thread. A change goes to the record store, and its failure to the
// log, under this module's lock, which keeps the order. That store writes to flash
// later, by itself.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lan_cluster/cluster_node.h"

int lan_cluster_local_key_init();  // a damaged record counts as empty

// Takes those that are allowed and have a key. More than 64 old ones all go first.
// -2: none is given.
int lan_cluster_save_local_key(std::span<const LAN_CLUSTER_NODE_KEY_S> keys);
void lan_cluster_local_key_delete(std::string_view id);
void lan_cluster_local_key_clear();  // also before the init

int lan_cluster_local_key_get(std::string_view id, std::string& key);  // -6
std::vector<LAN_CLUSTER_NODE_KEY_S> lan_cluster_local_key_list();

int lan_cluster_node_pv_set(std::string_view id, std::string_view pv);  // keeps 10 characters
int lan_cluster_node_pv_get(std::string_view id, std::string& pv);      // -6

// Both, for gw_mq_ctrl_reg_key_cb: what a command through the cloud needs.
int lan_mq_ctrl_get_key_cb(std::string_view gw_id, std::string& local_key, std::string& pv);
