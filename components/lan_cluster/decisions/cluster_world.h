// All that the cluster's decisions (cluster_state.h) do to the world. The gateway's
// is in cluster_runner.cpp; tests have one in which hours pass in no time.
//
// No call waits or calls back: an outcome comes as a later step.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "lan_cluster/decisions/node_table.h"
#include "lan_cluster/lan_cluster.h"

constexpr uint32_t LAN_EVERYBODY = 0xFFFFFFFF;

class ClusterWorld {
public:
    virtual ~ClusterWorld() = default;

    virtual uint32_t random(uint32_t count) = 0;  // 0 to count - 1

    // --- datagrams
    virtual void open_sockets() = 0;                                 // those that are closed
    virtual void announce(const LAN_CLUSTER_NODE_BRIEF_S& own) = 0;  // from now on, every 5 s
    virtual int send_confirm(const std::string& text, uint32_t ip) = 0;
    virtual void send_keep_alive(const std::string& text, uint32_t ip) = 0;
    virtual void search() = 0;
    virtual void end_search() = 0;

    // --- key exchanges; one that isn't cancelled ends in lan_key_exch_nodeA_finish
    virtual void start_exchange(uint32_t attempt, uint32_t ip, const std::string& local_key) = 0;
    virtual void cancel_exchange(uint32_t attempt) = 0;

    // --- the cloud
    virtual void report_nodes(std::span<const std::string> ids) = 0;  // see node_report_ended
    virtual void ask_homes(std::span<const std::string> ids) = 0;     // see multi_home_query_ended

    // --- flash
    virtual std::string stored_key(const std::string& id) = 0;  // empty: none
    virtual void forget_key(const std::string& id) = 0;
    virtual void store_homes(const std::string& text) = 0;

    // --- whom messages are exchanged with
    virtual void add_peer(const std::string& id) = 0;
    virtual void del_peer(const std::string& id) = 0;
    virtual void reset_peer(const std::string& id) = 0;  // it has a new key

    // --- news for other modules
    virtual void role_changed(const LAN_CLUSTER_ROLE_S& role) = 0;
    virtual void members_changed(std::span<const std::string> ids) = 0;
    virtual void member_changed(const std::string& id, LAN_NODE_ST_E state) = 0;
    virtual void home_changed(const std::string& id, LAN_HOME_ST_E home) = 0;
    virtual void suspended(bool is_suspended) = 0;
    virtual void has_new_key() = 0;  // this node, from an exchange
};
