/*
 * Supplies memory, mutexes, semaphores, time and threads on top of the C++ library and pthreads.
 * Handles are shared pointers, so releasing one drops only that reference. A thread's state record
 * is shared by its creator and the thread itself, which moves it along in run_thread, while a
 * global list holds weak references for tal_thread_dump_watermark. Stopping is cooperative:
 * tal_thread_delete sets a flag that the thread's function has to look for with
 * tal_thread_get_state.
 */
#include "runtime/tal_os.h"

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <system_error>
#include <thread>
#include <vector>

#include "runtime/plat_clock.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"

void* tal_malloc(size_t size) {
    if (size == 0) return nullptr;
    void* ptr = malloc(size);
    if (!ptr) PR_ERR("malloc size:%zu free heap:%d", size, tal_system_get_free_heap_size());
    return ptr;
}

void* tal_calloc(size_t count, size_t size) {
    // Unlike tal_malloc this logs no failure, and size 0 goes to the library. The memory is
    // zeroed.
    return calloc(count, size);
}

void tal_free(void* ptr) {
    free(ptr);
}

int tal_mutex_create_init(TAL_MUTEX_HANDLE& out) {
    out = std::make_shared<std::recursive_mutex>();
    return 0;
}

// The native calls, because they report a thread that unlocks what it does not
// hold.
int tal_mutex_lock(const TAL_MUTEX_HANDLE& mutex) {
    if (!mutex) return OPRT_INVALID_PARM;
    return pthread_mutex_lock(mutex->native_handle()) == 0 ? 0 : OPRT_MUTEX_LOCK_FAILED;
}

int tal_mutex_unlock(const TAL_MUTEX_HANDLE& mutex) {
    if (!mutex) return OPRT_INVALID_PARM;
    return pthread_mutex_unlock(mutex->native_handle()) == 0 ? 0 : OPRT_MUTEX_UNLOCK_FAILED;
}

int tal_mutex_release(TAL_MUTEX_HANDLE& mutex) {
    if (!mutex) return OPRT_INVALID_PARM;
    // Other copies of the handle keep the mutex alive.
    mutex.reset();
    return 0;
}

struct SEM_S {
    std::mutex mtx;  // guards count
    std::condition_variable posted;
    uint32_t count;
};

int rori_hal_semaphore_create_init(SEM_HANDLE& out, uint32_t count, uint32_t /*max*/) {
    out = std::make_shared<SEM_S>();
    out->count = count;
    return 0;
}

int rori_hal_semaphore_wait(const SEM_HANDLE& sem, uint32_t timeout_ms) {
    if (!sem) return OPRT_INVALID_PARM;
    // Checked again after each wake-up, since a condition variable can wake without a post and
    // another waiter may have taken the unit.
    const auto ready = [&] { return sem->count > 0; };
    std::unique_lock lock(sem->mtx);
    if (timeout_ms == SEM_WAIT_FOREVER)
        sem->posted.wait(lock, ready);
    else if (!plat_wait_for(sem->posted, lock, timeout_ms, ready))
        return OPRT_SEM_WAIT_FAILED;
    // The lock is held again and count is above 0 here, so this can't wrap.
    --sem->count;
    return 0;
}

int rori_hal_semaphore_post(const SEM_HANDLE& sem) {
    if (!sem) return OPRT_INVALID_PARM;
    const std::lock_guard lock(sem->mtx);
    ++sem->count;
    // One post adds one unit, which lets one waiter through; the count keeps it if nobody waits
    // yet.
    sem->posted.notify_one();
    return 0;
}

int rori_hal_semaphore_release(SEM_HANDLE& sem) {
    if (!sem) return OPRT_INVALID_PARM;
    sem.reset();
    return 0;
}

void tal_system_sleep(uint32_t ms) {
    tal_thread_waits("tal_system_sleep " + std::to_string(ms));
    // The end is fixed on the plat_now_ms clock, while sleep_for counts real time. The loop
    // therefore measures what is left after each sleep and goes on until that clock has reached
    // the end. The 64-bit type keeps large values of `ms` positive.
    const int64_t until_ms = plat_now_ms() + ms;
    for (int64_t left_ms = ms; left_ms > 0; left_ms = until_ms - plat_now_ms())
        std::this_thread::sleep_for(std::chrono::milliseconds(plat_real_ms(left_ms)));
}

uint64_t tal_system_get_millisecond() {
    return static_cast<uint64_t>(plat_now_ms());
}

// Weak: a program whose board can tell defines its own, beside its wired port.
[[gnu::weak]] int tal_system_get_free_heap_size() {
    return -1;
}

uint32_t tal_system_get_random(uint32_t range) {
    // Range 10 gives 0 to 9. The test for 0 avoids a division by zero.
    return range == 0 ? 0 : uni_random_u32() % range;
}

void tal_system_reset() {}

int tal_system_get_reset_reason(std::string* /*text*/) {
    constexpr int UNKNOWN_REASON = 7;
    return UNKNOWN_REASON;
}

// The plain fields are written before the thread starts and only read afterwards, so they need no
// lock. The flags change while other threads read them and are atomic for that reason.
struct TAL_THREAD_S {
    std::string name;
    uint32_t stack_size = 0;
    bool is_shared = false;
    // Each goes from false to true once; together they are the state.
    std::atomic<bool> started{false};
    // Set by tal_thread_delete only; a function that returns by itself leaves it false.
    std::atomic<bool> stopping{false};
    std::atomic<bool> finished{false};
};

namespace {

constexpr size_t NAME_MAX_LENGTH = 15;  // the kernel's limit

// Lets tal_thread_waits find the caller's record without a handle or a lock.
thread_local const TAL_THREAD_S* this_thread = nullptr;  // null in one that didn't start here

struct THREADS_S {
    std::mutex mtx;  // guards everything below
    // Weak, so that being listed doesn't keep the record of an ended thread.
    std::vector<std::weak_ptr<TAL_THREAD_S>> all;
    // Grows with each thread created and isn't reduced when one ends.
    uint64_t stack_total = 0;
};

// Never destroyed: threads run until the process ends.
THREADS_S& threads() {
    static auto* st = new THREADS_S;
    return *st;
}

struct THREAD_FUNCS_S {
    std::function<void()> enter, exit, body;
};

// The order carries the state: `started` is set after the enter hook, so until then
// tal_thread_delete is refused, and `finished` only after the exit hook has returned. The name is
// set first, so that the hook already runs under it.
void run_thread(TAL_THREAD_S& thread, const THREAD_FUNCS_S& funcs) {
    this_thread = &thread;
    const char* name = thread.name.c_str();
    pthread_setname_np(pthread_self(), name);
    if (funcs.enter) {
        PR_DEBUG("enter Thread:%s func call", name);
        funcs.enter();
    }
    PR_DEBUG("Thread:%s Exec Start. Set to Running Stat", name);
    thread.started = true;
    funcs.body();
    if (funcs.exit) {
        PR_DEBUG("exit Thread:%s func call", name);
        funcs.exit();
    }
    PR_DEBUG("Thread:%s Exec Finish. Set to Del Stat", name);
    thread.finished = true;
}

uint64_t add_to_list(const TAL_THREAD_HANDLE& thread) {
    THREADS_S& st = threads();
    const std::lock_guard lock(st.mtx);
    // Entries of threads that are gone are swept out here, so the list stays bounded by the living
    // records plus those that ended since the last creation.
    std::erase_if(st.all, [](const auto& entry) { return entry.expired(); });
    st.all.push_back(thread);
    return st.stack_total += thread->stack_size;
}

}  // namespace

int tal_thread_create_and_start(TAL_THREAD_HANDLE& out, std::function<void()> enter,
                                std::function<void()> exit, std::function<void()> body,
                                const THREAD_CFG_S& cfg) {
    if (!body) {
        PR_ERR("Para null");
        return OPRT_INVALID_PARM;
    }
    const auto thread = std::make_shared<TAL_THREAD_S>();
    // pthread_setname_np rejects a longer name altogether instead of cutting it.
    thread->name = cfg.name.substr(0, NAME_MAX_LENGTH);
    thread->stack_size = cfg.stack_size;
    thread->is_shared = cfg.is_shared;
    // Set before the thread runs, because its function may want its own handle.
    out = thread;
    try {
        // The lambda holds its own reference, so the record outlives the thread's function even if
        // the caller drops the handle at once.
        std::thread([thread,
                     funcs = THREAD_FUNCS_S{std::move(enter), std::move(exit), std::move(body)}] {
            run_thread(*thread, funcs);
        }).detach();
    } catch (const std::system_error& error) {
        // No thread will ever run for this record, so the caller gets a null handle back.
        out.reset();
        PR_ERR("Create Thrd Fail:%d", error.code().value());
        return OPRT_THREAD_CREATE_FAILED;
    }
    // The thread may already have finished by now; `thread` still holds the record, so listing it
    // is harmless.
    const uint64_t total = add_to_list(thread);
    PR_INFO("thread_create name:%s,stackDepth:%u,totalstackDepth:%u,priority:%d",
            thread->name.c_str(), cfg.stack_size, static_cast<unsigned>(total), cfg.priority);
    return 0;
}

int tal_thread_start(const THREAD_CFG_S& cfg, std::function<void()> body) {
    TAL_THREAD_HANDLE unused;
    return tal_thread_create_and_start(unused, nullptr, nullptr, std::move(body), cfg);
}

int tal_thread_delete(const TAL_THREAD_HANDLE& thread) {
    if (!thread) {
        PR_ERR("Para null");
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("Del Thrd:%s", thread->name.c_str());
    // Refused without leaving a mark, so a caller that still wants the stop has to ask again.
    if (!thread->started) return OPRT_COM_ERROR;
    thread->stopping = true;
    return 0;
}

int tal_thread_get_state(const TAL_THREAD_HANDLE& thread) {
    if (!thread) {
        PR_ERR("Para null");
        return OPRT_COM_ERROR;
    }
    // `finished` counts only after a delete: a thread whose function returned unasked still shows
    // as running.
    if (thread->stopping) return thread->finished ? THREAD_STATE_DELETE : THREAD_STATE_STOP;
    return thread->started ? THREAD_STATE_RUNNING : THREAD_STATE_CREATED;
}

int tal_thread_diagnose(const TAL_THREAD_HANDLE& thread) {
    return thread ? 0 : OPRT_INVALID_PARM;
}

void tal_thread_dump_watermark() {
    constexpr int FREE_STACK_UNKNOWN = -1;
    std::vector<std::weak_ptr<TAL_THREAD_S>> all;
    {
        THREADS_S& st = threads();
        const std::lock_guard lock(st.mtx);
        // Copied so that the lines below are logged without this lock, as the log demands of its
        // callers.
        all = st.all;
    }
    for (const auto& entry : all) {
        // Null when the record is gone; otherwise it keeps the name valid while it is printed.
        const TAL_THREAD_HANDLE thread = entry.lock();
        if (!thread || thread->stopping || thread->finished) continue;
        PR_DEBUG("thread[%-16s] stack[%5u] free[%5d]", thread->name.c_str(), thread->stack_size,
                 FREE_STACK_UNKNOWN);
    }
}

void tal_thread_waits(std::string_view call) {
    // A thread not started by this module has no record and passes silently. The view needn't end
    // in a NUL, so its length goes along as the int that %.*s takes.
    if (this_thread && this_thread->is_shared)
        PR_ERR("the thread %s is shared, but waits: %.*s", this_thread->name.c_str(),
               static_cast<int>(call.size()), call.data());
}
