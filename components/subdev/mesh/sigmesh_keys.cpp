#include "subdev/mesh/sigmesh_keys.h"

#include <mutex>

#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/mesh/mesh_adapter.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_worker.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr unsigned TRIES_MAX = 20;
constexpr unsigned QUICK_TRIES = 2;
constexpr int64_t RETRY_MS = 5000;

CLOUD_DELAY run_pass();

struct STATE_S {
    SubdevWorker worker{{}, run_pass};
    unsigned failures = 0;  // the passes' own

    std::mutex mtx;  // guards everything below; held over the store, so that both agree
    GW_SIGMESH_IF_S keys;
    bool need_sync = false;
    unsigned home = 0;  // raised when the keys, or an answer on its way, stop being ours
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool is_whole(const GW_SIGMESH_IF_S& keys) {
    return !keys.net_key.empty() && !keys.app_key.empty();
}

int subdev_sigmesh_key_sync(STATE_S& st, unsigned home) {
    if (!gw_subdev_sigmesh_is_enable()) {
        PR_DEBUG("gw no sigmesh cloud capability.");
        return OPRT_NOT_SUPPORTED;
    }
    JSON_PTR result;
    if (const int ret = http_sigmesh_create(result); ret != 0) {
        PR_ERR("sigmesh gw create err:%d", ret);
        return ret;
    }
    const auto address = mesh_address_parse(json_string(result.get(), "nodeId"));
    const GW_SIGMESH_IF_S keys = {json_string(result.get(), "netKey"),
                                  json_string(result.get(), "appKey"), address.value_or(0)};
    if (!address || !mesh_key_is_sound(keys.net_key) || !mesh_key_is_sound(keys.app_key)) {
        PR_ERR("sigmesh keys or node id refused");
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("Cloud--> sigmesh sync nodeId:0x%hx", keys.node_id);

    const std::lock_guard lock(st.mtx);
    if (st.home != home) return 0;
    if (const int ret = wd_gw_sigmesh_if_write(keys); ret != 0) {
        PR_ERR("sigmesh write err:%d", ret);
        return ret;
    }
    st.keys = keys;
    st.need_sync = false;
    return 0;
}

CLOUD_DELAY run_pass() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.need_sync) return {};
    const unsigned home = st.home;
    lock.unlock();

    const int ret = subdev_sigmesh_key_sync(st, home);
    const bool is_final =
        ret == OPRT_API_FAILED || ret == OPRT_API_WRONG || ret == OPRT_NOT_SUPPORTED;
    if (is_final) PR_DEBUG("op_ret:%d .", ret);
    st.failures = ret == 0 || is_final ? 0 : (st.failures + 1) % TRIES_MAX;
    if (st.failures == 0) return {};
    if (st.failures <= QUICK_TRIES) return RETRY_MS;
    return RETRY_MS + int64_t{uni_random_range(10)} * st.failures * 1000;
}

}  // namespace

void sigmesh_keys_load() {
    if (!gw_subdev_sigmesh_is_enable()) return;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (const int ret = subdev_sto_sigmesh_read(st.keys); ret != 0)
        PR_ERR("sigmesh read err:%d", ret);
    else if (!is_whole(st.keys))
        PR_NOTICE("sigmesh key null");
    st.need_sync = !is_whole(st.keys);
}

int subdev_sigmesh_active() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.need_sync) return 0;
    lock.unlock();
    return st.worker.start(1000);
}

int subdev_sigmesh_need_sync() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.need_sync = true;
    ++st.home;
    lock.unlock();
    return st.worker.start(0);
}

// Whatever the capability: the next home may have a mesh, though this one has lost it.
int subdev_sigmesh_cfg_clear() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.keys = {};
    ++st.home;
    if (GW_SIGMESH_IF_S stored; subdev_sto_sigmesh_read(stored) == OPRT_NOT_FOUND) return 0;
    const int ret = wd_gw_sigmesh_if_write({});
    if (ret != 0) PR_ERR("wd_gw_sigmesh_if_write err:%d", ret);
    return ret;
}

int subdev_sigmesh_get_key(GW_SIGMESH_IF_S& out) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (is_whole(st.keys)) {
        out = st.keys;
        return 0;
    }
    lock.unlock();
    PR_ERR("key is null.");
    return OPRT_COM_ERROR;
}
