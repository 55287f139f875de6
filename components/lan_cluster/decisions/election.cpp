#include "lan_cluster/decisions/election.h"

#include <utility>

#include "lan_cluster/decisions/cluster_state.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

using BRIEF = LAN_CLUSTER_NODE_BRIEF_S;

constexpr int TICK_S = 5;
constexpr int TICKS_IN_AN_HOUR = 720;

void log_node(const char* what, const BRIEF& node) {
    PR_DEBUG("%s[%s][%x][%d][%d]", what, node.id.c_str(), node.ip, node.cap, int(node.seq));
}

// Other modules hear of it last, when peers and keys are as the new role wants them.
void __cluster_status_change(CLUSTER_S& c, ELECT_ST_E state, const BRIEF& master = {}) {
    PR_INFO("cluster change status from %d to %d ", c.election.state, state);
    LAN_CLUSTER_ROLE_S role;
    if (state == ELECT_MASTER_OK) role = {LAN_CLS_ST_MASTER, c.own};
    if (state == ELECT_NORMAL) role = {LAN_CLS_ST_NODE, master};
    const LAN_CLUSTER_ROLE_S before = std::exchange(c.role, role);
    c.election.state = state;
    c.election.sent = 0;
    c.election.candidate_confirms = 0;

    if (state != ELECT_MASTER_OK) __free_cls_node_list(c);
    __node_state_key_exch_cb(c, before);
    if (state == ELECT_MASTER_OK) lan_dev_base_topo_search_start(c, 1000);
    PR_NOTICE("cluster change status cb new out st %d master [%s] ip[%x]", role.status,
              role.master.id.c_str(), role.master.ip);
    c.world.role_changed(role);
    if (state != ELECT_MASTER_OK) members_withdraw_list(c);
}

bool is_silent(const CLUSTER_S& c) {
    return c.now_ms - c.election.confirm_ms >= int64_t{c.profile.timeout_s} * 1000;
}

// Counts the confirm of a better gateway. True when it is time to follow that one.
bool take_candidate(CLUSTER_S& c, const BRIEF& sender) {
    if (!lan_cluster_node_compare(sender, c.own)) return false;
    ELECTION_S& e = c.election;
    e.confirm_ms = c.now_ms;
    if (e.candidate.id != sender.id) e.candidate_confirms = 0;
    e.candidate = sender;
    return ++e.candidate_confirms >= c.profile.confirms;
}

void confirm_in_master_wait(CLUSTER_S& c, const BRIEF& sender) {
    c.election.sent = 0;
    members_hold_joins(c);
    if (!lan_cluster_node_compare(sender, c.own)) return;
    __cluster_status_change(c, ELECT_NORMAL_WAIT);
    (void)take_candidate(c, sender);  // its first
}

void confirm_in_master_ok(CLUSTER_S& c, const BRIEF& sender) {
    members_hold_joins(c);
    if (take_candidate(c, sender)) __cluster_status_change(c, ELECT_NORMAL, sender);
}

void confirm_in_normal_wait(CLUSTER_S& c, const BRIEF& sender) {
    if (take_candidate(c, sender)) __cluster_status_change(c, ELECT_NORMAL, sender);
}

void confirm_in_normal(CLUSTER_S& c, const BRIEF& sender) {
    const BRIEF master = c.role.master;
    if (sender.id != master.id) {
        if (!take_candidate(c, sender)) return;
        PR_INFO("cluster master change from [%s] to [%s] ", master.id.c_str(), sender.id.c_str());
        return __cluster_status_change(c, ELECT_NORMAL, sender);
    }
    c.election.confirm_ms = c.now_ms;
    c.election.candidate_confirms = 0;
    if (sender.seq != master.seq) {
        PR_INFO("master seqno change from [%d] to [%d]", int(master.seq), int(sender.seq));
        __cluster_restart(c);
    } else {
        supervision_master_heard(c, sender.ip);
    }
}

void tick_in_master_wait(CLUSTER_S& c) {
    PR_DEBUG("__timer_proc_master_wait. send_cnt[%d]", c.election.sent);
    if (__send_master_confirm_msg(c, LAN_EVERYBODY) != OPRT_OK) return;
    members_count_tick(c);
    if (++c.election.sent < c.profile.confirms) return;
    c.members.report_due = true;
    __cluster_status_change(c, ELECT_MASTER_OK);
}

void tick_in_master_ok(CLUSTER_S& c) {
    PR_TRACE("__timer_proc_master_ok. ");
    ELECTION_S& e = c.election;
    if (e.candidate_confirms > 0) {
        PR_DEBUG("__timer_proc_master_ok. other master node [%s][%x]  cnt[%u]",
                 e.candidate.id.c_str(), e.candidate.ip, unsigned(e.candidate_confirms));
        if (!is_silent(c)) return;  // our confirms would keep it from counting to the end
        e.candidate_confirms = 0;
    }
    e.master_ticks++;
    if (__send_master_confirm_msg(c, LAN_EVERYBODY) != OPRT_OK) return;
    lan_cluster_ka_master_check_nodes(c);
    members_count_tick(c);
    members_progress(c);
}

void tick_in_normal_wait(CLUSTER_S& c) {
    log_node("__timer_proc_normal. master wait is ", c.election.candidate);
    if (is_silent(c)) __cluster_restart(c);
}

void tick_in_normal(CLUSTER_S& c) {
    const BRIEF& master = c.role.master;
    PR_TRACE("__timer_proc_normal. master is [%s][%x][%d]", master.id.c_str(), master.ip,
             master.cap);
    if (is_silent(c))
        __cluster_restart(c);
    else
        lan_cluster_ka_send_to_master(c);
}

// By ELECT_ST_E.
constexpr struct {
    const char* confirm_log;
    void (*on_confirm)(CLUSTER_S& c, const BRIEF& sender);
    void (*on_tick)(CLUSTER_S& c);
} HANDLERS[] = {
    {"recv master confirm in master wait. ", confirm_in_master_wait, tick_in_master_wait},
    {"recv master confirm in master ok. ", confirm_in_master_ok, tick_in_master_ok},
    {"recv master confirm in normal wait. ", confirm_in_normal_wait, tick_in_normal_wait},
    {"recv master confirm in normal. ", confirm_in_normal, tick_in_normal},
};

void __cluster_status_dump(const CLUSTER_S& c) {
    PR_INFO("cluster status [%d] suspend [%d]", c.election.state, c.election.suspended != 0);
    const BRIEF& master = c.role.master;
    if (c.role.status == LAN_CLS_ST_NODE)
        PR_INFO("I am normal node. master is[%s] [%x] [%u] [%d]", master.id.c_str(), master.ip,
                unsigned(master.cap), int(master.seq));
    if (c.role.status == LAN_CLS_ST_MASTER) members_dump(c);
}

}  // namespace

void lan_cluster_master_core_init(CLUSTER_S& c) {
    __cluster_restart(c);
    c.election.tick.set(c.in_s(TICK_S));
}

int64_t election_run(CLUSTER_S& c) {
    ELECTION_S& e = c.election;
    if (!e.tick.take(c.now_ms)) return e.tick.at_ms();
    e.tick.set(c.in_s(TICK_S));
    e.confirms.forget();
    if (++e.ticks_since_dump == TICKS_IN_AN_HOUR) {
        e.ticks_since_dump = 0;
        __cluster_status_dump(c);
    }
    c.world.open_sockets();
    lan_rpc_node_timeout_check(c);
    if (!e.suspended) HANDLERS[e.state].on_tick(c);
    return e.tick.at_ms();
}

void election_on_confirm(CLUSTER_S& c, const BRIEF& sender) {
    if (c.election.suspended) return;
    const auto& handlers = HANDLERS[c.election.state];
    if (c.election.confirms.count()) log_node(handlers.confirm_log, sender);
    handlers.on_confirm(c, sender);
}

void __cluster_restart(CLUSTER_S& c) {
    __cluster_status_change(c, ELECT_MASTER_WAIT);
    __init_cls_node_list(c);
}

void lan_cluster_suspend_set(CLUSTER_S& c, SUSPEND_REASON_E reason, bool holds) {
    uint8_t& reasons = c.election.suspended;
    const bool was_suspended = reasons != 0;
    reasons = uint8_t(holds ? reasons | reason : reasons & ~reason);
    const bool is_suspended = reasons != 0;
    if (is_suspended == was_suspended) return;
    PR_INFO("cls suspend chgn %d to %d", was_suspended, is_suspended);
    __on_cluster_suspend(c, is_suspended);
    c.world.suspended(is_suspended);
    lan_cluster_master_core_init(c);
}

bool election_role_is_on(const CLUSTER_S& c) {
    return !(c.election.suspended & SUSPEND_ROLE_OFF);
}

bool election_keeps_members(const CLUSTER_S& c) {
    const ELECTION_S& e = c.election;
    return !e.suspended && (e.state == ELECT_MASTER_WAIT || e.state == ELECT_MASTER_OK);
}

int __send_master_confirm_msg(CLUSTER_S& c, uint32_t ip) {
    const int ret = c.world.send_confirm(
        lan_cluster_node_json_print({c.own, c.election.master_ticks, LAN_ABILITY_OWN}), ip);
    if (ret != OPRT_OK) PR_DEBUG("__send_master_confirm_msg error %d", ret);
    return ret;
}
