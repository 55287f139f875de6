// A node's session with its master, and its care that there is one. A part of
// CLUSTER_S (cluster_state.h).
//
// Only the master can begin an exchange. A node that wants one announces a new
// `seq`: a minute after it follows without a fresh one, then ever more rarely, and
// when it hears its master at another address.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "lan_cluster/deadline.h"
#include "lan_cluster/lan_cluster.h"

struct CLUSTER_S;

struct SUPERVISION_S {
    // As in a member's record (node_table.h).
    std::string session_key;  // empty: no exchange yet, so this gateway's local key serves
    uint32_t session_ip = 0;
    int64_t session_ms = 0;
    std::string session_master;  // its id; empty: it was made before this gateway followed it

    Backoff checks{60'000, 20'000};
    Deadline check;
    int64_t may_ask_ms = 0;  // by a confirm from another address
};

int64_t supervision_run(CLUSTER_S& c);
void __node_state_key_exch_cb(CLUSTER_S& c, const LAN_CLUSTER_ROLE_S& before);
void supervision_master_heard(CLUSTER_S& c, uint32_t ip);

// 0: there is none with the present master.
uint32_t supervision_session_ip(const CLUSTER_S& c);
// Where the master may be that this node follows. Nobody else may exchange keys with it.
std::vector<uint32_t> supervision_master_ips(const CLUSTER_S& c);

// Events.
struct LAN_KEY_EXCH_RESULT_S {
    int result = 0;
    std::string key;             // the session key, after success
    uint32_t ip = 0;             // of the other end
    std::string master_id = {};  // whom node B followed when it began
};
void __nodeB_key_exch_result_cb(CLUSTER_S& c, const LAN_KEY_EXCH_RESULT_S& outcome);  // success
void supervision_peer_silent(CLUSTER_S& c, const std::string& id);  // for an hour; in both roles
