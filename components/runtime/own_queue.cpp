#include "runtime/own_queue.h"

#include <algorithm>
#include <utility>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint16_t WAITING_MAX = 1000;
constexpr int FROM_OUTSIDE_MAX = 256;

}  // namespace

OwnQueue::OwnQueue(const char* thread_name) {
    const THREAD_CFG_S cfg = {.stack_size = 8192, .priority = 5, .name = thread_name};
    if (const int ret = tal_workqueue_create(WAITING_MAX, cfg, handle_); ret != 0)
        PR_ERR("tal_workqueue_create err:%d", ret);
}

int OwnQueue::post(WORKQ_CB work) {
    const int ret = tal_workqueue_schedule(handle_, std::move(work));
    if (ret != 0) PR_ERR("tal_workqueue_schedule err:%d", ret);
    return ret;
}

void OwnQueue::post_unless_flooded(WORKQ_CB work) {
    auto counted = [this, work = std::move(work)] {
        --from_outside_;
        work();
    };
    if (++from_outside_ > FROM_OUTSIDE_MAX || post(std::move(counted)) != 0) --from_outside_;
}

QueueTimer::QueueTimer(const WORKQUEUE_HANDLE& queue, WORKQ_CB work) {
    const auto run = [this, work = std::move(work)] {
        if (take_if_due()) work();
    };
    const int ret = tal_workqueue_init_delayed(queue, run, delayed_);
    if (ret != 0) PR_ERR("sys_add_timer err:%d", ret);
}

void QueueTimer::start(int64_t delay_ms) {
    const std::lock_guard lock(mtx_);
    period_ms_.reset();
    arm(delay_ms);
}

void QueueTimer::repeat(int64_t period_ms) {
    const std::lock_guard lock(mtx_);
    period_ms_ = period_ms;
    arm(period_ms);
}

void QueueTimer::stop() {
    const std::lock_guard lock(mtx_);
    due_ms_.reset();
    (void)tal_workqueue_stop_delayed(delayed_);  // it exists
}

bool QueueTimer::is_running() const {
    const std::lock_guard lock(mtx_);
    return due_ms_.has_value();
}

void QueueTimer::arm(int64_t delay_ms) {
    delay_ms = std::max<int64_t>(delay_ms, 1);  // to the timer, 0 is its last delay
    due_ms_ = plat_now_ms() + delay_ms;
    (void)tal_workqueue_start_delayed(delayed_, uint64_t(delay_ms), TIMER_ONCE);  // it exists
}

bool QueueTimer::take_if_due() {
    const std::lock_guard lock(mtx_);
    if (!due_ms_ || plat_now_ms() < *due_ms_) return false;
    due_ms_.reset();
    if (period_ms_) arm(*period_ms_);
    return true;
}
