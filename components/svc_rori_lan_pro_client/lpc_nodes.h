// The client's table: one record for each device that is heard, with its connection.
// Broadcasts fill it, and its changes queue the events, which "lpc_con" tells.
//
// For the files of this folder; any thread, unless said otherwise. One mutex guards
// it, which is taken before a connection's.
//
// This file also defines what rori_lan_pro_client.h has for broadcasts and events.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "lan_cluster/deadline.h"
#include "svc_rori_lan_pro_client/lpc_connection.h"
#include "svc_rori_lan_pro_client/rori_lan_pro_client.h"

using LPC_CONNECTIONS = std::vector<std::shared_ptr<LpcConnection>>;

struct LPC_NODE_S {
    std::string id;
    std::string pv;
    int64_t overtime_ms = 0;  // it is dropped after this time
    uint32_t ip = 0;
    int active = 0;
    std::string localkey;
    bool is_new_ver = false;
    bool need_connect = false;

    // The table's own.
    bool is_connect = false;
    uint32_t cur_seq = 100;                     // as the last connection has left it
    std::shared_ptr<LpcConnection> connection;  // null between the attempts
    Deadline next_attempt;
    size_t retry_count = 0;

    RORI_LAN_PRO_EVENT_E event() const {
        if (!need_connect) return LPC_EVENT_JOIN;
        return is_connect ? LPC_EVENT_CON : LPC_EVENT_DISCON;
    }
};

// -6: no such node.
int rori_lan_pro_client_db_get_node(std::string_view dev_id, LPC_NODE_S& out);
int rori_lan_pro_client_db_get_connection(std::string_view dev_id,
                                          std::shared_ptr<LpcConnection>& out);  // may give null
std::vector<LPC_NODE_S> rori_lan_pro_client_db_get_list();
void rori_lan_pro_client_db_show_all();  // in the log

// `change` runs with the mutex held. Another wish, key, address or version ends the
// connection and, where one is wanted, begins with a first attempt.
using LPC_NODE_CHANGE_CB = std::function<void(LPC_NODE_S& node)>;
int rori_lan_pro_client_db_update(std::string_view dev_id, const LPC_NODE_CHANGE_CB& change);

// --- for "lpc_con"

// Takes note of what the connections have come to, and starts the attempts that are due.
// Gives all that live, and brings `next` forward to the attempt that follows.
LPC_CONNECTIONS lpc_nodes_advance(int64_t now_ms, Deadline& next);
void rori_lan_pro_client_db_clean_timeover_node(int64_t now_ms);
void lpc_nodes_tell_events();
