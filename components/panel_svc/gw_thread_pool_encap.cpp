#include "panel_svc/gw_thread_pool_encap.h"

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <utility>

#include "runtime/tal_log.h"

namespace {

struct STATE_S {
    std::atomic<bool> initialised = false;
    std::atomic<unsigned> turn = 0;  // among `rotating`
    std::mutex mtx;                  // guards everything below, and the callers' slots
    std::map<GW_THRD_POOL_HDL, uint16_t> message_ids;
    GW_THRD_POOL_HDL common_normal = nullptr;
    GW_THRD_POOL_HDL common_fast = nullptr;
    GW_THRD_TEMP_HDL common_temp;
    std::array<GW_THRD_TEMP_HDL, 4> rotating;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool can_run(const TP_ENCAP_TASK_S& task) {
    if (!task.cb) PR_ERR("%s null", "p_task->cb");
    return bool(task.cb);
}

void run(const TP_ENCAP_TASK_S& task, const void* handle) {
    PR_DEBUG("START TASK %s BY GW_HANDLE %p", task.name.c_str(), handle);
    task.cb();
    PR_DEBUG(" END  TASK %s BY GW_HANDLE %p", task.name.c_str(), handle);
    PR_INFO("FINISH TASK %s BY GW_HANDLE %p", task.name.c_str(), handle);
}

template <class Post>
int trigger(const std::string& name, const void* handle, Post post) {
    PR_DEBUG("START TRIGGER TASK %s BY GW_HANDLE %p", name.c_str(), handle);
    const int ret = post();
    if (ret == OPRT_OK) PR_DEBUG(" END  TRIGGER TASK %s BY GW_HANDLE %p", name.c_str(), handle);
    return ret;
}

// A pool thread, and the id of the message that brings it our tasks.
struct WORKER_S {
    GW_THRD_POOL_HDL handle = nullptr;
    uint16_t message_id = 0;
};

int worker_of(GW_THRD_POOL_HDL& slot, THREAD_POOL_TYPE_E type, WORKER_S& out) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!slot) {
        if (const int ret = gw_thread_pool_get(type, "gw_thread_pool_encap", slot)) return ret;
    }
    if (!st.message_ids.contains(slot)) {
        const auto on_task = [handle = slot](MESSAGE_S& message) {
            run(std::any_cast<const TP_ENCAP_TASK_S&>(message.data), handle);
        };
        uint16_t id = 0;
        if (const int ret = gw_thread_pool_reg_msgcb(slot, on_task, id)) return ret;
        st.message_ids[slot] = id;
    }
    out = {slot, st.message_ids[slot]};
    return OPRT_OK;
}

int start(GW_THRD_POOL_HDL* slot, THREAD_POOL_TYPE_E type, TP_ENCAP_TASK_S task) {
    if (!can_run(task)) return OPRT_INVALID_PARM;
    const std::string name = task.name;
    GW_THRD_POOL_HDL once = nullptr;
    WORKER_S worker;
    int ret = worker_of(slot ? *slot : once, type, worker);
    if (ret == OPRT_OK)
        ret = trigger(name, worker.handle, [&] {
            return gw_thread_pool_post_msg(worker.handle, worker.message_id, std::move(task));
        });
    else
        PR_ERR("gw_thread_pool_get FAILED: rt %d, priority %d.", ret, type);
    if (ret != OPRT_OK)
        PR_ERR("__start FAILED: p_handle %p, priority %d, name %s.", slot, type, name.c_str());
    return ret;
}

int temp_handle_of(GW_THRD_TEMP_HDL& slot, GW_THRD_TEMP_HDL& out) {
    const std::lock_guard lock(state().mtx);
    const int ret = slot ? OPRT_OK : gw_thread_pool_temp_get(slot);
    out = slot;
    return ret;
}

int add_temp(GW_THRD_TEMP_HDL& slot, const TP_ENCAP_TASK_S& task) {
    GW_THRD_TEMP_HDL handle;
    if (const int ret = temp_handle_of(slot, handle)) {
        PR_ERR("gw_thread_pool_temp_get FAILED: rt %d.", ret);
        return ret;
    }
    const void* shown = handle.get();
    const int ret = trigger(task.name, shown, [&] {
        return gw_thread_pool_temp_add(handle, [task, shown] { run(task, shown); });
    });
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_temp_add FAILED: rt %d, gw_handle %p.", ret, shown);
    return ret;
}

}  // namespace

int gw_tp_encap_init() {
    if (state().initialised.exchange(true)) PR_DEBUG("cmemory is inited");
    return OPRT_OK;
}

int gw_tp_encap_start_normal(GW_THRD_POOL_HDL* slot, TP_ENCAP_TASK_S task) {
    return start(slot, THREAD_POOL_TYPE_NORMAL, std::move(task));
}

int gw_tp_encap_start_fast(GW_THRD_POOL_HDL* slot, TP_ENCAP_TASK_S task) {
    return start(slot, THREAD_POOL_TYPE_FAST, std::move(task));
}

int gw_tp_encap_start_temp(GW_THRD_TEMP_HDL* slot, TP_ENCAP_TASK_S task) {
    if (!can_run(task)) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    if (!slot) slot = &st.rotating[st.turn++ % st.rotating.size()];
    const int ret = add_temp(*slot, task);
    if (ret != OPRT_OK)
        PR_ERR("__start_temp FAILED: p_handle %p, name %s.", slot, task.name.c_str());
    return ret;
}

int gw_tp_encap_start_common_normal(TP_ENCAP_TASK_S task) {
    return gw_tp_encap_start_normal(&state().common_normal, std::move(task));
}

int gw_tp_encap_start_common_fast(TP_ENCAP_TASK_S task) {
    return gw_tp_encap_start_fast(&state().common_fast, std::move(task));
}

int gw_tp_encap_start_common(TP_ENCAP_TASK_S task) {
    return gw_tp_encap_start_temp(&state().common_temp, std::move(task));
}

void ty_cJSON_Delete_Async(JSON_PTR tree) {
    if (!tree) {
        PR_ERR("cjson is NULL.");
        return;
    }
    const auto owner = std::make_shared<JSON_PTR>(std::move(tree));
    const int ret =
        gw_tp_encap_start_temp(nullptr, {"ty_cJSON_Delete_Async", [owner] { owner->reset(); }});
    if (ret != OPRT_OK) PR_ERR("gw_tp_encap_start_temp FAILED: will del item syncly: rt %d.", ret);
}
