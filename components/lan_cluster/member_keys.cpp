#include "lan_cluster/member_keys.h"

#include <algorithm>

#include "lan_cluster/cluster_state.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

constexpr int AT_ONCE_MAX = 8;
constexpr int RETRIES = 3;
constexpr int RETRY_STEP_S = 3;
constexpr int NEW_SERIES_S = 60;

void lan_rpc_node_key_set(CLUSTER_S& c, const std::string& id, const std::string& key) {
    PR_DEBUG("lan_rpc_node_key_set id:%s key: ***", id.c_str());
    c.nodes.records.at(id).key = key;
    c.world.reset_peer(id);
}

void lan_key_exch_nodeA_peer_node_retry(CLUSTER_S& c, const std::string& id,
                                        LAN_KEY_EXCH_PEER_S& peer) {
    PR_DEBUG("retry cnt: %d ", peer.retries);
    peer.state = KEY_NODEA_ST_INIT;
    peer.again.stop();
    lan_rpc_node_key_set(c, id, peer.local_key);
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
        if (peer.again.take(c.now_ms)) lan_key_exch_nodeA_peer_node_retry(c, id, peer);
        next_ms = std::min(next_ms, peer.again.at_ms());
        if (peer.state != KEY_NODEA_ST_INIT || under_way == AT_ONCE_MAX) continue;
        PR_DEBUG("key_exch_connecting :%s", id.c_str());
        under_way++;
        peer.state = KEY_NODEA_ST_EXCHING;
        peer.attempt = ++c.exchanges.attempts;
        c.world.start_exchange(peer.attempt, c.nodes.records.at(id).ip, peer.local_key);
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
    lan_rpc_node_key_set(c, id, local_key);
}

void lan_key_exch_nodeA_del_peer_node(CLUSTER_S& c, const std::string& id) {
    const auto peer = c.exchanges.peers.extract(id);
    if (!peer) return;
    PR_INFO("lan_key_exch_nodeA_del_peer_node id:%s ", id.c_str());
    if (peer.mapped().state == KEY_NODEA_ST_EXCHING) c.world.cancel_exchange(peer.mapped().attempt);
}

void lan_key_exch_nodeA_retry(CLUSTER_S& c, const std::string& id) {
    const auto it = c.exchanges.peers.find(id);
    if (it == c.exchanges.peers.end())
        PR_DEBUG(" id:%s not find", id.c_str());
    else if (it->second.state == KEY_NODEA_ST_RETRY)
        PR_DEBUG(" id:%s is retrying", id.c_str());
    else if (it->second.state == KEY_NODEA_ST_EXCHING)
        PR_DEBUG(" id:%s is exching ", id.c_str());
    else
        lan_key_exch_nodeA_peer_node_retry(c, id, it->second);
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
        lan_rpc_node_key_set(c, id, session_key);
    } else {
        PR_WARN("key exch error:%d. so use init key", result);
        plan_next_try(c, peer);
    }
    PR_DEBUG("id %s exch finish ret:%d old_st:%d new_st:%d", id.c_str(), result,
             KEY_NODEA_ST_EXCHING, peer.state);
}
