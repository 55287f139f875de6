#include "lan_cluster/cluster_thread.h"

#include <algorithm>

#include "runtime/tal_log.h"

namespace {

struct WORKER_S {
    GW_THRD_POOL_HDL thread = nullptr;
    uint16_t job_id = 0;
    int result = OPRT_OK;
};

WORKER_S start_worker() {
    const auto run = [](MESSAGE_S& job) { std::any_cast<std::function<void()>&>(job.data)(); };
    WORKER_S worker;
    worker.result = gw_thread_pool_get_self({.stack_size = 4096, .priority = 4, .name = "lan_dev"},
                                            worker.thread);
    if (worker.result == OPRT_OK)
        worker.result = gw_thread_pool_reg_msgcb(worker.thread, run, worker.job_id);
    if (worker.result != OPRT_OK) PR_ERR("gw_thread_pool_get fail:%d", worker.result);
    return worker;
}

const WORKER_S& worker() {
    static const WORKER_S started = start_worker();
    return started;
}

}  // namespace

int lan_dev_module_base_init() {
    return worker().result;
}

int lan_dev_module_post(std::function<void()> job) {
    const int ret = gw_thread_pool_post_msg(worker().thread, worker().job_id, std::move(job));
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_post_msg_malloc error %d", ret);
    return ret;
}

int LanDevTimer::create(WORKQ_CB run) {
    const int ret = gw_thread_pool_cr_tm_msg_hand(worker().thread, std::move(run), timer_);
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_cr_tm_msg_hand error %d", ret);
    return ret;
}

void LanDevTimer::start(int64_t ms, TIMER_TYPE_E type) const {
    const int ret = gw_thread_pool_start_tm_msg(worker().thread, timer_,
                                                uint64_t(std::max<int64_t>(ms, 1)), type);
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_start_tm_msg error %d", ret);
}

void LanDevTimer::stop() const {
    (void)gw_thread_pool_stop_tm_msg(worker().thread, timer_);  // it may not run
}
