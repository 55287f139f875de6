#include "lan_cluster/decisions/members.h"

#include <algorithm>
#include <utility>

#include "lan_cluster/decisions/cluster_state.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr int64_t SEARCH_AFTER_CHANGE_MS = 10'000;

std::vector<std::string> ids_in(const CLUSTER_S& c, NODE_ST_E state) {
    std::vector<std::string> ids;
    for (const auto& [id, node] : c.nodes.records)
        if (node.member == state) ids.push_back(id);
    return ids;
}

void end_contact(CLUSTER_S& c, NODE_RECORD_S& node) {
    c.world.del_peer(node.id);
    lan_key_exch_nodeA_del_peer_node(c, node.id);
    node.key.clear();
}

void __node_single_report(CLUSTER_S& c, const NODE_RECORD_S& node, LAN_NODE_ST_E state) {
    PR_DEBUG("node [%s]report. st[%u]", node.id.c_str(), unsigned(state));
    lan_dev_base_topo_search_start(c, SEARCH_AFTER_CHANGE_MS);
    c.world.member_changed(node.id, state);
}

void __node_list_report(CLUSTER_S& c) {
    std::vector<std::string> list = ids_in(c, NODE_NORMAL);
    for (std::string& id : ids_in(c, NODE_JOINED)) list.push_back(std::move(id));
    if (list.empty())
        PR_INFO("no node. only master. also report ");
    else
        PR_INFO("node report. total num[%u] report num[%u]", unsigned(c.nodes.records.size()),
                unsigned(list.size()));
    c.members = {.list = list};
    __on_node_list_change(c);
    c.world.members_changed(list);
}

void begin_joining(CLUSTER_S& c, NODE_RECORD_S& node) {
    node.member = NODE_JOINING;
    node.join_ticks = 0;
    node.known = true;
    c.world.add_peer(node.id);
    __node_single_report(c, node, LAN_NODE_ST_JOINING);
}

void accept(CLUSTER_S& c, NODE_RECORD_S& node, const std::string& local_key) {
    if (node.member == NODE_JOINED) {
        node.member = NODE_NORMAL;
        PR_INFO("node [%s] acked ", node.id.c_str());
    } else {
        PR_DEBUG("node [%s] ack, but status[%d] ", node.id.c_str(), *node.member);
    }
    const std::string key = local_key.empty() ? c.world.stored_key(node.id) : local_key;
    if (node.is_peer() && !key.empty()) lan_key_exch_add_peer_node(c, node.id, key);
}

}  // namespace

void __init_cls_node_list(CLUSTER_S& c) {
    for (auto& [id, node] : c.nodes.records)
        if (node.present) members_join(c, node);
}

void members_join(CLUSTER_S& c, NODE_RECORD_S& node) {
    if (!election_keeps_members(c)) return;
    if (node.member) {
        PR_INFO("node [%s] rejoin ", node.id.c_str());
    } else if (lan_cluster_node_compare(node, c.own)) {
        PR_DEBUG("node %s %x is bigger. so omit", node.id.c_str(), node.ip);
        return;
    } else {
        PR_INFO("node [%s] ip[%x] [%u] [%u]join. hash map len=%d ", node.id.c_str(), node.ip,
                unsigned(node.cap), node.seq, int(c.nodes.records.size()));
    }
    begin_joining(c, node);
}

void members_fast_rejoin(CLUSTER_S& c, NODE_RECORD_S& node) {
    if (!election_keeps_members(c)) return;
    if (!node.member) {
        PR_DEBUG("node [%s] fast rejoin, but never join ", node.id.c_str());
        return members_join(c, node);
    }
    if (node.member == NODE_FORBIDDEN) {
        PR_DEBUG("node [%s] ip[%x] forbidden. so not handle", node.id.c_str(), node.ip);
        return;
    }
    lan_key_exch_nodeA_retry(c, node.id);
    // Once in a tick: a stranger can bring it a new `seq` at any rate.
    if (node.member == NODE_JOINING && node.join_ticks == 0) return;
    PR_INFO("node [%s] ip[%x] fast rejoin ", node.id.c_str(), node.ip);
    __node_single_report(c, node, LAN_NODE_ST_FAST_REJOIN);
    begin_joining(c, node);
}

void members_leave(CLUSTER_S& c, NODE_RECORD_S& node) {
    if (!election_keeps_members(c)) return;
    if (!node.member) {
        PR_DEBUG("node [%s] leave, but never join ", node.id.c_str());
        return;
    }
    PR_INFO("node [%s] ip[%x] leave ", node.id.c_str(), node.ip);
    node.member = NODE_LEAVE;
    c.members.report_due = true;
    end_contact(c, node);
    __node_single_report(c, node, LAN_NODE_ST_LEAVE);
}

void members_refuse(CLUSTER_S& c, NODE_RECORD_S& node) {
    if (!node.member || node.member == NODE_FORBIDDEN) return;
    PR_WARN("node [%s] not allow join ", node.id.c_str());
    node.member = NODE_FORBIDDEN;
    end_contact(c, node);
    __node_single_report(c, node, LAN_NODE_ST_FORBIDDEN);
    // At once: the list is what others ask before they trust a gateway.
    if (std::ranges::count(c.members.list, node.id) > 0) __node_list_report(c);
}

void __on_node_ack(CLUSTER_S& c, std::span<const LAN_CLUSTER_NODE_KEY_S> acks) {
    if (c.role.status != LAN_CLS_ST_MASTER) return;
    PR_DEBUG("__on_node_ack num[%d]. hash map len=%d ", int(acks.size()),
             int(c.nodes.records.size()));
    for (const LAN_CLUSTER_NODE_KEY_S& ack : acks) {
        if (ack.id == c.own.id) continue;
        NODE_RECORD_S* node = c.nodes.find(ack.id);
        if (!node || !node->member) {
            PR_DEBUG("node [%s] ack, but never join ", ack.id.c_str());
            continue;
        }
        lan_cluster_multi_home_set_st(c, *node,
                                      ack.allowed ? LAN_HOME_ST_SAME : LAN_HOME_ST_NOT_SAME);
        if (ack.allowed) accept(c, *node, ack.local_key);
    }
}

void members_count_tick(CLUSTER_S& c) {
    for (auto& [id, node] : c.nodes.records)
        if (node.member == NODE_JOINING) node.join_ticks++;
}

void members_hold_joins(CLUSTER_S& c) {
    for (auto& [id, node] : c.nodes.records) node.join_ticks = 0;
}

void members_progress(CLUSTER_S& c) {
    bool some_are_joining = false;
    for (auto& [id, node] : c.nodes.records) {
        if (node.member != NODE_JOINING) continue;
        c.members.report_due = true;
        if (node.join_ticks < c.profile.confirms) {
            some_are_joining = true;
            continue;
        }
        node.member = NODE_JOINED;
        PR_INFO("node [%s] joined ", id.c_str());
        __node_single_report(c, node, LAN_NODE_ST_JOINED);
    }
    if (c.members.report_due && !some_are_joining) __node_list_report(c);
}

void members_dump(const CLUSTER_S& c) {
    const auto ids = [&](NODE_ST_E state) { return uni_join(ids_in(c, state), ' '); };
    PR_INFO("I am master. node info cnt[%d] ", int(c.members.list.size()));
    PR_INFO("normal: %s\njoined: %s\njoining: %s\nleave: %s\nforbidden: %s",
            ids(NODE_NORMAL).c_str(), ids(NODE_JOINED).c_str(), ids(NODE_JOINING).c_str(),
            ids(NODE_LEAVE).c_str(), ids(NODE_FORBIDDEN).c_str());
}

void __free_cls_node_list(CLUSTER_S& c) {
    for (auto& [id, node] : c.nodes.records) {
        if (node.is_peer()) end_contact(c, node);
        node.member.reset();
    }
}

void members_withdraw_list(CLUSTER_S& c) {
    if (!std::exchange(c.members, {}).list.empty()) c.world.members_changed({});
}
