#include "lan_cluster/decisions/keep_alive.h"

#include <algorithm>

#include "lan_cluster/decisions/cluster_state.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint32_t SEND_SPREAD_S = 5;  // within the tick, and not all nodes at once
constexpr uint32_t LAG_ALLOWED = 2;
constexpr uint32_t MISSES_IN_TWO_HOURS = 1440;
constexpr uint32_t MISSES_LOGGED = 4;
constexpr int BURST_CONFIRMS = 8;
constexpr int64_t BURST_PAUSE_MS = 100;

void send_keep_alive(CLUSTER_S& c) {
    if (c.role.status != LAN_CLS_ST_NODE) return;
    const LAN_CLUSTER_NODE_S node = {c.own, c.keep_alive.master_seq, LAN_ABILITY_OWN};
    const NODE_RECORD_S* master = c.nodes.find(c.role.master.id);  // with its latest address
    c.world.send_keep_alive(lan_cluster_ka_json_print(node, c.lan_version),
                            master ? master->ip : c.role.master.ip);
}

void __send_confirm_to_nodes(CLUSTER_S& c) {
    std::set<std::string>& lagging = c.keep_alive.lagging;
    if (c.role.status != LAN_CLS_ST_MASTER) lagging.clear();
    for (int i = 0; i < BURST_CONFIRMS && !lagging.empty(); i++) {
        const NODE_RECORD_S* node = c.nodes.find(lagging.extract(lagging.begin()).value());
        if (node && node->present) (void)__send_master_confirm_msg(c, node->ip);  // logged
    }
    if (!lagging.empty()) c.keep_alive.confirm_lagging.set(c.now_ms + BURST_PAUSE_MS);
}

void __tmm_send_search(CLUSTER_S& c) {
    c.keep_alive.search.set(c.in_s(30, 30));
    if (c.role.status == LAN_CLS_ST_NODE)
        c.world.end_search();
    else
        c.world.search();
}

}  // namespace

void keep_alive_start(CLUSTER_S& c) {
    c.keep_alive.search.set(c.in_s(10, 10));
}

int64_t keep_alive_run(CLUSTER_S& c) {
    KEEP_ALIVE_S& ka = c.keep_alive;
    if (ka.send.take(c.now_ms)) send_keep_alive(c);
    if (ka.confirm_lagging.take(c.now_ms)) __send_confirm_to_nodes(c);
    if (ka.search.take(c.now_ms)) __tmm_send_search(c);
    return std::min({ka.send.at_ms(), ka.confirm_lagging.at_ms(), ka.search.at_ms()});
}

void lan_cluster_ka_send_to_master(CLUSTER_S& c) {
    c.keep_alive.send.set_by(c.in_s(0, SEND_SPREAD_S));
}

void lan_cluster_ka_master_check_nodes(CLUSTER_S& c) {
    const uint32_t ticks = c.election.master_ticks;
    for (auto& [id, node] : c.nodes.records) {
        // An echo that is ahead, of another master's count, wraps to a great lag.
        if (node.member != NODE_NORMAL || ticks - node.ka_seq <= LAG_ALLOWED) continue;
        const uint32_t misses = node.misses++ % MISSES_IN_TWO_HOURS;
        if (misses > 0 && misses <= MISSES_LOGGED)
            PR_INFO("node %s send cnt %d. seq %d, cur seq %d, ka time %u, cur_time %u", id.c_str(),
                    int(node.misses), int(node.ka_seq), int(ticks), unsigned(*node.heard_ms / 1000),
                    unsigned(c.now_ms / 1000));
        c.keep_alive.lagging.insert(id);
        c.keep_alive.confirm_lagging.set_by(c.in_s(1));
    }
}

void lan_dev_base_topo_search_start(CLUSTER_S& c, int64_t delay_ms) {
    c.keep_alive.search.set(c.now_ms + delay_ms);
}
