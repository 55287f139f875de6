// A node sees to it that it has a key with its master. A part of CLUSTER_S
// (cluster_state.h).
//
// Only the master can begin an exchange. A node that wants one announces a new
// `seq`: a minute after it follows without one, then ever more rarely.
#pragma once

#include <cstdint>
#include <string>

#include "lan_cluster/deadline.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/rpc/key_exch_nodes.h"

struct CLUSTER_S;

struct SUPERVISION_S {
    std::string session_key;  // empty: this gateway's local key serves
    bool exchange_ok = false;
    uint32_t exchange_ip = 0;
    int64_t exchange_ms = 0;
    Backoff checks{60'000, 20'000};
    Deadline check;
    Deadline verify;
};

int64_t supervision_run(CLUSTER_S& c);
void __node_state_key_exch_cb(CLUSTER_S& c, const LAN_CLUSTER_ROLE_S& before);

// Events.
void __nodeB_key_exch_result_cb(CLUSTER_S& c, const LAN_KEY_EXCH_RESULT_S& outcome);
void supervision_peer_silent(CLUSTER_S& c, const std::string& id);  // for an hour; in both roles
