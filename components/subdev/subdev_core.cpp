// The registry's readers. Its changes are in subdev_core_change.cpp.
#include "subdev/subdev_core.h"

#include <ranges>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_core_state.h"
#include "subdev/subdev_sto.h"

namespace {

constexpr int LIMIT_MAX = 1024;

SUBDEV_NODE_S* find(SUBDEV_REGISTRY_S& st, std::string_view id) {
    const auto it = st.by_id.find(id);
    return it == st.by_id.end() ? nullptr : it->second.get();
}

int not_found() {
    return subdev_registry_is_ready() ? OPRT_NOT_FOUND : OPRT_INVALID_PARM;
}

int walk(SUBDEV_STATE_E state, const std::function<int(const SUBDEV_NODE_PTR&)>& visit) {
    if (!subdev_registry_is_ready()) return OPRT_INVALID_PARM;
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(state)) {
        if (node->state() != state) continue;
        if (const int ret = visit(node); ret != 0) return ret;
    }
    return 0;
}

int walk_records(SUBDEV_STATE_E state, const SUBDEV_IF_VISIT_CB& visit) {
    if (!visit) return OPRT_INVALID_PARM;
    return walk(state, [&](const SUBDEV_NODE_PTR& node) { return visit(*node->dev_if()); });
}

SUBDEV_NODE_PTR step(SUBDEV_ITER_S& iter, SUBDEV_STATE_E state) {
    if (!iter.begun) {
        const auto nodes = subdev_core_nodes(state);
        iter = {.begun = true, .left = {nodes.rbegin(), nodes.rend()}};
    }
    while (!iter.left.empty()) {
        SUBDEV_NODE_PTR node = iter.left.back().lock();
        iter.left.pop_back();
        if (node && node->state() == state) return node;
    }
    iter = {};
    return nullptr;
}

DEV_IF_PTR own_record() {
    const auto di = get_gw_dev_if();
    if (!di) {
        PR_ERR("gw_dev_if is NULL");
        return nullptr;
    }
    return std::make_shared<const DEV_IF_S>(DEV_IF_S{.id = di->id,
                                                     .tp = di->dtp,
                                                     .sw_ver = di->dev_swv,
                                                     .s_id = di->s_id,
                                                     .pk = di->pk,
                                                     .fk = di->firmk,
                                                     .bind = true});
}

}  // namespace

// Never destroyed: threads may still use it while the process exits.
SUBDEV_REGISTRY_S& subdev_registry() {
    static auto* st = new SUBDEV_REGISTRY_S;
    return *st;
}

bool subdev_registry_is_ready() {
    if (subdev_registry().inited) return true;
    PR_WARN("module is not init");
    return false;
}

// --- a node

DEV_IF_PTR SUBDEV_NODE_S::dev_if() const {
    const std::lock_guard lock(subdev_registry().mtx);
    return core.dev_if;
}

std::shared_ptr<DEV_CNTL_S> SUBDEV_NODE_S::dev_cntl() const {
    const std::lock_guard lock(subdev_registry().mtx);
    return core.dev_cntl;
}

SUBDEV_STATE_E SUBDEV_NODE_S::state() const {
    const std::lock_guard lock(subdev_registry().mtx);
    return core.state;
}

bool SUBDEV_NODE_S::is_gone() const {
    const std::lock_guard lock(subdev_registry().mtx);
    return core.state == SUBDEV_DELETED || core.leaving;
}

// --- finding

SUBDEV_NODE_PTR subdev_core_find_node(std::string_view id) {
    SUBDEV_REGISTRY_S& st = subdev_registry();
    const std::lock_guard lock(st.mtx);
    const auto it = st.by_id.find(id);
    return it == st.by_id.end() ? nullptr : it->second;
}

int subdev_core_find_node(std::string_view id, SUBDEV_NODE_PTR& out) {
    SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    if (!node) return not_found();
    out = std::move(node);
    return 0;
}

int subdev_core_find_bind_node(std::string_view id, SUBDEV_NODE_PTR& out) {
    if (!subdev_registry_is_ready()) return OPRT_INVALID_PARM;
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND)) {
        if (!uni_same_text(node->id, id)) continue;
        out = node;
        return 0;
    }
    return OPRT_SUBDEV_NO_BOUND_NODE;
}

DEV_IF_PTR rori_iot_get_dev_if(std::string_view dev_id) {
    {
        SUBDEV_REGISTRY_S& st = subdev_registry();
        const std::lock_guard lock(st.mtx);
        if (const SUBDEV_NODE_S* node = find(st, dev_id)) return node->core.dev_if;
    }
    return dev_id.empty() || dev_id == get_gw_cntl()->gw_if.id ? own_record() : nullptr;
}

int subdev_core_get_num(uint32_t& bound, uint32_t& not_bound) {
    if (!subdev_registry_is_ready()) return OPRT_INVALID_PARM;
    SUBDEV_REGISTRY_S& st = subdev_registry();
    const std::lock_guard lock(st.mtx);
    bound = st.bound_num;
    not_bound = uint32_t(st.nodes.size()) - st.bound_num;
    return 0;
}

// --- walking

std::vector<SUBDEV_NODE_PTR> subdev_core_nodes(SUBDEV_STATE_E state) {
    SUBDEV_REGISTRY_S& st = subdev_registry();
    std::vector<SUBDEV_NODE_PTR> found;
    const std::lock_guard lock(st.mtx);
    found.reserve(st.nodes.size());
    for (const SUBDEV_NODE_PTR& node : std::views::reverse(st.nodes))
        if (node->core.state == state) found.push_back(node);
    return found;
}

int subdev_core_node_traversal(const std::function<int(const SUBDEV_NODE_PTR&)>& visit) {
    return visit ? walk(SUBDEV_BOUND, visit) : OPRT_INVALID_PARM;
}

int subdev_core_dev_cntl_traversal(
    const std::function<int(const std::shared_ptr<DEV_CNTL_S>&)>& visit) {
    if (!visit) return OPRT_INVALID_PARM;
    return walk(SUBDEV_BOUND, [&](const SUBDEV_NODE_PTR& node) { return visit(node->dev_cntl()); });
}

int subdev_core_dev_if_traversal(const SUBDEV_IF_VISIT_CB& visit) {
    return walk_records(SUBDEV_BOUND, visit);
}

int gw_subdev_foreach_unbind(const SUBDEV_IF_VISIT_CB& visit) {
    return walk_records(SUBDEV_NOT_BOUND, visit);
}

SUBDEV_NODE_PTR subdev_core_bind_node_iter(SUBDEV_ITER_S& iter) {
    return step(iter, SUBDEV_BOUND);
}

SUBDEV_NODE_PTR subdev_core_unbind_node_iter(SUBDEV_ITER_S& iter) {
    return step(iter, SUBDEV_NOT_BOUND);
}

DEV_IF_PTR subdev_core_dev_if_iter(SUBDEV_ITER_S& iter) {
    const SUBDEV_NODE_PTR node = subdev_core_bind_node_iter(iter);
    return node ? node->dev_if() : nullptr;
}

// --- what is not in the record

int subdev_link_get(std::string_view id, SUBDEV_LINK_S& out) {
    return subdev_link_update(id, [&](const SUBDEV_LINK_S& link) { out = link; });
}

int subdev_link_update(std::string_view id, const std::function<void(SUBDEV_LINK_S&)>& change) {
    {
        SUBDEV_REGISTRY_S& st = subdev_registry();
        const std::lock_guard lock(st.mtx);
        if (SUBDEV_NODE_S* node = find(st, id)) {
            change(node->core.link);
            return 0;
        }
    }
    return not_found();
}

int subdev_core_reg_extend_data_func(uint8_t slot, SUBDEV_EXT_FUNC_S create) {
    if (slot >= SUBDEV_EXT_SLOTS || !create) {
        PR_ERR("Invalid Param");
        return OPRT_INVALID_PARM;
    }
    SUBDEV_REGISTRY_S& st = subdev_registry();
    const std::lock_guard lock(st.mtx);
    st.ext[slot].swap(create);
    return 0;
}

std::shared_ptr<void> subdev_core_extend_data(const SUBDEV_NODE_PTR& node, uint8_t slot) {
    if (!node || slot >= SUBDEV_EXT_SLOTS) return nullptr;
    SUBDEV_REGISTRY_S& st = subdev_registry();
    std::shared_ptr<void>& data = node->core.ext_data[slot];
    std::shared_ptr<void> made;  // freed without the lock when another thread was faster
    std::unique_lock lock(st.mtx);
    if (data || !st.ext[slot]) return data;

    const SUBDEV_EXT_FUNC_S create = st.ext[slot];
    const DEV_IF_PTR dev = node->core.dev_if;
    lock.unlock();
    made = create(*dev);
    lock.lock();
    if (!data) data = made;
    return data;
}

// --- the limit

int subdev_limit_set_max(int count) {
    PR_NOTICE("Max sub-device count set %d", count);
    if (count < 1 || count > LIMIT_MAX) {
        PR_ERR("set cnt err");
        return 0;
    }
    subdev_registry().limit = count;
    (void)subdev_sto_resize();  // logged there; a full table refuses the device
    return 1;
}

int subdev_limit_get_max() {
    return subdev_registry().limit;
}

int subdev_limit_get_cur() {
    SUBDEV_REGISTRY_S& st = subdev_registry();
    const std::lock_guard lock(st.mtx);
    return int(st.nodes.size());
}

int subdev_limit_over() {
    return subdev_limit_get_cur() >= subdev_limit_get_max();
}
