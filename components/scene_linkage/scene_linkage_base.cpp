#include "scene_linkage/scene_linkage_base.h"

#include <atomic>
#include <utility>

#include "runtime/job_thread.h"
#include "runtime/tal_log.h"

namespace {

constexpr JobThread NOT_STARTED;
std::atomic<const JobThread*> started = &NOT_STARTED;

const JobThread& worker() {
    return *started;
}

}  // namespace

int scene_linkage_base_init() {
    static const JobThread thread({.stack_size = 8192, .priority = 3, .name = "lkg_rule_exe"});
    started = &thread;
    if (thread.result() != 0) PR_ERR("gw_thread_pool_get_self fail %d", thread.result());
    return thread.result();
}

GW_THRD_POOL_HDL scene_linkage_base_pool_get() {
    return worker().handle();
}

bool scene_linkage_is_worker() {
    pid_t its = 0;
    pid_t mine = 0;
    return gw_thread_pool_get_thread_id(worker().handle(), its) == 0 &&
           gw_thread_pool_get_tid(mine) == 0 && its == mine;
}

int scene_linkage_post(std::function<void()> job) {
    const int ret = worker().post(std::move(job));
    if (ret != 0) PR_ERR("gw_thread_pool_post_msg fail:%d  ", ret);
    return ret;
}

int scene_linkage_post_first(std::function<void()> job) {
    const int ret = worker().post_first(std::move(job));
    if (ret != 0) PR_ERR("gw_thread_pool_post_instancy_msg error:%d", ret);
    return ret;
}

RULE_TIMER scene_linkage_timer_start(int64_t delay_ms, std::function<void()> expire) {
    QueueTimer timer(worker().handle(), std::move(expire));
    if (timer.result() != 0) return std::nullopt;
    timer.start(delay_ms);
    return timer;
}
