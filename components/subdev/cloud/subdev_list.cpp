#include "subdev/cloud/subdev_list.h"

#include <algorithm>
#include <atomic>
#include <optional>

#include "gw_cntl/gw_cntl.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/needs.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_events.h"
#include "subdev/subdev_worker.h"

namespace {

constexpr int64_t FIRST_MS = 2000;
constexpr uint32_t UNTIL_SYNCED_MS = 3000;
constexpr int64_t NOT_NOW_MS = 5000;
constexpr uint32_t FAILURES_MAX = 3;
constexpr uint32_t RETRY_S = 20;  // times the failures, and up to twice that
constexpr uint32_t DAY_MIN = 1440;
constexpr uint32_t AFTER_FAILURES_MIN = 20;

CLOUD_DELAY wait() {
    if (get_gw_nw_stat() == NET_CLOUD && get_gw_ext_stat() != GW_EXT_RESTORE) return {};
    return NOT_NOW_MS;
}

CLOUD_DELAY run_pass();

struct STATE_S {
    SubdevWorker worker{wait, run_pass};
    std::atomic<bool> synced = false;
    uint32_t failures = 0;  // in a row; the passes' own
    Listener<SUBDEV_DEV_LIST_CB> lists;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::optional<SUBDEV_LISTED> read_entries(const cJSON* nodes, bool with_types) {
    if (!cJSON_IsArray(nodes)) return std::nullopt;
    SUBDEV_LISTED listed;
    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, nodes) {
        const cJSON* id = with_types ? cJSON_GetObjectItem(entry, "node") : entry;
        if (!cJSON_IsString(id)) return std::nullopt;
        if (with_types && !cJSON_IsNumber(cJSON_GetObjectItem(entry, "type"))) return std::nullopt;
        listed.push_back({id->valuestring, json_int(entry, "type", -1)});
    }
    return listed;
}

void check(const SUBDEV_NODE_PTR& node, const SUBDEV_LISTED& listed) {
    if (node->is_gone() || subdev_bind_is_asked_again(node->id)) return;
    if (node->dev_if()->list_chk_skip) {
        // Nothing is stored, so it fails only for a device that has gone.
        (void)subdev_core_sto_if_update(node, [](DEV_IF_S& dev) { dev.list_chk_skip = false; });
        return;
    }
    if (std::ranges::any_of(listed,
                            [&](const auto& dev) { return uni_same_text(dev.id, node->id); }))
        return;
    PR_NOTICE("dev %s is not in cloud", node->id.c_str());
    if (node->topo.topo_flag == 1) {
        PR_NOTICE("dev %s is topo changing, don't del.", node->id.c_str());
        return;
    }
    if (const auto& dev_del = gw_subdev_get_mgr_cbs().dev_del)
        dev_del(node->id, SUBDEV_DEL_NOT_IN_CLOUD);
    LOG_CALL(group_scene_del_store_by_dev(node->id));
    (void)subdev_core_del_node(node);  // or its manager just did
}

int sync_list() {
    const auto known = subdev_core_nodes(SUBDEV_BOUND);  // later ones can't be in the answer
    SUBDEV_LISTED listed;
    JSON_PTR nodes;
    if (const int ret = subdev_list_fetch(listed, nodes); ret != 0) return ret;

    state().lists.tell(nodes.get());  // its failures are its own
    for (const SUBDEV_NODE_PTR& node : known) check(node, listed);
    return 0;
}

CLOUD_DELAY run_pass() {
    STATE_S& st = state();
    const int ret = sync_list();
    if (ret != 0) PR_ERR("op_ret:%d", ret);
    st.failures = ret == 0 ? 0 : st.failures + 1;
    if (ret != 0 && st.failures < FAILURES_MAX) {
        const uint32_t next_s = st.failures * RETRY_S + uni_random_range(st.failures * RETRY_S);
        PR_NOTICE("next_time:%d", int(next_s));
        return int64_t{next_s} * 1000;
    }
    st.synced = true;
    const uint32_t next_min = ret == 0 ? DAY_MIN : AFTER_FAILURES_MIN;
    return int64_t{next_min + uni_random_range(next_min / 2)} * 60'000;
}

}  // namespace

int subdev_list_active() {
    return state().worker.start(FIRST_MS);
}

int subdev_list_fetch(SUBDEV_LISTED& listed, JSON_PTR& nodes) {
    const bool mesh = gw_subdev_sigmesh_is_enable();
    JSON_PTR result;
    const int ret = mesh ? http_subdev_list_get_v30(result) : http_subdev_list_get_v20(result);
    if (ret != 0) return ret;
    if (!result) {
        PR_ERR("no result");
        return OPRT_BAD_JSON;
    }
    nodes.reset(mesh ? result.release() : cJSON_DetachItemFromObject(result.get(), "nodes"));
    std::optional<SUBDEV_LISTED> entries = read_entries(nodes.get(), mesh);
    if (!entries) {
        PR_ERR("para null");
        return OPRT_BAD_JSON;
    }
    listed = std::move(*entries);
    PR_DEBUG("dev_num:%d", int(listed.size()));
    PR_DEBUG("dev_list_bind:%s.", json_text(nodes).c_str());
    return 0;
}

void gw_subdev_sync_dev_list(uint32_t delay_ms) {
    if (!state().synced) delay_ms = UNTIL_SYNCED_MS;
    PR_DEBUG("sync dev list delay_ms: %d", int(delay_ms));
    if (state().worker.start(delay_ms) != 0) PR_ERR("tm_msg start timerID tmm_get_dev_list err");
}

bool subdev_list_is_synced() {
    return state().synced;
}

int subdev_bind_reg_dev_list_cb(SUBDEV_DEV_LIST_CB take) {
    if (!take) return OPRT_INVALID_PARM;
    state().lists.set(std::move(take));
    return 0;
}
