#include "lan_cluster/decisions/cluster_state.h"

#include <algorithm>
#include <utility>

#include "runtime/tal_log.h"

namespace {

constexpr int64_t NODE_TIMEOUT_MS = 180'000;
constexpr uint32_t SEQ_STEP = 10;  // a restart counts on by 1
constexpr uint32_t SEQ_COUNT = 256;

// Each runs the timers of its part that are due, and gives the time of the next.
constexpr int64_t (*RUNS[])(CLUSTER_S&) = {
    election_run, keep_alive_run, supervision_run, member_keys_run, node_report_run, multi_home_run,
};

int64_t run_timers(CLUSTER_S& c) {
    int64_t next_ms = DEADLINE_NEVER;
    for (const auto run : RUNS) next_ms = std::min(next_ms, run(c));
    return next_ms;
}

NODE_RECORD_S& find_or_add(CLUSTER_S& c, const std::string& id) {
    if (NODE_RECORD_S* node = c.nodes.find(id)) return *node;
    if (NODE_RECORD_S* old = c.nodes.surplus()) {
        if (old->present) members_leave(c, *old);
        c.nodes.records.erase(std::string(old->id));
    }
    return c.nodes.add(id);
}

// Null for what can't be a member.
NODE_RECORD_S* hear(CLUSTER_S& c, const LAN_CLUSTER_NODE_S& heard) {
    if (heard.id == c.own.id || heard.cap < LAN_CAP_MEMBER) return nullptr;
    NODE_RECORD_S& node = find_or_add(c, heard.id);
    if (!c.nodes.any_home) lan_cluster_multi_home_node_update(c, node, heard);

    const bool has_new_seq = node.seq != heard.seq;
    static_cast<LAN_CLUSTER_NODE_BRIEF_S&>(node) = heard;
    node.lan_ablilty = heard.lan_ablilty;
    node.heard_ms = c.now_ms;
    if (!c.nodes.admits(node)) return &node;

    if (!std::exchange(node.present, true))
        members_join(c, node);
    else if (has_new_seq)
        members_fast_rejoin(c, node);
    else
        member_keys_on_heard(c, node);
    return &node;
}

}  // namespace

int64_t cluster_step(CLUSTER_S& c, int64_t now_ms, const CLUSTER_EVENT& event) {
    c.now_ms = now_ms;
    if (event) event(c);
    (void)run_timers(c);
    return run_timers(c);  // once more, since a part can set the timers of one before it
}

void cluster_start(CLUSTER_S& c, bool role_on) {
    c.own.seq %= SEQ_COUNT;
    c.own.cap = role_on ? c.profile.cap : LAN_CAP_ROLE_OFF;
    c.world.announce(c.own);
    keep_alive_start(c);
    if (!c.nodes.any_home) lan_cluster_multi_home_master_init(c);
    lan_cluster_master_core_init(c);
    lan_cluster_suspend_set(c, SUSPEND_ROLE_OFF, !role_on);
    c.world.open_sockets();
}

void cluster_on_cloud(CLUSTER_S& c, bool is_up) {
    if (std::exchange(c.cloud_up, is_up) || !is_up) return;
    lan_master_node_report_on_mqtt_online(c);
    multi_home_on_cloud(c);
}

void lan_dev_base_set_enable(CLUSTER_S& c, bool role_on) {
    if (role_on == election_role_is_on(c)) return;
    PR_DEBUG("lan_dev_base_set_enable %d", role_on);
    PR_INFO("lan cls master enable %d ", role_on);
    c.own.cap = role_on ? c.profile.cap : LAN_CAP_ROLE_OFF;
    if (role_on)
        cluster_raise_seq(c);
    else
        c.world.announce(c.own);
    lan_cluster_suspend_set(c, SUSPEND_ROLE_OFF, !role_on);
}

void __on_udp_node_heard(CLUSTER_S& c, const LAN_CLUSTER_NODE_S& heard) {
    NODE_RECORD_S* node = hear(c, heard);
    if (!node) return;
    if (heard.ka_seq > 0) node->ka_seq = heard.ka_seq;  // a broadcast has none
    if (!c.nodes.any_home) multi_home_on_broadcast(c, *node);
}

void __on_master_confirm_msg(CLUSTER_S& c, const LAN_CLUSTER_NODE_S& heard) {
    const NODE_RECORD_S* node = hear(c, heard);
    if (!node) return;
    if (!c.nodes.any_home) multi_home_on_confirm(c, heard);
    if (!c.nodes.admits(*node)) return;
    c.keep_alive.master_seq = heard.ka_seq;
    election_on_confirm(c, heard);
}

void lan_rpc_node_refresh(CLUSTER_S& c, const std::string& id) {
    if (NODE_RECORD_S* node = c.nodes.find(id); node && node->present) node->heard_ms = c.now_ms;
}

void cluster_raise_seq(CLUSTER_S& c) {
    c.own.seq = (c.own.seq + SEQ_STEP) % SEQ_COUNT;
    c.world.announce(c.own);
}

void lan_rpc_node_timeout_check(CLUSTER_S& c) {
    for (auto& [id, node] : c.nodes.records) {
        if (!node.present || c.now_ms - *node.heard_ms <= NODE_TIMEOUT_MS) continue;
        node.present = false;
        members_leave(c, node);
    }
}
