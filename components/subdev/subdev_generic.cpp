#include "subdev/subdev_generic.h"

#include <iterator>

#include "runtime/tal_log.h"
#include "svc_gw_base/protocol_mgr.h"

SUBDEV_GEN_TYPE_E ty_gw_subdev_gen_tp(const DEV_IF_S& dev) {
    constexpr SUBDEV_GEN_TYPE_E BY_SUB_TP[] = {SUBDEV_GEN_MESH, SUBDEV_GEN_BLE, SUBDEV_GEN_BEACON,
                                               SUBDEV_GEN_BEACON_2};
    if (dev.tp == DEV_TYPE_ZIGBEE) return SUBDEV_GEN_ZIGBEE;
    if (dev.tp == DEV_TYPE_MAX) return SUBDEV_GEN_VIRTUAL;
    if (dev.tp == DEV_TYPE_BT && dev.sub_tp < std::size(BY_SUB_TP)) return BY_SUB_TP[dev.sub_tp];
    return SUBDEV_GEN_UNKNOWN;
}

int ty_gw_subdev_temp_add(std::function<void()> work) {
    static const auto* runs = [] {
        auto* made = new GW_THRD_TEMP_HDL;
        const int ret = gw_thread_pool_temp_get(*made);
        if (ret != 0) PR_ERR("gw_thread_pool_temp_get fail:%d", ret);
        return made;
    }();
    return gw_thread_pool_temp_add(*runs, std::move(work));
}

int ty_gw_subdev_get_node(std::string_view id, SUBDEV_NODE_PTR& out) {
    const int ret = subdev_core_find_node(id, out);
    if (ret != 0) PR_DEBUG("Not find node :%.*s", int(id.size()), id.data());
    return ret;
}

int ty_gw_subdev_traversal(const std::function<int(const SUBDEV_NODE_PTR&)>& visit) {
    if (const int ret = subdev_core_node_traversal(visit); ret != 0) return ret;
    SUBDEV_ITER_S iter;
    while (const SUBDEV_NODE_PTR node = subdev_core_unbind_node_iter(iter))
        if (const int ret = visit(node); ret != 0) return ret;
    return 0;
}
