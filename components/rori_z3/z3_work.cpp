#include "rori_z3/z3_work.h"

#include "runtime/gw_thread_pool_temp.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint16_t WAITING_MAX = 1000;

struct STATE_S {
    WORKQUEUE_HANDLE queue;
    GW_THRD_TEMP_HDL cloud;

    STATE_S() {
        const THREAD_CFG_S cfg = {.stack_size = 8192, .priority = 5, .name = "z3_work"};
        if (const int ret = tal_workqueue_create(WAITING_MAX, cfg, queue); ret != 0)
            PR_ERR("tal_workqueue_create err:%d", ret);
        if (const int ret = gw_thread_pool_temp_get(cloud); ret != 0)
            PR_ERR("gw_thread_pool_temp_get err:%d", ret);
    }
};

// Never destroyed: threads may still use it while the process exits.
const STATE_S& state() {
    static const auto* st = new STATE_S;
    return *st;
}

}  // namespace

int z3_work_post(std::function<void()> work) {
    const int ret = tal_workqueue_schedule(state().queue, std::move(work));
    if (ret != 0) PR_ERR("tal_workqueue_schedule err:%d", ret);
    return ret;
}

int z3_cloud_post(std::function<void()> work) {
    const int ret = gw_thread_pool_temp_add(state().cloud, std::move(work));
    if (ret != 0) PR_ERR("gw_thread_pool_temp_add err:%d", ret);
    return ret;
}

Z3Timer::Z3Timer(std::function<void()> work) {
    const auto run = [this, work = std::move(work)] {
        if (take_if_due()) work();
    };
    const int ret = tal_workqueue_init_delayed(state().queue, run, delayed_);
    if (ret != 0) PR_ERR("sys_add_timer err:%d", ret);
}

void Z3Timer::start(int64_t delay_ms) {
    delay_ms = std::max<int64_t>(delay_ms, 1);  // to the timer, 0 is its last delay
    const std::lock_guard lock(mtx_);
    due_ms_ = plat_now_ms() + delay_ms;
    (void)tal_workqueue_start_delayed(delayed_, uint64_t(delay_ms), TIMER_ONCE);  // it exists
}

void Z3Timer::stop() {
    const std::lock_guard lock(mtx_);
    due_ms_.reset();
    (void)tal_workqueue_stop_delayed(delayed_);  // it exists
}

bool Z3Timer::is_running() const {
    const std::lock_guard lock(mtx_);
    return due_ms_.has_value();
}

bool Z3Timer::take_if_due() {
    const std::lock_guard lock(mtx_);
    if (!due_ms_ || plat_now_ms() < *due_ms_) return false;
    due_ms_.reset();
    return true;
}
