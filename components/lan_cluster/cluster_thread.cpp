#include "lan_cluster/cluster_thread.h"

#include <utility>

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

LanDevTimer::LanDevTimer(WORKQ_CB run) : QueueTimer(worker().handle(), std::move(run)) {}
