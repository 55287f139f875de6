#include "lan_cluster/lan_cluster.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"

namespace {

constexpr size_t STATE_CBS_MAX = 32;
constexpr size_t LIST_CBS_MAX = 4;
constexpr size_t NODE_CBS_MAX = 8;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    LAN_CLUSTER_ROLE_S role;
    int64_t changed_ms = 0;
    std::string own_id;
    std::vector<std::string> members;
    std::vector<LAN_CLUSTER_STATE_CB> state_cbs;
    std::vector<LAN_CLUSTER_NODE_LIST_CB> list_cbs;
    std::vector<LAN_CLUSTER_NODE_CB> node_cbs;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

template <class Callback>
int enter(std::vector<Callback>& table, size_t limit, Callback tell, const char* when_full) {
    if (!tell) return OPRT_INVALID_PARM;
    std::unique_lock lock(state().mtx);
    if (table.size() < limit) {
        table.push_back(std::move(tell));
        return OPRT_OK;
    }
    lock.unlock();
    PR_ERR("%s", when_full);
    return OPRT_COM_ERROR;
}

}  // namespace

LAN_CLUSTER_ROLE_S lan_cluster_role() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.role;
}

int lan_cluster_get_status(LAN_CLS_ST_E* status, LAN_CLUSTER_NODE_BRIEF_S* master) {
    LAN_CLUSTER_ROLE_S role = lan_cluster_role();
    if (status) *status = role.status;
    if (master) *master = std::move(role.master);
    return OPRT_OK;
}

uint32_t lan_cluster_get_status_time() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return uint32_t(st.changed_ms / 1000);
}

int lan_cluster_state_cb_reg(LAN_CLUSTER_STATE_CB tell) {
    return enter(state().state_cbs, STATE_CBS_MAX, std::move(tell), "state cb num is full");
}

int lan_cluster_node_is_member(std::string_view id) {
    if (id.empty()) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return id == st.own_id || std::ranges::count(st.members, id) > 0 ? OPRT_OK : OPRT_COM_ERROR;
}

int lan_cluster_node_get_num() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return int(st.members.size());
}

int lan_cluster_node_change_cb_reg(LAN_CLUSTER_NODE_LIST_CB tell) {
    return enter(state().list_cbs, LIST_CBS_MAX, std::move(tell), "node cb num is full");
}

int lan_cluster_node_search_cb_reg(LAN_CLUSTER_NODE_CB tell) {
    return enter(state().node_cbs, NODE_CBS_MAX, std::move(tell), "node cb num is full");
}

void lan_cluster_node_info_init(std::string_view own_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.own_id = own_id;
}

void __cluster_status_change_cb(const LAN_CLUSTER_ROLE_S& role) {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    std::unique_lock lock(st.mtx);
    st.role = role;
    st.changed_ms = now_ms;
    const auto callbacks = st.state_cbs;
    lock.unlock();
    for (const auto& tell : callbacks) tell(role.status, role.master);
}

void __cluster_node_info_change_cb(std::span<const std::string> ids) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.members.assign(ids.begin(), ids.end());
    const auto callbacks = st.list_cbs;
    lock.unlock();
    PR_DEBUG("__cluster_node_info_change_cb num = %d ", int(ids.size()));
    PR_DEBUG("new udp node list  num %u", unsigned(ids.size()));
    PR_INFO("udp node list:%s", uni_join(ids, ' ').c_str());
    for (const auto& tell : callbacks) tell(ids);
}

void __cluster_node_single_change_cb(const std::string& id, LAN_NODE_ST_E node_state) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto callbacks = st.node_cbs;
    lock.unlock();
    for (const auto& tell : callbacks) tell(id, node_state);
}
