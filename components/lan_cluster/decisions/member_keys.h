// When the master exchanges keys with which member. A part of CLUSTER_S
// (cluster_state.h); the exchange itself is in rpc/key_exch_nodes.h.
//
// An exchange that succeeds makes the session with the member (node_table.h); a
// failed one changes nothing. It is tried again after 6, 9 and 12 s, and a minute
// later the series begins anew, each time where the member was last heard. A session
// lasts a day at most, so that its calls never use a number twice (rpc/rpc_base.h).
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "lan_cluster/deadline.h"

struct CLUSTER_S;
struct NODE_RECORD_S;

enum KEY_NODEA_ST_E : uint8_t {
    KEY_NODEA_ST_INIT,  // waits for its turn
    KEY_NODEA_ST_EXCHING,
    KEY_NODEA_ST_OK,
    KEY_NODEA_ST_RETRY,
    KEY_NODEA_ST_FAIL,
};

struct LAN_KEY_EXCH_PEER_S {
    std::string local_key;
    KEY_NODEA_ST_E state = KEY_NODEA_ST_INIT;
    uint32_t attempt = 0;  // the one under way, and with which address
    uint32_t ip = 0;
    int retries = 0;
    Deadline again = {};
};

struct MEMBER_KEYS_S {
    std::map<std::string, LAN_KEY_EXCH_PEER_S> peers;  // all have a record in the table
    uint32_t attempts = 0;
};

int64_t member_keys_run(CLUSTER_S& c);

// The same key again changes nothing.
void lan_key_exch_add_peer_node(CLUSTER_S& c, const std::string& id, const std::string& local_key);
void lan_key_exch_nodeA_del_peer_node(CLUSTER_S& c, const std::string& id);
// Unless an exchange is under way or about to be.
void lan_key_exch_nodeA_retry(CLUSTER_S& c, const std::string& id);
// Whenever a member is heard: it may have a new address.
void member_keys_on_heard(CLUSTER_S& c, const NODE_RECORD_S& node);

// An event. `session_key` counts with the result 0.
void lan_key_exch_nodeA_finish(CLUSTER_S& c, uint32_t attempt, int result,
                               const std::string& session_key);
