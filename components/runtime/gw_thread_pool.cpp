#include "runtime/gw_thread_pool.h"

#include <unistd.h>

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "runtime/gw_thread_pool_temp.h"
#include "runtime/tal_log.h"

struct GW_THRD_POOL_S {
    std::string name;
    MODULE_HANDLE module;
    std::atomic<pid_t> tid{0};  // set by the thread itself, before its first message
};

namespace {

constexpr uint32_t STACK_BYTES = 8192;

struct POOL_S {
    const char* name;
    uint8_t priority;
    size_t count;
    std::vector<GW_THRD_POOL_HDL> threads;
    std::atomic<unsigned> turn{0};  // the threads are given out in turn
};

struct POOLS_S {
    POOL_S fast{"gw_pool_fast", 4, 1, {}};
    POOL_S normal{"gw_pool_nor", 3, 2, {}};
    int ret = 0;

    std::mutex mtx;  // guards dedicated; all above stays after the start
    std::vector<GW_THRD_POOL_HDL> dedicated;
};

int create_thread(const THREAD_CFG_S& cfg, GW_THRD_POOL_HDL& out) {
    auto* thread = new GW_THRD_POOL_S;
    thread->name = cfg.name;
    const auto enter = [thread] {
        thread->tid = gettid();
        thread->tid.notify_all();
    };
    const int ret = CreateModuleAndStart(thread->module, enter, nullptr, cfg);
    if (ret != 0) {
        delete thread;
        return ret;
    }
    out = thread;
    return 0;
}

int fill(POOL_S& pool) {
    for (size_t i = 0; i < pool.count; ++i) {
        GW_THRD_POOL_HDL thread = nullptr;
        const THREAD_CFG_S cfg = {.stack_size = STACK_BYTES,
                                  .priority = pool.priority,
                                  .name = pool.name + std::to_string(i),
                                  .is_shared = true};
        const int ret = create_thread(cfg, thread);
        if (ret != 0) {
            PR_ERR("__init_thread_create fail:%d  ", ret);
            return ret;
        }
        pool.threads.push_back(thread);
    }
    return 0;
}

POOLS_S* create_pools() {
    auto* st = new POOLS_S;
    st->ret = fill(st->fast);
    if (st->ret == 0) st->ret = fill(st->normal);
    return st;
}

// Never destroyed: the threads run until the process ends.
POOLS_S& pools() {
    static auto* st = create_pools();
    return *st;
}

// The module of a handle, or null after saying that there is none.
MODULE_HANDLE module_of(GW_THRD_POOL_HDL hdl, const char* caller) {
    if (hdl) return hdl->module;
    PR_ERR("hdl is null");
    PR_ERR("call %s return %d", caller, OPRT_INVALID_PARM);
    return nullptr;
}

}  // namespace

int gw_thread_pool_init() {
    if (const int ret = pools().ret; ret != 0) return ret;
    return gw_thread_pool_temp_init({});
}

int gw_thread_pool_get(THREAD_POOL_TYPE_E type, std::string_view requester, GW_THRD_POOL_HDL& out) {
    if (type != THREAD_POOL_TYPE_FAST && type != THREAD_POOL_TYPE_NORMAL) {
        PR_ERR("thread type :%d not support", type);
        return OPRT_INVALID_PARM;
    }
    if (const int ret = gw_thread_pool_init(); ret != 0) {
        PR_ERR("gw_thread_pool_init %d", ret);
        return ret;
    }
    POOL_S& pool = type == THREAD_POOL_TYPE_FAST ? pools().fast : pools().normal;
    const unsigned turn = pool.turn++;
    const size_t index = turn % pool.threads.size();
    out = pool.threads[index];
    PR_DEBUG("thread type:%d idx:%u md:%zu name:%.*s ", type, turn, index,
             static_cast<int>(requester.size()), requester.data());
    return 0;
}

int gw_thread_pool_get_self(const THREAD_CFG_S& cfg, GW_THRD_POOL_HDL& out) {
    if (const int ret = create_thread(cfg, out); ret != 0) {
        PR_ERR("__create_self_thread fail:%d  ", ret);
        return ret;
    }
    POOLS_S& st = pools();
    const std::lock_guard lock(st.mtx);
    st.dedicated.push_back(out);
    return 0;
}

int gw_thread_pool_reg_msgcb(GW_THRD_POOL_HDL hdl, MESSAGE_CB callback, uint16_t& id) {
    return ModuleRegisterMsgCb(module_of(hdl, __func__), std::move(callback), id);
}

int gw_thread_pool_unreg_msgcb(GW_THRD_POOL_HDL hdl, uint16_t id) {
    return ModuleUnregisterMsgCb(module_of(hdl, __func__), id);
}

int gw_thread_pool_post_msg(GW_THRD_POOL_HDL hdl, uint16_t id, std::any data) {
    return ModulePostMessage(module_of(hdl, __func__), id, std::move(data));
}

int gw_thread_pool_post_msg_malloc(GW_THRD_POOL_HDL hdl, uint16_t id,
                                   std::span<const uint8_t> bytes) {
    return ModulePostMessageCopy(module_of(hdl, __func__), id, bytes);
}

int gw_thread_pool_post_instancy_msg(GW_THRD_POOL_HDL hdl, uint16_t id, std::any data) {
    return ModulePostUrgentMessage(module_of(hdl, __func__), id, std::move(data));
}

int gw_thread_pool_cr_tm_msg_hand(GW_THRD_POOL_HDL hdl, WORKQ_CB callback, TM_MSG_HANDLE& out) {
    return ModuleCreateTimerMsgHandle(module_of(hdl, __func__), std::move(callback), out);
}

int gw_thread_pool_start_tm_msg(GW_THRD_POOL_HDL /*hdl*/, const TM_MSG_HANDLE& timer, uint64_t ms,
                                TIMER_TYPE_E type) {
    return ModuleStartTimerMsg(timer, ms, type);
}

int gw_thread_pool_stop_tm_msg(GW_THRD_POOL_HDL /*hdl*/, const TM_MSG_HANDLE& timer) {
    return ModuleStopTimerMsg(timer);
}

int gw_thread_pool_release_tm_msg(GW_THRD_POOL_HDL /*hdl*/, const TM_MSG_HANDLE& timer) {
    return ModuleReleaseTimerMsg(timer);
}

int gw_thread_pool_get_thread_id(GW_THRD_POOL_HDL hdl, pid_t& tid) {
    if (!module_of(hdl, __func__)) return OPRT_INVALID_PARM;
    hdl->tid.wait(0);
    tid = hdl->tid;
    return 0;
}

int gw_thread_pool_get_tid(pid_t& tid) {
    tid = gettid();
    return 0;
}

const void* gw_thread_pool_get_cur_cb(GW_THRD_POOL_HDL hdl) {
    return hdl ? ModuleGetCurCb(hdl->module) : nullptr;
}

void gw_thread_pool_dump_all() {
    POOLS_S& st = pools();
    std::vector<GW_THRD_POOL_HDL> threads = st.fast.threads;
    threads.insert(threads.end(), st.normal.threads.begin(), st.normal.threads.end());
    {
        const std::lock_guard lock(st.mtx);
        threads.insert(threads.end(), st.dedicated.begin(), st.dedicated.end());
    }
    for (const GW_THRD_POOL_HDL hdl : threads) {
        uint32_t waiting = 0;
        (void)ModuleGetMsgNum(hdl->module, waiting);  // a pool thread has a module
        PR_NOTICE("%s waiting:%u cb:%p", hdl->name.c_str(), waiting, ModuleGetCurCb(hdl->module));
    }
    gw_thread_pool_temp_dump();
}
