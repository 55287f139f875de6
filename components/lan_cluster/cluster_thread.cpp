#include "lan_cluster/cluster_thread.h"

#include <algorithm>

#include "runtime/job_thread.h"
#include "runtime/tal_log.h"

namespace {

const JobThread& worker() {
    static const JobThread thread({.stack_size = 4096, .priority = 4, .name = "lan_dev"});
    return thread;
}

}  // namespace

int lan_dev_module_base_init() {
    const int ret = worker().result();
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_get fail:%d", ret);
    return ret;
}

int lan_dev_module_post(std::function<void()> job) {
    const int ret = worker().post(std::move(job));
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_post_msg_malloc error %d", ret);
    return ret;
}

int LanDevTimer::create(WORKQ_CB run) {
    const int ret = gw_thread_pool_cr_tm_msg_hand(worker().handle(), std::move(run), timer_);
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_cr_tm_msg_hand error %d", ret);
    return ret;
}

void LanDevTimer::start(int64_t ms, TIMER_TYPE_E type) const {
    const int ret = gw_thread_pool_start_tm_msg(worker().handle(), timer_,
                                                uint64_t(std::max<int64_t>(ms, 1)), type);
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_start_tm_msg error %d", ret);
}

void LanDevTimer::stop() const {
    (void)gw_thread_pool_stop_tm_msg(worker().handle(), timer_);  // it may not run
}
