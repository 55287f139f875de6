#include "runtime/queue_timer.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"

namespace {

constexpr int64_t CENTURY_MS = int64_t{100} * 365 * 24 * 3'600'000;  // sums stay in 64 bits

}  // namespace

// The callback only borrows it, so a timer that is gone has no run.
struct QueueTimer::PLAN_S {
    std::mutex mtx;  // guards everything below
    std::optional<int64_t> due_ms;
    std::optional<int64_t> period_ms;
    DELAYED_WORK_HANDLE delayed;

    static WORKQ_CB if_due(const std::shared_ptr<PLAN_S>& plan, WORKQ_CB work) {
        return [borrowed = std::weak_ptr(plan), work = std::move(work)] {
            if (const auto held = borrowed.lock(); !held || !held->take_if_due()) return;
            work();
        };
    }

    void arm(int64_t delay_ms) {
        delay_ms =
            std::clamp<int64_t>(delay_ms, 1, CENTURY_MS);  // never before its starter goes on
        const int64_t at_ms = plat_now_ms() + delay_ms;
        if (tal_workqueue_start_delayed(delayed, uint64_t(delay_ms), TIMER_ONCE) == 0)
            due_ms = at_ms;
    }

    void arm_within(int64_t delay_ms) {
        if (!due_ms || plat_now_ms() + std::min(delay_ms, CENTURY_MS) < *due_ms) arm(delay_ms);
    }

    bool take_if_due() {
        const std::lock_guard lock(mtx);
        if (!due_ms || plat_now_ms() < *due_ms) return false;
        due_ms.reset();
        if (period_ms) arm(*period_ms);
        return true;
    }
};

QueueTimer::QueueTimer(const WORKQUEUE_HANDLE& queue, WORKQ_CB work)
    : plan_(std::make_shared<PLAN_S>()),
      result_(tal_workqueue_init_delayed(queue, PLAN_S::if_due(plan_, std::move(work)),
                                         plan_->delayed)) {
    if (result_ != 0) PR_ERR("sys_add_timer err:%d", result_);
}

QueueTimer::QueueTimer(GW_THRD_POOL_HDL thread, WORKQ_CB work)
    : plan_(std::make_shared<PLAN_S>()),
      result_(gw_thread_pool_cr_tm_msg_hand(thread, PLAN_S::if_due(plan_, std::move(work)),
                                            plan_->delayed)) {
    if (result_ != 0) PR_ERR("gw_thread_pool_cr_tm_msg_hand error %d", result_);
}

void QueueTimer::start(int64_t delay_ms) {
    const std::lock_guard lock(plan_->mtx);
    plan_->period_ms.reset();
    plan_->arm(delay_ms);
}

void QueueTimer::repeat(int64_t period_ms) {
    const std::lock_guard lock(plan_->mtx);
    plan_->period_ms = std::max<int64_t>(period_ms, 1);  // 0 would leave the queue no time
    plan_->arm(*plan_->period_ms);
}

void QueueTimer::within(int64_t delay_ms) {
    const std::lock_guard lock(plan_->mtx);
    plan_->arm_within(delay_ms);
}

void QueueTimer::by(int64_t at_ms) {
    const std::lock_guard lock(plan_->mtx);
    plan_->arm_within(at_ms - plat_now_ms());
}

void QueueTimer::stop() {
    const std::lock_guard lock(plan_->mtx);
    plan_->due_ms.reset();
    (void)tal_workqueue_stop_delayed(plan_->delayed);  // else it never ran
}

bool QueueTimer::is_running() const {
    const std::lock_guard lock(plan_->mtx);
    return plan_->due_ms.has_value();
}
