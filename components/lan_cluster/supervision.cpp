/*
 * Watches whether this gateway shares a session key with the master it follows, and asks for a new
 * exchange by raising the `seq` when it doesn't. A change of role starts or stops the check, an
 * exchange result sets or clears the key, and supervision_run fires the two timers. All of it
 * works on the SUPERVISION_S inside CLUSTER_S.
 */
#include "lan_cluster/supervision.h"

#include <algorithm>
#include <utility>

#include "lan_cluster/cluster_state.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

constexpr int64_t FRESH_EXCHANGE_MS = 20'000;
constexpr int CHECK_S = 60;
constexpr int VERIFY_S = 300;

bool follows(const CLUSTER_S& c) {
    return c.role.status == LAN_CLS_ST_NODE;
}

void lan_rpc_session_key_set(CLUSTER_S& c, const std::string& key) {
    PR_DEBUG("lan_rpc_session_key_set key: ***");
    c.supervision.session_key = key;
}

void __key_exch_check_timer_cb(CLUSTER_S& c) {
    SUPERVISION_S& s = c.supervision;
    // A success since the timer was set ends the series; otherwise each round announces again and
    // sets the next one after the pause that the backoff gives.
    if (s.exchange_ok) return;
    cluster_raise_seq(c);
    const int64_t pause_ms = s.checks.next_ms();
    PR_INFO("check key exch again, cnt:%d time:%d", s.checks.tries(), int(pause_ms));
    s.check.set(c.now_ms + pause_ms);
}

void __key_exch_verify_timer_cb(CLUSTER_S& c) {
    SUPERVISION_S& s = c.supervision;
    PR_DEBUG("check exch_ret_from_master, cls st:%d, key_exch_ok:%d ", c.role.status,
             s.exchange_ok);
    // The key counts only for the address it was agreed with. If the master has another one by
    // now, the exchange is asked for again.
    if (!follows(c) || !s.exchange_ok || s.exchange_ip == c.role.master.ip) return;
    PR_WARN("key exch ip is invalid, key exch ip(%x) master ip(%x)", s.exchange_ip,
            c.role.master.ip);
    s.exchange_ok = false;
    s.checks.reset();
    cluster_raise_seq(c);
}

void on_success(CLUSTER_S& c, const LAN_KEY_EXCH_RESULT_S& outcome) {
    SUPERVISION_S& s = c.supervision;
    PR_INFO("key exch success ");
    lan_rpc_session_key_set(c, outcome.key);
    s.exchange_ok = true;
    s.exchange_ip = outcome.ip;
    s.exchange_ms = c.now_ms;
    s.checks.reset();
    s.check.stop();
    s.verify.set(c.in_s(VERIFY_S));
    // A gateway that follows nobody yet just keeps the key, the address and the time, which
    // __node_state_key_exch_cb looks at when it joins.
    if (!follows(c)) return;
    if (NODE_RECORD_S* master = c.nodes.find(c.role.master.id))
        lan_cluster_multi_home_set_st(c, *master, LAN_HOME_ST_SAME);
    c.world.has_new_key();
}

// The master has gone back to the local key.
void on_failure(CLUSTER_S& c, const LAN_KEY_EXCH_RESULT_S& outcome) {
    PR_WARN("key exch error:%d. so use init key", outcome.result);
    lan_rpc_session_key_set(c, "");
    // Announces only if the last outcome came from another address, so repeated failures with one
    // master don't raise the `seq` each time.
    if (std::exchange(c.supervision.exchange_ip, outcome.ip) == outcome.ip) return;
    PR_INFO("lan_linkage_set_seqno notify master");
    cluster_raise_seq(c);
}

}  // namespace

int64_t supervision_run(CLUSTER_S& c) {
    SUPERVISION_S& s = c.supervision;
    if (s.check.take(c.now_ms)) __key_exch_check_timer_cb(c);
    if (s.verify.take(c.now_ms)) __key_exch_verify_timer_cb(c);
    // Read after the callbacks, so a timer that they have just set is included.
    return std::min(s.check.at_ms(), s.verify.at_ms());
}

void __node_state_key_exch_cb(CLUSTER_S& c, const LAN_CLUSTER_ROLE_S& before) {
    SUPERVISION_S& s = c.supervision;
    // Also when it goes on to follow another master: the old peer is dropped first, then the new
    // one is added below.
    if (before.status == LAN_CLS_ST_NODE) {
        c.world.del_peer(before.master.id);
        // On a gateway that goes on to lead, a new `seq` would make all elect anew.
        s.check.stop();
        s.verify.stop();
    }
    if (!follows(c)) return;

    c.world.add_peer(c.role.master.id);
    s.checks.reset();
    // An exchange may finish before the role changes. One made at 100 s with this master's address
    // still counts at 115 s, but not at 120 s; then the key is taken as missing and the check
    // begins.
    if (s.exchange_ok && s.exchange_ip == c.role.master.ip &&
        c.now_ms - s.exchange_ms < FRESH_EXCHANGE_MS) {
        PR_INFO("key exch is ok before join in cluster");
        return;
    }
    PR_DEBUG("start timer check key exch");
    s.exchange_ok = false;
    s.check.set(c.in_s(CHECK_S));
}

void __nodeB_key_exch_result_cb(CLUSTER_S& c, const LAN_KEY_EXCH_RESULT_S& outcome) {
    const bool succeeded = outcome.phase == KEY_EXCH_FINISHED && outcome.result == OPRT_OK;
    // A node heeds its master's address only, but any outcome from there. Otherwise only a success
    // counts, whoever it is from.
    const bool counts = follows(c) ? outcome.ip == c.role.master.ip : succeeded;
    if (!counts) return;

    // Cleared for every outcome that counts. One that is neither finished nor failed stops here,
    // with the old session key still in place.
    c.supervision.exchange_ok = false;
    if (follows(c)) c.world.reset_peer(c.role.master.id);
    if (succeeded)
        on_success(c, outcome);
    else if (outcome.result != OPRT_OK)
        on_failure(c, outcome);
}

// A node can only ask, by a new `seq`; a master starts the exchange with that node itself. In
// other roles nothing happens.
void supervision_peer_silent(CLUSTER_S& c, const std::string& id) {
    if (follows(c)) {
        PR_INFO("check master node com err, id:%s", id.c_str());
        cluster_raise_seq(c);
    } else if (c.role.status == LAN_CLS_ST_MASTER) {
        PR_INFO("check normal node com err, id:%s", id.c_str());
        lan_key_exch_nodeA_retry(c, id);
    }
}
