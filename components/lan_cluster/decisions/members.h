// The master's view of the other gateways. A part of CLUSTER_S (cluster_state.h).
//
//   heard -> JOINING -> JOINED -> NORMAL
//
// A node has JOINED after as many ticks without another candidate as an election
// takes, and is NORMAL when the cloud has accepted it. A new `seq` begins that
// anew. Silence ends in LEAVE, the cloud's refusal in FORBIDDEN. Those that are
// JOINED or NORMAL make the list that other modules and the cloud are told.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "lan_cluster/decisions/node_table.h"

struct CLUSTER_S;

struct MEMBERS_S {
    std::vector<std::string> list;  // as last told
    bool report_due = false;        // at the next tick at which nobody is joining
};

// These do nothing to a gateway that follows another or is suspended.
void __init_cls_node_list(CLUSTER_S& c);  // all that are present begin to join
void members_join(CLUSTER_S& c, NODE_RECORD_S& node);
void members_fast_rejoin(CLUSTER_S& c, NODE_RECORD_S& node);
void members_leave(CLUSTER_S& c, NODE_RECORD_S& node);
void members_refuse(CLUSTER_S& c, NODE_RECORD_S& node);
void __on_node_ack(CLUSTER_S& c, std::span<const LAN_CLUSTER_NODE_KEY_S> acks);

// At the ticks and confirms of the election.
void members_count_tick(CLUSTER_S& c);
void members_hold_joins(CLUSTER_S& c);
void members_progress(CLUSTER_S& c);
void members_dump(const CLUSTER_S& c);

// When the role is lost: peers and keys go, and then the list that others were told.
void __free_cls_node_list(CLUSTER_S& c);
void members_withdraw_list(CLUSTER_S& c);
