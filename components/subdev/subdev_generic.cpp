#include "subdev/subdev_generic.h"

#include <atomic>
#include <iterator>

#include "runtime/tal_log.h"
#include "subdev/heartbeat/hb_settings.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

std::atomic<bool> started = false;

}  // namespace

SUBDEV_GEN_TYPE_E ty_gw_subdev_gen_tp(const DEV_IF_S& dev) {
    constexpr SUBDEV_GEN_TYPE_E BY_SUB_TP[] = {SUBDEV_GEN_MESH, SUBDEV_GEN_BLE, SUBDEV_GEN_BEACON,
                                               SUBDEV_GEN_BEACON_2};
    if (dev.tp == DEV_TYPE_ZIGBEE) return SUBDEV_GEN_ZIGBEE;
    if (dev.tp == DEV_TYPE_MAX) return SUBDEV_GEN_VIRTUAL;
    if (dev.tp == DEV_TYPE_BT && dev.sub_tp < std::size(BY_SUB_TP)) return BY_SUB_TP[dev.sub_tp];
    return SUBDEV_GEN_UNKNOWN;
}

int ty_gw_subdev_init() {
    PR_DEBUG("ty_gw_subdev_init");
    if (started) {
        PR_DEBUG("ty_gw_subdev_init already done.");
        return 0;
    }
    int ret = gw_subdev_base_init();
    if (ret == 0) ret = ty_gw_subdev_hb_init();
    if (ret != 0) PR_ERR("ret:%d", ret);
    started = ret == 0;
    return ret;
}

int ty_gw_subdev_started() {
    return started;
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

int rori_gw_subdev_hb_stop(bool pause) {
    const int ret = ty_gw_subdev_hb_stop(pause);
    return ret + subdev_hb_ol_set_hb_stat(pause);
}
