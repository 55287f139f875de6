#include "lan_cluster/decisions/member_keys.h"

#include <algorithm>

#include "lan_cluster/decisions/cluster_state.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

constexpr int AT_ONCE_MAX = 8;
constexpr int RETRIES = 3;
constexpr int RETRY_STEP_S = 3;
constexpr int NEW_SERIES_S = 60;
constexpr int64_t SESSION_MIN_MS = 5000;
constexpr int SESSION_S = 86'400;

void lan_rpc_node_key_set(CLUSTER_S& c, const std::string& id, const std::string& key) {
    PR_DEBUG("lan_rpc_node_key_set id:%s key: ***", id.c_str());
    c.nodes.records.at(id).key = key;
    c.world.reset_peer(id);
}

// At once, or when the session has lasted a little: else a stranger who keeps asking for
// another could leave no message the time to arrive.
void lan_key_exch_nodeA_peer_node_retry(CLUSTER_S& c, const std::string& id,
                                        LAN_KEY_EXCH_PEER_S& peer) {
    PR_DEBUG("retry cnt: %d ", peer.retries);
    peer.state = KEY_NODEA_ST_RETRY;
    peer.again.set(std::max(c.now_ms, c.nodes.records.at(id).session_ms + SESSION_MIN_MS));
}

void plan_next_try(CLUSTER_S& c, LAN_KEY_EXCH_PEER_S& peer) {
    const bool is_spent = peer.retries == RETRIES;
    peer.state = is_spent ? KEY_NODEA_ST_FAIL : KEY_NODEA_ST_RETRY;
    peer.retries = is_spent ? 0 : peer.retries + 1;
    peer.again.set(c.in_s(is_spent ? NEW_SERIES_S : (peer.retries + 1) * RETRY_STEP_S));
}

}  // namespace

int64_t member_keys_run(CLUSTER_S& c) {
    auto& peers = c.exchanges.peers;
    auto under_way = std::ranges::count_if(
        peers, [](const auto& item) { return item.second.state == KEY_NODEA_ST_EXCHING; });
    int64_t next_ms = DEADLINE_NEVER;
    for (auto& [id, peer] : peers) {
        if (peer.again.take(c.now_ms)) peer.state = KEY_NODEA_ST_INIT;
        next_ms = std::min(next_ms, peer.again.at_ms());
        if (peer.state != KEY_NODEA_ST_INIT || under_way == AT_ONCE_MAX) continue;
        PR_DEBUG("key_exch_connecting :%s", id.c_str());
        under_way++;
        peer.state = KEY_NODEA_ST_EXCHING;
        peer.attempt = ++c.exchanges.attempts;
        peer.ip = c.nodes.records.at(id).ip;
        c.world.start_exchange(peer.attempt, peer.ip, peer.local_key);
    }
    return next_ms;
}

void lan_key_exch_add_peer_node(CLUSTER_S& c, const std::string& id, const std::string& local_key) {
    if (const auto old = c.exchanges.peers.find(id); old != c.exchanges.peers.end()) {
        PR_DEBUG(" id:%s alread exist", id.c_str());
        if (old->second.local_key == local_key) return;
        PR_INFO(" id:%s key changed", id.c_str());
        lan_key_exch_nodeA_del_peer_node(c, id);
    }
    PR_INFO("lan_key_exch_add_peer_node id:%s ", id.c_str());
    c.exchanges.peers[id] = {local_key};
    // Once there was a session, what was recorded under that key must not count again.
    if (!c.nodes.records.at(id).session_ip) lan_rpc_node_key_set(c, id, local_key);
}

void lan_key_exch_nodeA_del_peer_node(CLUSTER_S& c, const std::string& id) {
    const auto peer = c.exchanges.peers.extract(id);
    if (!peer) return;
    PR_INFO("lan_key_exch_nodeA_del_peer_node id:%s ", id.c_str());
    if (peer.mapped().state == KEY_NODEA_ST_EXCHING) c.world.cancel_exchange(peer.mapped().attempt);
}

void lan_key_exch_nodeA_retry(CLUSTER_S& c, const std::string& id) {
    const auto it = c.exchanges.peers.find(id);
    if (it == c.exchanges.peers.end()) return;  // the cloud is yet to accept it
    const KEY_NODEA_ST_E state = it->second.state;
    if (state == KEY_NODEA_ST_OK || state == KEY_NODEA_ST_FAIL)
        lan_key_exch_nodeA_peer_node_retry(c, id, it->second);
}

void member_keys_on_heard(CLUSTER_S& c, const NODE_RECORD_S& node) {
    if (node.ip == node.peer_ip()) return;
    const auto it = c.exchanges.peers.find(node.id);
    if (it != c.exchanges.peers.end() && it->second.state == KEY_NODEA_ST_OK)
        lan_key_exch_nodeA_peer_node_retry(c, node.id, it->second);
}

void lan_key_exch_nodeA_finish(CLUSTER_S& c, uint32_t attempt, int result,
                               const std::string& session_key) {
    const auto it = std::ranges::find_if(c.exchanges.peers, [&](const auto& item) {
        return item.second.state == KEY_NODEA_ST_EXCHING && item.second.attempt == attempt;
    });
    if (it == c.exchanges.peers.end()) return;  // cancelled just as it ended
    auto& [id, peer] = *it;
    if (result == OPRT_OK) {
        peer.state = KEY_NODEA_ST_OK;
        peer.retries = 0;
        peer.again.set(c.in_s(SESSION_S));
        NODE_RECORD_S& node = c.nodes.records.at(id);
        node.session_ip = peer.ip;
        node.session_ms = c.now_ms;
        lan_rpc_node_key_set(c, id, session_key);
    } else {
        PR_WARN("key exch error:%d. ", result);
        plan_next_try(c, peer);
    }
    PR_DEBUG("id %s exch finish ret:%d old_st:%d new_st:%d", id.c_str(), result,
             KEY_NODEA_ST_EXCHING, peer.state);
}
