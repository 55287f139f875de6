// The cluster of a home's gateways as other modules see it: this gateway's role,
// its master, and on the master the members. docs/cluster.md tells how it works.
//
// Call from any thread, also before the start; nothing here waits or calls back.
// Callbacks run on "lan_dev" with no lock held, after the getters show the news.
// The election runs on that thread too, so they must not wait.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "lan_cluster/cluster_node.h"

enum LAN_CLS_ST_E : uint8_t {
    LAN_CLS_ST_NONE = 0,  // an election runs, or the cluster is suspended
    LAN_CLS_ST_MASTER = 1,
    LAN_CLS_ST_NODE = 2,  // follows a master
};

struct LAN_CLUSTER_ROLE_S {
    LAN_CLS_ST_E status = LAN_CLS_ST_NONE;
    LAN_CLUSTER_NODE_BRIEF_S master;  // the own record on the master; empty without a role
};
LAN_CLUSTER_ROLE_S lan_cluster_role();
// The same; either may be null. Always 0.
int lan_cluster_get_status(LAN_CLS_ST_E* status, LAN_CLUSTER_NODE_BRIEF_S* master);
uint32_t lan_cluster_get_status_time();  // of the last change, in seconds of plat_now_ms

// The same status can come twice in a row: a node's with another master or address.
using LAN_CLUSTER_STATE_CB =
    std::function<void(LAN_CLS_ST_E status, const LAN_CLUSTER_NODE_BRIEF_S& master)>;
int lan_cluster_state_cb_reg(LAN_CLUSTER_STATE_CB tell);  // -1: there are 32

// Only the master knows the members, and it doesn't count among them.
// 0 for a member and for the own id, else -1; -2 for no id.
int lan_cluster_node_is_member(std::string_view id);
int lan_cluster_node_get_num();

using LAN_CLUSTER_NODE_LIST_CB = std::function<void(std::span<const std::string> ids)>;
int lan_cluster_node_change_cb_reg(LAN_CLUSTER_NODE_LIST_CB tell);  // -1: there are 4

enum LAN_NODE_ST_E : uint8_t {
    LAN_NODE_ST_JOINING = 0,
    LAN_NODE_ST_JOINED = 1,  // the cloud is yet to accept it
    LAN_NODE_ST_LEAVE = 2,
    LAN_NODE_ST_FAST_REJOIN = 3,  // it has restarted, or wants new keys
    LAN_NODE_ST_FORBIDDEN = 4,    // not of this home
};
using LAN_CLUSTER_NODE_CB = std::function<void(const std::string& id, LAN_NODE_ST_E state)>;
int lan_cluster_node_search_cb_reg(LAN_CLUSTER_NODE_CB tell);  // -1: there are 8

// --- for the election, which tells its results here

void lan_cluster_node_info_init(std::string_view own_id);
void __cluster_status_change_cb(const LAN_CLUSTER_ROLE_S& role);
void __cluster_node_info_change_cb(std::span<const std::string> ids);
void __cluster_node_single_change_cb(const std::string& id, LAN_NODE_ST_E node_state);
