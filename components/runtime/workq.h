// Work queues: a thread that runs queued callbacks one after another.
//
// The core has two for everybody, "wq_system" for ordinary and "wq_highpri"
// for urgent work such as commands; tal_workq_* is their interface. A module
// with a queue of its own uses tal_workqueue_*.
//
//   tal_workq_schedule(WORKQ_SYSTEM, [cid] { forget(cid); });
//
// Callbacks run with no lock held and may queue further work. `data` is not
// passed to the callback: it is a mark by which queued work can be cancelled.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

#include "runtime/sw_timer.h"
#include "runtime/tal_os.h"
#include "runtime/types.h"

constexpr int OPRT_QUEUE_FULL = -24;

using WORKQ_CB = std::function<void()>;

// The queue and its thread live until tal_workqueue_release.
struct WORKQUEUE_S;
using WORKQUEUE_HANDLE = std::shared_ptr<WORKQUEUE_S>;

int tal_workqueue_create(uint16_t capacity, const THREAD_CFG_S& cfg, WORKQUEUE_HANDLE& out);
int tal_workqueue_schedule(const WORKQUEUE_HANDLE& queue, WORKQ_CB work,
                           const void* data = nullptr);
int tal_workqueue_schedule_instant(const WORKQUEUE_HANDLE& queue, WORKQ_CB work,
                                   const void* data = nullptr);  // before all others
// Drops waiting work by callback, by data or by both; null matches any. A
// dropped item keeps its place in the count until the thread comes to it.
int tal_workqueue_cancel(const WORKQUEUE_HANDLE& queue, const WORKQ_CB& work, const void* data);
// Shows the address of each waiting callback, front first, while `visit`
// returns true.
void tal_workqueue_traverse(const WORKQUEUE_HANDLE& queue,
                            const std::function<bool(const void* callback)>& visit);
// Waits for the work that is running, unless called by it; the rest is dropped.
int tal_workqueue_release(const WORKQUEUE_HANDLE& queue);
TAL_THREAD_HANDLE tal_workqueue_get_thread(const WORKQUEUE_HANDLE& queue);

// For the health monitor. The count publishes "workq.blocked" with the
// callback's address when one is running at this moment; "blocked" is true
// when no item was taken since the last check although some wait.
int tal_workqueue_get_num(const WORKQUEUE_HANDLE& queue);
bool tal_workqueue_check_blocked(const WORKQUEUE_HANDLE& queue);
const void* tal_workqueue_get_cur_cb(const WORKQUEUE_HANDLE& queue);  // null when idle

// A callback that a timer puts into a queue; while that is full, it tries again
// every second. It is released with the last copy of its handle, or by hand, also
// from inside the callback; then it is not called again, even if runs of it are
// waiting.
struct DELAYED_WORK_S;
using DELAYED_WORK_HANDLE = std::shared_ptr<DELAYED_WORK_S>;

int tal_workqueue_init_delayed(const WORKQUEUE_HANDLE& queue, WORKQ_CB work,
                               DELAYED_WORK_HANDLE& out);
int tal_workqueue_start_delayed(const DELAYED_WORK_HANDLE& work, uint64_t ms, TIMER_TYPE_E type);
int tal_workqueue_stop_delayed(const DELAYED_WORK_HANDLE& work);
bool tal_workqueue_delayed_is_running(const DELAYED_WORK_HANDLE& work);  // its timer
int tal_workqueue_release_delayed(const DELAYED_WORK_HANDLE& work);

// The two queues of the core.
enum WORKQ_TYPE_E {
    WORKQ_SYSTEM = 0,
    WORKQ_HIGHPRI = 1,
};

int tal_workq_init();  // the first use of a queue does it too
WORKQUEUE_HANDLE tal_workq_get_handle(WORKQ_TYPE_E type);
int tal_workq_schedule(WORKQ_TYPE_E type, WORKQ_CB work, const void* data = nullptr);
int tal_workq_schedule_instant(WORKQ_TYPE_E type, WORKQ_CB work, const void* data = nullptr);
int tal_workq_cancel(WORKQ_TYPE_E type, const WORKQ_CB& work, const void* data);
int tal_workq_get_num(WORKQ_TYPE_E type);
void tal_workq_dump(WORKQ_TYPE_E type);  // logs what is waiting

int tal_workq_init_delayed(WORKQ_TYPE_E type, WORKQ_CB work, DELAYED_WORK_HANDLE& out);
int tal_workq_start_delayed(const DELAYED_WORK_HANDLE& work, uint64_t ms, TIMER_TYPE_E type);
int tal_workq_stop_delayed(const DELAYED_WORK_HANDLE& work);
int tal_workq_release_delayed(const DELAYED_WORK_HANDLE& work);

// "wq_system" under its short names.
int work_queue_create();
int work_queue_add(WORKQ_CB work);
