#include "runtime/gw_thread_pool_temp.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "runtime/callback.h"
#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "runtime/workq.h"

struct GW_THRD_TEMP_S {
    std::deque<THREAD_POOL_RUN_CB> runs;  // guarded by the pool's lock
    bool served = false;                  // a thread has it, or it is in the ready list
};

namespace {

constexpr int64_t LONG_RUN_MS = 300'000;
constexpr uint8_t KIND_TEMP = 2;

struct TEMP_THREAD_S {
    size_t index = 0;                    // stays after the start
    DELAYED_WORK_HANDLE watch;           // fires when a run lasts too long
    GW_THRD_TEMP_HDL hdl;                // that is served, null when idle
    const void* callback_now = nullptr;  // null between runs
    int64_t begin_ms = 0;
};

struct TEMP_POOL_S {
    size_t maximum = 0;

    std::mutex mtx;  // guards everything below, the threads and the handles included
    std::condition_variable ready_changed;
    std::deque<GW_THRD_TEMP_HDL> ready;  // have runs, and no thread
    std::vector<std::unique_ptr<TEMP_THREAD_S>> threads;
    size_t created = 0;
    size_t idle = 0;  // threads that will take the next ready handle
    int ret = 0;      // of the start
    std::function<void(std::string_view)> tell_long_run;
};

void run_first(TEMP_THREAD_S& thread, std::unique_lock<std::mutex>& lock) {
    THREAD_POOL_RUN_CB run = std::move(thread.hdl->runs.front());
    thread.hdl->runs.pop_front();
    const void* callback = callback_address(run);
    const int64_t begin_ms = plat_now_ms();
    thread.callback_now = callback;
    thread.begin_ms = begin_ms;
    lock.unlock();

    PR_DEBUG("run temp %p in thread idx %zu BEGIN", callback, thread.index);
    (void)tal_workq_start_delayed(thread.watch, LONG_RUN_MS, TIMER_ONCE);  // runs without it too
    run();
    run = nullptr;  // what it captured may add runs as well
    (void)tal_workq_stop_delayed(thread.watch);
    PR_DEBUG("run temp %p in thread idx %zu END use (%u)s", callback, thread.index,
             static_cast<unsigned>((plat_now_ms() - begin_ms) / 1000));

    lock.lock();
    thread.callback_now = nullptr;
}

[[noreturn]] void serve_handles(TEMP_POOL_S& pool, TEMP_THREAD_S& thread) {
    std::unique_lock lock(pool.mtx);
    for (;;) {
        pool.ready_changed.wait(lock, [&] { return !pool.ready.empty(); });
        --pool.idle;
        thread.hdl = std::move(pool.ready.front());
        pool.ready.pop_front();
        while (!thread.hdl->runs.empty()) run_first(thread, lock);
        thread.hdl->served = false;
        thread.hdl.reset();
        ++pool.idle;
    }
}

// The expiry may come late, when the thread has gone on to another run.
void check_long_run(TEMP_POOL_S& pool, const TEMP_THREAD_S& thread) {
    std::unique_lock lock(pool.mtx);
    if (!thread.callback_now || plat_now_ms() - thread.begin_ms < LONG_RUN_MS) return;
    THREAD_POOL_TIME_S report{static_cast<uint32_t>(thread.hdl->runs.size()), thread.callback_now,
                              KIND_TEMP};
    const auto tell = pool.tell_long_run;
    lock.unlock();

    PR_ERR("thread temp cb %p run too long", report.callback);
    if (tell)
        tell(uni_format("thread temp idx %zu last cb %p run too long", thread.index,
                        report.callback));
    (void)ty_publish_event("gw.thrpl.time", &report);
}

int start_thread(TEMP_POOL_S& pool, TEMP_THREAD_S& thread) {
    const int ret = tal_workq_init_delayed(
        WORKQ_SYSTEM, [&pool, &thread] { check_long_run(pool, thread); }, thread.watch);
    if (ret != 0) return ret;
    return tal_thread_start({8192, 2, "gw_pool_tmp" + std::to_string(thread.index)},
                            [&pool, &thread] { serve_handles(pool, thread); });
}

int add_thread(TEMP_POOL_S& pool, std::unique_lock<std::mutex>& lock) {
    auto& thread = *pool.threads.emplace_back(std::make_unique<TEMP_THREAD_S>());
    thread.index = pool.created++;
    ++pool.idle;  // counted from now on, so that the next run in need starts another
    lock.unlock();
    PR_DEBUG("temp thread expand:%zu", thread.index);
    const int ret = start_thread(pool, thread);
    lock.lock();
    if (ret == 0) return 0;
    --pool.idle;
    std::erase_if(pool.threads, [&](const auto& other) { return other.get() == &thread; });
    return ret;
}

TEMP_POOL_S* create_temp_pool(const THREAD_POOL_TEMP_CFG_S& cfg) {
    auto* pool = new TEMP_POOL_S;
    pool->maximum = cfg.maximum;
    std::unique_lock lock(pool->mtx);
    for (size_t i = 0; i < cfg.initial && pool->ret == 0; ++i) pool->ret = add_thread(*pool, lock);
    return pool;
}

// The first call decides on the size.
TEMP_POOL_S& temp_pool(const THREAD_POOL_TEMP_CFG_S& cfg = {}) {
    static auto* pool = create_temp_pool(cfg);
    return *pool;
}

}  // namespace

int gw_thread_pool_temp_init(const THREAD_POOL_TEMP_CFG_S& cfg) {
    if (cfg.initial == 0 || cfg.initial > cfg.maximum) return OPRT_INVALID_PARM;
    const int ret = temp_pool(cfg).ret;
    if (ret != 0) PR_ERR("gw_thread_pool_temp_init fail:%d  ", ret);
    return ret;
}

int gw_thread_pool_temp_get(GW_THRD_TEMP_HDL& out) {
    if (const int ret = gw_thread_pool_temp_init({}); ret != 0) return ret;
    out = std::make_shared<GW_THRD_TEMP_S>();
    return 0;
}

int gw_thread_pool_temp_add(const GW_THRD_TEMP_HDL& hdl, THREAD_POOL_RUN_CB callback) {
    if (!hdl) PR_ERR("hdl is null");
    if (!hdl || !callback) return OPRT_INVALID_PARM;

    TEMP_POOL_S& pool = temp_pool();
    std::unique_lock lock(pool.mtx);
    hdl->runs.push_back(std::move(callback));
    if (hdl->served) return 0;
    hdl->served = true;
    pool.ready.push_back(hdl);
    pool.ready_changed.notify_one();
    if (pool.ready.size() <= pool.idle) return 0;

    if (pool.threads.size() < pool.maximum) {
        (void)add_thread(pool, lock);  // without one more the run waits for the others
        return 0;
    }
    lock.unlock();
    PR_DEBUG("max temp thread num :%zu reach", pool.maximum);
    PR_DEBUG("no avail thr, wait");
    return 0;
}

int gw_thread_pool_temp_add_delay(const GW_THRD_TEMP_HDL& hdl, THREAD_POOL_RUN_CB callback,
                                  uint32_t delay_s) {
    if (delay_s == 0) return gw_thread_pool_temp_add(hdl, std::move(callback));
    if (!hdl || !callback) return OPRT_INVALID_PARM;

    const auto timer = std::make_shared<TIMER_ID>();
    const auto expire = [hdl, callback = std::move(callback), timer] {
        (void)gw_thread_pool_temp_add(hdl, callback);  // both were checked
        (void)sys_delete_timer(*timer);
    };
    if (const int ret = sys_add_timer(expire, *timer); ret != 0) return ret;
    return sys_start_timer(*timer, uint64_t{delay_s} * 1000, TIMER_ONCE);
}

void gw_thread_pool_temp_set_long_run_cb(std::function<void(std::string_view text)> tell) {
    TEMP_POOL_S& pool = temp_pool();
    const std::lock_guard lock(pool.mtx);
    pool.tell_long_run.swap(tell);
}

void gw_thread_pool_temp_dump() {
    struct LINE_S {
        size_t index, waiting;
        const void* callback;
    };
    std::vector<LINE_S> lines;
    {
        TEMP_POOL_S& pool = temp_pool();
        const std::lock_guard lock(pool.mtx);
        for (const auto& thread : pool.threads)
            lines.push_back(
                {thread->index, thread->hdl ? thread->hdl->runs.size() : 0, thread->callback_now});
    }
    for (const LINE_S& line : lines)
        PR_NOTICE("gw_pool_tmp%zu waiting:%zu cb:%p", line.index, line.waiting, line.callback);
}
