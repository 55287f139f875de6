// The election of the master. A part of CLUSTER_S (cluster_state.h).
//
// Whoever knows no better gateway broadcasts a confirm at each tick, every 5 s.
// With the numbers of a gateway's profile:
//
//   MASTER_WAIT  -> MASTER_OK     it has sent 6 confirms and heard none
//                -> NORMAL_WAIT   a confirm of a better gateway
//   NORMAL_WAIT  -> NORMAL        6 confirms of the same better gateway
//   MASTER_OK    -> NORMAL        the same; meanwhile it yields, and sends none
//   NORMAL       -> NORMAL        the same
//                -> MASTER_WAIT   its master has a new `seq`
//   both NORMALs -> MASTER_WAIT   40 s without a confirm
//   any          -> MASTER_WAIT   suspended, where it rests; and resumed
//
// There is no quorum: each side of a broken network has a master of its own.
#pragma once

#include <cstdint>

#include "lan/rare_log.h"
#include "lan_cluster/cluster_node.h"
#include "lan_cluster/deadline.h"

struct CLUSTER_S;

enum ELECT_ST_E : uint8_t {
    ELECT_MASTER_WAIT = 0,
    ELECT_MASTER_OK = 1,
    ELECT_NORMAL_WAIT = 2,
    ELECT_NORMAL = 3,
};

// The cluster rests while either holds.
enum SUSPEND_REASON_E : uint8_t {
    SUSPEND_ROLE_OFF = 1,
    SUSPEND_ADAPT_OLD = 2,
};

struct ELECTION_S {
    ELECT_ST_E state = ELECT_MASTER_WAIT;
    uint8_t suspended = 0;  // SUSPEND_REASON_E
    int sent = 0;           // confirms in MASTER_WAIT, since it last heard one
    LAN_CLUSTER_NODE_BRIEF_S candidate;
    int candidate_confirms = 0;
    int64_t confirm_ms = 0;  // the last of the master or of a better gateway
    uint32_t master_ticks = 0;
    int ticks_since_dump = 0;
    RareLog confirms;  // since the last tick
    Deadline tick;
};

void lan_cluster_master_core_init(CLUSTER_S& c);
int64_t election_run(CLUSTER_S& c);
void election_on_confirm(CLUSTER_S& c, const LAN_CLUSTER_NODE_BRIEF_S& sender);
void __cluster_restart(CLUSTER_S& c);

void lan_cluster_suspend_set(CLUSTER_S& c, SUSPEND_REASON_E reason, bool holds);
bool election_role_is_on(const CLUSTER_S& c);
bool election_keeps_members(const CLUSTER_S& c);  // it leads, or is about to

int __send_master_confirm_msg(CLUSTER_S& c, uint32_t ip);
