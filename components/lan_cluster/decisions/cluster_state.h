// All decisions of the cluster as one value, without sockets, threads or a clock:
// election, members, homes, and when keys are exchanged.
//
// It changes only in steps. A step is an event, which is one of the functions in
// the headers below, and then the timers that are due:
//
//     next_ms = cluster_step(cluster, now_ms, [&](CLUSTER_S& c) { cluster_on_cloud(c, true); });
//
// What it wants done, it asks of its ClusterWorld. One thread at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "lan_cluster/cluster_profile.h"
#include "lan_cluster/decisions/cluster_world.h"
#include "lan_cluster/decisions/election.h"
#include "lan_cluster/decisions/keep_alive.h"
#include "lan_cluster/decisions/member_keys.h"
#include "lan_cluster/decisions/members.h"
#include "lan_cluster/decisions/multi_home.h"
#include "lan_cluster/decisions/node_report.h"
#include "lan_cluster/decisions/node_table.h"
#include "lan_cluster/decisions/supervision.h"

struct CLUSTER_S {
    ClusterWorld& world;
    const LAN_CLUSTER_PROFILE_S profile;
    LAN_CLUSTER_NODE_BRIEF_S own;
    const std::string lan_version;

    int64_t now_ms = 0;  // of the step
    bool cloud_up = false;
    LAN_CLUSTER_ROLE_S role = {};
    NODE_TABLE_S nodes = {};

    ELECTION_S election = {};
    MEMBERS_S members = {};
    KEEP_ALIVE_S keep_alive = {};
    SUPERVISION_S supervision = {};
    MEMBER_KEYS_S exchanges = {};
    NODE_REPORT_S report = {};
    MULTI_HOME_S homes = {};

    // The time after `base_s` seconds and, by chance, fewer than `spread_s` more.
    int64_t in_s(int64_t base_s, uint32_t spread_s = 0) {
        return now_ms + (base_s + (spread_s ? world.random(spread_s) : 0)) * 1000;
    }
};

using CLUSTER_EVENT = std::function<void(CLUSTER_S&)>;
// Gives the time at which it wants the next step, also without an event.
int64_t cluster_step(CLUSTER_S& c, int64_t now_ms, const CLUSTER_EVENT& event = {});

// --- events

// The first, once the table has what was stored.
void cluster_start(CLUSTER_S& c, bool role_on);
void cluster_on_cloud(CLUSTER_S& c, bool is_up);
void lan_dev_base_set_enable(CLUSTER_S& c, bool role_on);

// Datagrams, each with its sender's address.
void __on_udp_node_heard(CLUSTER_S& c, const LAN_CLUSTER_NODE_S& heard);
void __on_master_confirm_msg(CLUSTER_S& c, const LAN_CLUSTER_NODE_S& heard);
void lan_rpc_node_refresh(CLUSTER_S& c, const std::string& id);  // a message came from it

// --- for the parts

void cluster_raise_seq(CLUSTER_S& c);  // the master will take this node as new
void lan_rpc_node_timeout_check(CLUSTER_S& c);
