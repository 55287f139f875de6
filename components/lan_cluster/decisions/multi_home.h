// Which gateways on the LAN are of this home. A part of CLUSTER_S
// (cluster_state.h); the request itself is in cloud_nodes.h.
//
// The cloud is asked about each one that is new or has restarted, and about all
// once or twice a day. Until it has answered, a gateway stays outside.
//
// Older gateways can't tell homes apart, and follow the best master that they
// hear. While one is about and that master is a neighbour's, this cluster rests.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "lan/rare_log.h"
#include "lan_cluster/deadline.h"
#include "lan_cluster/decisions/node_table.h"

struct CLUSTER_S;

enum HOME_MST_ST_E : uint8_t {
    LAN_MAX = 0,  // no better master is heard, of any home
    LAN_NOT_MAX = 1,
    ADAPT_OLD = 2,
};

struct MULTI_HOME_S {
    Deadline query;       // when some record asks for it
    Deadline slow_query;  // in any case
    bool under_way = false;
    int failures = 0;
    Deadline save;

    LAN_CLUSTER_NODE_BRIEF_S max_node;
    int64_t max_confirm_ms = 0;
    HOME_MST_ST_E state = LAN_MAX;
    Deadline check;
    int checks_since_dump = 0;
    RareLog made_up;  // news of gateways that may not exist, since the last check
};

// Takes what `store_homes` was given before a restart. What is damaged counts as empty.
void multi_home_load(NODE_TABLE_S& nodes, const std::string& text);

void lan_cluster_multi_home_master_init(CLUSTER_S& c);
int64_t multi_home_run(CLUSTER_S& c);
void multi_home_on_cloud(CLUSTER_S& c);

// Before the record takes what was heard; the other two after it.
void lan_cluster_multi_home_node_update(CLUSTER_S& c, NODE_RECORD_S& node,
                                        const LAN_CLUSTER_NODE_S& heard);
void multi_home_on_broadcast(CLUSTER_S& c, NODE_RECORD_S& node);
void multi_home_on_confirm(CLUSTER_S& c, const LAN_CLUSTER_NODE_BRIEF_S& sender);

// Any state but LAN_HOME_ST_SAME ends all ties to the node, and its stored key.
void lan_cluster_multi_home_set_st(CLUSTER_S& c, NODE_RECORD_S& node, LAN_HOME_ST_E home);

// --- events

struct HOME_ANSWER_S {
    std::vector<std::string> same;
    std::vector<std::string> others;
};
// With all that was answered, also before a failure.
void multi_home_query_ended(CLUSTER_S& c, int result, const HOME_ANSWER_S& answer);
void multi_home_query_in(CLUSTER_S& c, int delay_s);
void multi_home_forget(CLUSTER_S& c);
