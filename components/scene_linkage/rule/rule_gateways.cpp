/*
 * Holds this gateway's id and decides which ids a rule may name as gateways, asking the LAN
 * cluster about the others. The check for status conditions builds on the one for membership and
 * adds the node's ability to serve them.
 */
#include "scene_linkage/rule/rule_gateways.h"

#include <mutex>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "lan_cluster/cluster_node.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/node/heard_nodes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

struct STATE_S {
    std::mutex mtx;  // guards the id
    std::string vid;
};

STATE_S& state() {
    // Never destroyed, so a thread still running at exit finds the mutex intact.
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

int scene_linkage_gw_vid_set(std::string_view id) {
    if (id.empty()) return OPRT_INVALID_PARM;
    const std::lock_guard lock(state().mtx);
    state().vid = id;
    return 0;
}

bool scene_linkage_is_gw_vid(std::string_view id) {
    const std::lock_guard lock(state().mtx);
    // Until an id is set `vid` is empty, so an empty `id` must not match it.
    return !id.empty() && id == state().vid;
}

int scene_linkage_gw_member_check(std::string_view gw_id, bool strict) {
    if (scene_linkage_is_gw_vid(gw_id)) return 0;
    const int ret = lan_cluster_node_is_member(gw_id);
    // Leniently the second lookup's result replaces that of the first.
    return ret == 0 || strict ? ret : lan_dev_base_topo_is_udp_node(gw_id);
}

int scene_linkage_sta_cond_dev_check(std::string_view gw_id, bool strict) {
    if (gw_is_self_dev_id(gw_id)) return 0;
    if (const int ret = scene_linkage_gw_member_check(gw_id, strict); ret != 0) return ret;
    uint32_t ability = 0;
    if (lan_dev_base_topo_get_node_ability(gw_id, ability) == 0 &&
        ability & LAN_ABILITY_STATUS_CONDITION)
        return 0;
    PR_DEBUG("dev %s not support sta cond", uni_printable(gw_id).c_str());
    return OPRT_NOT_SUPPORTED;
}
