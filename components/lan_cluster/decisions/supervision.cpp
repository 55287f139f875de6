#include "lan_cluster/decisions/supervision.h"

#include <algorithm>
#include <utility>

#include "lan_cluster/decisions/cluster_state.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

constexpr int64_t FRESH_EXCHANGE_MS = 20'000;
constexpr int CHECK_S = 60;
constexpr int ASK_AGAIN_S = 60;

bool follows(const CLUSTER_S& c) {
    return c.role.status == LAN_CLS_ST_NODE;
}

void __key_exch_check_timer_cb(CLUSTER_S& c) {
    SUPERVISION_S& s = c.supervision;
    cluster_raise_seq(c);
    const int64_t pause_ms = s.checks.next_ms();
    PR_INFO("check key exch again, cnt:%d time:%d", s.checks.tries(), int(pause_ms));
    s.check.set(c.now_ms + pause_ms);
}

void lan_rpc_session_key_set(CLUSTER_S& c, const LAN_KEY_EXCH_RESULT_S& outcome) {
    PR_DEBUG("lan_rpc_session_key_set key: ***");
    SUPERVISION_S& s = c.supervision;
    s.session_key = outcome.key;
    s.session_ip = outcome.ip;
    s.session_ms = c.now_ms;
    s.session_master = follows(c) ? c.role.master.id : outcome.master_id;
}

// Other modules know the master's address too.
void take_master_ip(CLUSTER_S& c, uint32_t ip) {
    if (c.role.master.ip == ip) return;
    PR_INFO("master ip change from [%x] to [%x]", c.role.master.ip, ip);
    c.role.master.ip = ip;
    c.world.role_changed(c.role);
}

}  // namespace

int64_t supervision_run(CLUSTER_S& c) {
    if (c.supervision.check.take(c.now_ms)) __key_exch_check_timer_cb(c);
    return c.supervision.check.at_ms();
}

void __node_state_key_exch_cb(CLUSTER_S& c, const LAN_CLUSTER_ROLE_S& before) {
    SUPERVISION_S& s = c.supervision;
    if (before.status == LAN_CLS_ST_NODE) {
        c.world.del_peer(before.master.id);
        // On a gateway that goes on to lead, a new `seq` would make all elect anew.
        s.check.stop();
    }
    if (!follows(c)) return;

    const LAN_CLUSTER_NODE_BRIEF_S& master = c.role.master;
    c.world.add_peer(master.id);
    s.checks.reset();
    if (s.session_master.empty() && s.session_ip == master.ip) s.session_master = master.id;
    if (supervision_session_ip(c) == master.ip && c.now_ms - s.session_ms < FRESH_EXCHANGE_MS) {
        PR_INFO("key exch is ok before join in cluster");
        return;
    }
    PR_DEBUG("start timer check key exch");
    s.check.set(c.in_s(CHECK_S));
}

// It has a new address, or a stranger speaks in its name. An exchange tells, and until then
// the session goes on.
void supervision_master_heard(CLUSTER_S& c, uint32_t ip) {
    SUPERVISION_S& s = c.supervision;
    const uint32_t session_ip = supervision_session_ip(c);
    if (ip == (session_ip ? session_ip : c.role.master.ip) || c.now_ms < s.may_ask_ms) return;
    PR_WARN("key exch ip is invalid, key exch ip(%x) master ip(%x)", session_ip, ip);
    s.may_ask_ms = c.in_s(ASK_AGAIN_S);
    cluster_raise_seq(c);
}

uint32_t supervision_session_ip(const CLUSTER_S& c) {
    const SUPERVISION_S& s = c.supervision;
    return s.session_master == c.role.master.id ? s.session_ip : 0;
}

std::vector<uint32_t> supervision_master_ips(const CLUSTER_S& c) {
    if (!follows(c)) return {};
    const NODE_RECORD_S* heard = c.nodes.find(c.role.master.id);
    return {c.role.master.ip, supervision_session_ip(c), heard ? heard->ip : 0};
}

void __nodeB_key_exch_result_cb(CLUSTER_S& c, const LAN_KEY_EXCH_RESULT_S& outcome) {
    // Meanwhile this gateway may have turned to another master.
    if (follows(c) && outcome.master_id != c.role.master.id && outcome.ip != c.role.master.ip)
        return;
    PR_INFO("key exch success ");
    lan_rpc_session_key_set(c, outcome);
    c.supervision.checks.reset();
    c.supervision.check.stop();
    if (!follows(c)) return;

    c.world.reset_peer(c.role.master.id);
    take_master_ip(c, outcome.ip);
    if (NODE_RECORD_S* master = c.nodes.find(c.role.master.id))
        lan_cluster_multi_home_set_st(c, *master, LAN_HOME_ST_SAME);
    c.world.has_new_key();
}

void supervision_peer_silent(CLUSTER_S& c, const std::string& id) {
    if (follows(c)) {
        PR_INFO("check master node com err, id:%s", id.c_str());
        cluster_raise_seq(c);
    } else if (c.role.status == LAN_CLS_ST_MASTER) {
        PR_INFO("check normal node com err, id:%s", id.c_str());
        lan_key_exch_nodeA_retry(c, id);
    }
}
