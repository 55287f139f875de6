#include "lan_cluster/node/heard_nodes.h"

#include "lan_cluster/node/cluster_loop.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

// What one was last heard to be.
int find_heard(std::string_view id, LAN_CLUSTER_NODE_S& out) {
    if (id.empty()) {
        PR_ERR("param is invalid ");
        return OPRT_INVALID_PARM;
    }
    const auto view = cluster_view();
    const NODE_RECORD_S* node = view->nodes.find(id);
    if (!node || !node->heard_ms || !view->nodes.admits(*node)) return OPRT_NOT_FOUND;
    out = *node;
    return OPRT_OK;
}

}  // namespace

std::string lan_dev_module_get_my_id() {
    return cluster_view()->own.id;
}

int lan_cluster_get_my_node(LAN_CLUSTER_NODE_BRIEF_S& out) {
    const auto view = cluster_view();
    if (view->own.id.empty()) {
        PR_ERR("param in invalid");
        return OPRT_INVALID_PARM;
    }
    out = view->own;
    return OPRT_OK;
}

int lan_dev_base_topo_is_udp_node(std::string_view id) {
    if (id.empty()) {
        PR_ERR("param is invalid ");
        return OPRT_INVALID_PARM;
    }
    const auto view = cluster_view();
    const NODE_RECORD_S* node = view->nodes.find(id);
    return node && node->known ? OPRT_OK : OPRT_NOT_FOUND;
}

int lan_dev_base_topo_get_node_ability(std::string_view id, uint32_t& ability) {
    LAN_CLUSTER_NODE_S node;
    const int ret = find_heard(id, node);
    if (ret == OPRT_OK) ability = node.lan_ablilty;
    return ret;
}

int lan_dev_base_topo_get_node_cap(std::string_view id, uint16_t& cap) {
    const auto view = cluster_view();
    LAN_CLUSTER_NODE_S node;
    node.cap = view->profile_cap;
    const bool is_own = !id.empty() && id == view->own.id;
    const int ret = is_own ? OPRT_OK : find_heard(id, node);
    if (ret == OPRT_OK) cap = node.cap;
    return ret;
}
