#include "runtime/queue_timer.h"

#include <algorithm>
#include <utility>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"

namespace {

int64_t after(int64_t delay_ms) {
    return plat_now_ms() + std::max<int64_t>(delay_ms, 1);
}

}  // namespace

QueueTimer::QueueTimer(const WORKQUEUE_HANDLE& queue, WORKQ_CB work)
    : result_(tal_workqueue_init_delayed(queue, if_due(std::move(work)), delayed_)) {
    if (result_ != 0) PR_ERR("sys_add_timer err:%d", result_);
}

QueueTimer::QueueTimer(GW_THRD_POOL_HDL thread, WORKQ_CB work)
    : result_(gw_thread_pool_cr_tm_msg_hand(thread, if_due(std::move(work)), delayed_)) {
    if (result_ != 0) PR_ERR("gw_thread_pool_cr_tm_msg_hand error %d", result_);
}

void QueueTimer::start(int64_t delay_ms) {
    const std::lock_guard lock(mtx_);
    period_ms_.reset();
    arm(after(delay_ms));
}

void QueueTimer::repeat(int64_t period_ms) {
    const std::lock_guard lock(mtx_);
    period_ms_ = period_ms;
    arm(after(period_ms));
}

void QueueTimer::within(int64_t delay_ms) {
    by(after(delay_ms));
}

void QueueTimer::by(int64_t at_ms) {
    const std::lock_guard lock(mtx_);
    if (!due_ms_ || at_ms < *due_ms_) arm(at_ms);
}

void QueueTimer::stop() {
    const std::lock_guard lock(mtx_);
    due_ms_.reset();
    (void)tal_workqueue_stop_delayed(delayed_);  // else it never ran
}

bool QueueTimer::is_running() const {
    const std::lock_guard lock(mtx_);
    return due_ms_.has_value();
}

WORKQ_CB QueueTimer::if_due(WORKQ_CB work) {
    return [this, work = std::move(work)] {
        if (take_if_due()) work();
    };
}

void QueueTimer::arm(int64_t at_ms) {
    const int64_t delay_ms = std::max<int64_t>(at_ms - plat_now_ms(), 1);  // 0 is its last delay
    if (tal_workqueue_start_delayed(delayed_, uint64_t(delay_ms), TIMER_ONCE) == 0) due_ms_ = at_ms;
}

bool QueueTimer::take_if_due() {
    const std::lock_guard lock(mtx_);
    if (!due_ms_ || plat_now_ms() < *due_ms_) return false;
    due_ms_.reset();
    if (period_ms_) arm(after(*period_ms_));
    return true;
}
