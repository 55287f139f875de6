/*
 * Runs posted functions one at a time on a thread that each queue has for itself. Posting puts an
 * item into a bounded list under the queue's lock and wakes the thread, which takes the first
 * item, lets go of the lock and runs it, so that work may itself post or cancel. Delayed work is a
 * timer whose expiry posts such an item; the item only borrows the callback, so a release turns
 * waiting runs into nothing. The last part holds two queues for the whole process, made at first
 * use, and forwards calls to them.
 */
#include "runtime/workq.h"

#include <array>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "runtime/callback.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/workq_item.h"

// The thread's function holds a reference as well, so the queue stays valid while its loop runs,
// even when callers have dropped their handles.
struct WORKQUEUE_S {
    std::mutex mtx;  // guards everything below
    // Serves both directions: the thread waits on it for work or the stop, and a release waits on
    // it for the end of the loop.
    std::condition_variable changed;
    std::deque<WORK_S> items;
    size_t capacity = 0;
    const void* callback_now = nullptr;  // null between callbacks
    bool checked = false;                // by the health monitor, since an item was taken
    bool stopping = false;
    // Set once the loop has ended and no callback will run any more; a release waits for it.
    bool stopped = false;
    // Lets a release notice that it was called from the queue's own thread.
    std::thread::id worker;
    TAL_THREAD_HANDLE thread;
};

namespace {

void run_queue(WORKQUEUE_S& queue) {
    std::unique_lock lock(queue.mtx);
    queue.worker = std::this_thread::get_id();
    for (;;) {
        queue.changed.wait(lock, [&] { return queue.stopping || !queue.items.empty(); });
        if (queue.stopping) break;
        WORK_S work = std::move(queue.items.front());
        queue.items.pop_front();
        // Taking an item is progress, so the blocked check starts over.
        queue.checked = false;
        // A cancelled item keeps its place without a function and is dropped here.
        if (!work.run) continue;

        // Set before the lock is released, so that whoever asks during the run sees which callback
        // is at work.
        queue.callback_now = work.callback;
        lock.unlock();
        work.run();
        work.run = nullptr;  // what it captured may call back in as well
        lock.lock();
        queue.callback_now = nullptr;
    }
    queue.stopped = true;
    queue.changed.notify_all();
}

}  // namespace

int workqueue_create(uint16_t capacity, const THREAD_CFG_S& cfg, std::function<void()> enter,
                     std::function<void()> exit, WORKQUEUE_HANDLE& out) {
    if (capacity == 0) return OPRT_INVALID_PARM;
    const auto queue = std::make_shared<WORKQUEUE_S>();
    queue->capacity = capacity;

    TAL_THREAD_HANDLE thread;
    const int ret = tal_thread_create_and_start(
        thread, std::move(enter), std::move(exit), [queue] { run_queue(*queue); }, cfg);
    if (ret != 0) return ret;
    // The thread is already running and locks the same mutex. The caller gets the queue only after
    // its thread handle is stored, and on failure out stays as it was.
    const std::lock_guard lock(queue->mtx);
    queue->thread = thread;
    out = queue;
    return 0;
}

int tal_workqueue_create(uint16_t capacity, const THREAD_CFG_S& cfg, WORKQUEUE_HANDLE& out) {
    return workqueue_create(capacity, cfg, nullptr, nullptr, out);
}

int workqueue_post(const WORKQUEUE_HANDLE& queue, WORK_S work, PLACE place) {
    if (!queue || !work.run) return OPRT_INVALID_PARM;
    const std::lock_guard lock(queue->mtx);
    if (queue->stopping) return OPRT_COM_ERROR;
    // Cancelled items still take up room until the thread reaches them.
    if (queue->items.size() >= queue->capacity) return OPRT_QUEUE_FULL;
    // An item at the front goes before all that wait but doesn't interrupt the one that runs. Two
    // posted in a row to the front run in reverse order.
    if (place == PLACE::FRONT)
        queue->items.push_front(std::move(work));
    else
        queue->items.push_back(std::move(work));
    // Waking one is enough: the other possible waiter is a release, and once that has begun no
    // post gets this far.
    queue->changed.notify_one();
    return 0;
}

int tal_workqueue_schedule(const WORKQUEUE_HANDLE& queue, WORKQ_CB work, const void* data) {
    // Has to be read before work is moved into the item.
    const void* callback = callback_address(work);
    return workqueue_post(queue, {std::move(work), data, callback});
}

int tal_workqueue_schedule_instant(const WORKQUEUE_HANDLE& queue, WORKQ_CB work, const void* data) {
    const void* callback = callback_address(work);
    return workqueue_post(queue, {std::move(work), data, callback}, PLACE::FRONT);
}

// A null work matches any callback and a null data any data, but not both at once. The item that
// is running can't be cancelled, and finding nothing is also a success.
int tal_workqueue_cancel(const WORKQUEUE_HANDLE& queue, const WORKQ_CB& work, const void* data) {
    if (!queue || (!work && !data)) return OPRT_INVALID_PARM;
    std::vector<WORKQ_CB> cancelled;  // destroyed after the lock is released
    const std::lock_guard lock(queue->mtx);
    for (WORK_S& item : queue->items) {
        if (!item.run || (work && !same_callback(item.run, work))) continue;
        if (data && item.data != data) continue;
        // The item stays in the list without its function, and run_queue skips it.
        cancelled.push_back(std::exchange(item.run, nullptr));
    }
    return 0;
}

void tal_workqueue_traverse(const WORKQUEUE_HANDLE& queue,
                            const std::function<bool(const void* callback)>& visit) {
    if (!queue) return;
    // A copy, so that visit runs without the lock and may use the queue. Items may have run by the
    // time they are shown, and cancelled ones show as null.
    std::vector<const void*> callbacks;
    {
        const std::lock_guard lock(queue->mtx);
        for (const WORK_S& item : queue->items)
            callbacks.push_back(item.run ? item.callback : nullptr);
    }
    for (const void* callback : callbacks)
        if (!visit(callback)) return;
}

int tal_workqueue_release(const WORKQUEUE_HANDLE& queue) {
    if (!queue) return OPRT_INVALID_PARM;
    std::deque<WORK_S> dropped;  // destroyed after the lock is released
    std::unique_lock lock(queue->mtx);
    // From here on posts are refused. What waits is dropped without running, while the callback at
    // work may finish.
    queue->stopping = true;
    queue->items.swap(dropped);
    queue->changed.notify_all();
    // On the queue's own thread the wait would never end, since stopped is set only after the
    // present callback returns. Before the loop has begun, worker equals no thread, so a release
    // that comes early waits too.
    if (queue->worker != std::this_thread::get_id())
        queue->changed.wait(lock, [&] { return queue->stopped; });
    const TAL_THREAD_HANDLE thread = queue->thread;
    lock.unlock();
    return tal_thread_delete(thread);
}

TAL_THREAD_HANDLE tal_workqueue_get_thread(const WORKQUEUE_HANDLE& queue) {
    if (!queue) return nullptr;
    const std::lock_guard lock(queue->mtx);
    return queue->thread;
}

WORKQUEUE_STAT_S workqueue_stat(const WORKQUEUE_HANDLE& queue) {
    if (!queue) return {};
    const std::lock_guard lock(queue->mtx);
    // Both values come from one lock, so they belong to the same moment. The item that is running
    // is not among those waiting.
    return {queue->items.size(), queue->callback_now};
}

const void* tal_workqueue_get_cur_cb(const WORKQUEUE_HANDLE& queue) {
    return workqueue_stat(queue).callback;
}

int tal_workqueue_get_num(const WORKQUEUE_HANDLE& queue) {
    if (!queue) return OPRT_INVALID_PARM;
    const WORKQUEUE_STAT_S stat = workqueue_stat(queue);
    // Asking for the number does more than count: while a callback is known to run, it also logs
    // the callback and publishes "workq.blocked".
    if (stat.callback) {
        const TAL_THREAD_HANDLE thread = tal_workqueue_get_thread(queue);
        PR_NOTICE("%p:last_cb %p", static_cast<void*>(thread.get()), stat.callback);
        (void)ty_publish_event("workq.blocked", const_cast<void*>(stat.callback));
    }
    return static_cast<int>(stat.waiting);
}

bool tal_workqueue_check_blocked(const WORKQUEUE_HANDLE& queue) {
    if (!queue) return false;
    const std::lock_guard lock(queue->mtx);
    // True needs two checks with no item taken between them. With one callback running and one
    // item waiting, the first check sets the mark and answers false, and the second answers true.
    // If an item was taken meanwhile, run_queue cleared the mark and the answer is false again.
    const bool waiting = !queue->items.empty();
    // An idle thread is not marked: new work may not have woken it by the next check.
    return std::exchange(queue->checked, waiting || queue->callback_now) && waiting;
}

struct DELAYED_WORK_S {
    std::mutex mtx;  // guards work
    // Expiries and waiting runs only borrow it, so a release ends them all.
    std::shared_ptr<const WORKQ_CB> work;
    TIMER_ID timer = 0;

    // Dropping the last handle acts like a release: the timer goes, and waiting runs find no
    // callback.
    ~DELAYED_WORK_S() { (void)sys_delete_timer(timer); }
};

namespace {

// How long an expiry that could not post its item waits before it tries again.
constexpr uint64_t FULL_QUEUE_MS = 1000;

// Nobody else would start a timer again that runs once. One that runs is cyclic, or
// was started meanwhile.
void try_again(const std::weak_ptr<DELAYED_WORK_S>& work) {
    if (const DELAYED_WORK_HANDLE late = work.lock())
        (void)sys_start_idle_timer(late->timer, FULL_QUEUE_MS);  // fails when released
}

}  // namespace

int delayed_work_create(std::function<int(WORK_S)> post, WORKQ_CB work, DELAYED_WORK_HANDLE& out) {
    if (!work) return OPRT_INVALID_PARM;
    const void* callback = callback_address(work);
    // The one lasting owner, kept in the delayed work. The timer and the posted items hold weak
    // pointers to it.
    const auto owner = std::make_shared<const WORKQ_CB>(std::move(work));
    const auto run = [borrowed = std::weak_ptr(owner)] {
        // The lock keeps the callback alive until its run ends, even when it is released during
        // that time; after a release it gives null and the run does nothing.
        if (const auto held = borrowed.lock()) (*held)();
    };
    const auto delayed = std::make_shared<DELAYED_WORK_S>();
    // Weak here as well: the timer's function must not own the object whose destructor deletes
    // that timer, or neither would ever go.
    const auto expire = [post = std::move(post), run, callback, made = std::weak_ptr(delayed)] {
        const int ret = post({run, nullptr, callback});
        if (ret == 0) return;
        PR_ERR("ret:%d", ret);
        // workqueue_post gives this code once the queue is stopping, when trying again is
        // pointless. A full queue gives another one and gets a new attempt.
        if (ret != OPRT_COM_ERROR) try_again(made);  // else the queue has ended
    };
    delayed->work = owner;
    if (sys_add_timer(expire, delayed->timer) != 0) return OPRT_COM_ERROR;
    out = delayed;
    return 0;
}

int tal_workqueue_init_delayed(const WORKQUEUE_HANDLE& queue, WORKQ_CB work,
                               DELAYED_WORK_HANDLE& out) {
    if (!queue) return OPRT_INVALID_PARM;
    // The posting function holds its own reference to the queue, so an expiry always finds it, if
    // perhaps stopped.
    return delayed_work_create(
        [queue](WORK_S item) { return workqueue_post(queue, std::move(item)); }, std::move(work),
        out);
}

int tal_workqueue_start_delayed(const DELAYED_WORK_HANDLE& work, uint64_t ms, TIMER_TYPE_E type) {
    if (!work) return OPRT_INVALID_PARM;
    // Other times go straight to the timer; the steps below are for work that is due at once.
    if (ms != 0) return sys_start_timer(work->timer, ms, type);
    if (type == TIMER_CYCLE) return OPRT_INVALID_PARM;  // it would be due for ever
    // There 0 means the time given last. Somebody may start it meanwhile, hence the last call.
    (void)sys_stop_timer(work->timer);
    (void)sys_start_idle_timer(work->timer, 0);
    return sys_trigger_timer(work->timer);
}

int tal_workqueue_stop_delayed(const DELAYED_WORK_HANDLE& work) {
    return work ? sys_stop_timer(work->timer) : OPRT_INVALID_PARM;
}

bool tal_workqueue_delayed_is_running(const DELAYED_WORK_HANDLE& work) {
    return work && sys_timer_is_running(work->timer) == 1;
}

int tal_workqueue_release_delayed(const DELAYED_WORK_HANDLE& work) {
    if (!work) return OPRT_INVALID_PARM;
    (void)sys_delete_timer(work->timer);       // fails when it was released before
    std::shared_ptr<const WORKQ_CB> callback;  // destroyed after the lock is released
    const std::lock_guard lock(work->mtx);
    // The weak pointers expire with this last owner. A run that has already begun holds its own
    // reference and goes on, and the release doesn't wait for it.
    callback.swap(work->work);
    return 0;
}

namespace {

constexpr uint16_t SERVICE_CAPACITY = 1000;

struct SERVICE_S {
    std::array<WORKQUEUE_HANDLE, 2> queues;  // by WORKQ_TYPE_E
    int ret = 0;
};

SERVICE_S* create_service() {
    const std::array<THREAD_CFG_S, 2> cfgs = {{
        {.stack_size = 5120, .priority = 3, .name = "wq_system"},
        {.stack_size = 4096, .priority = 4, .name = "wq_highpri", .is_shared = true},
    }};
    auto* service = new SERVICE_S;
    // Stops at the first failure, and the queues not made stay null. Posting to one of those then
    // gives OPRT_INVALID_PARM.
    for (size_t i = 0; i < cfgs.size() && service->ret == 0; ++i)
        service->ret = tal_workqueue_create(SERVICE_CAPACITY, cfgs[i], service->queues[i]);
    if (service->ret != 0) PR_ERR("ret:%d", service->ret);
    return service;
}

// Never destroyed: the queues run until the process ends.
const SERVICE_S& service() {
    // The first caller makes the queues, and other threads wait until they are there. A failure
    // stays for the life of the process.
    static const SERVICE_S* st = create_service();
    return *st;
}

// Passes the result through, so that a call can be logged and returned in one expression.
int logged(int ret) {
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

}  // namespace

int tal_workq_init() {
    return service().ret;
}

WORKQUEUE_HANDLE tal_workq_get_handle(WORKQ_TYPE_E type) {
    const auto& queues = service().queues;
    // A negative type becomes a huge index and is caught by the same test. The null handle is then
    // refused by the functions that get it.
    return static_cast<size_t>(type) < queues.size() ? queues[type] : nullptr;
}

int tal_workq_schedule(WORKQ_TYPE_E type, WORKQ_CB work, const void* data) {
    return logged(tal_workqueue_schedule(tal_workq_get_handle(type), std::move(work), data));
}

int tal_workq_schedule_instant(WORKQ_TYPE_E type, WORKQ_CB work, const void* data) {
    return logged(
        tal_workqueue_schedule_instant(tal_workq_get_handle(type), std::move(work), data));
}

int tal_workq_cancel(WORKQ_TYPE_E type, const WORKQ_CB& work, const void* data) {
    return tal_workqueue_cancel(tal_workq_get_handle(type), work, data);
}

int tal_workq_get_num(WORKQ_TYPE_E type) {
    return tal_workqueue_get_num(tal_workq_get_handle(type));
}

void tal_workq_dump(WORKQ_TYPE_E type) {
    const WORKQUEUE_HANDLE queue = tal_workq_get_handle(type);
    PR_NOTICE("---------workq-%d dump begin---------", type);
    tal_workqueue_traverse(queue, [](const void* callback) {
        PR_NOTICE("cb:%p", callback);
        // True goes on to the next item, so the whole queue is listed.
        return true;
    });
    (void)tal_thread_diagnose(tal_workqueue_get_thread(queue));
    PR_NOTICE("---------workq-%d dump end---------", type);
}

int tal_workq_init_delayed(WORKQ_TYPE_E type, WORKQ_CB work, DELAYED_WORK_HANDLE& out) {
    return tal_workqueue_init_delayed(tal_workq_get_handle(type), std::move(work), out);
}

int tal_workq_start_delayed(const DELAYED_WORK_HANDLE& work, uint64_t ms, TIMER_TYPE_E type) {
    return logged(tal_workqueue_start_delayed(work, ms, type));
}

int tal_workq_stop_delayed(const DELAYED_WORK_HANDLE& work) {
    return tal_workqueue_stop_delayed(work);
}

int tal_workq_release_delayed(const DELAYED_WORK_HANDLE& work) {
    return tal_workqueue_release_delayed(work);
}

int work_queue_create() {
    return tal_workq_init();
}

int work_queue_add(WORKQ_CB work) {
    // Unlike tal_workq_schedule this logs no failure; only the result tells of it.
    return tal_workqueue_schedule(tal_workq_get_handle(WORKQ_SYSTEM), std::move(work));
}
