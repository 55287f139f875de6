#include "runtime/own_queue.h"

#include <utility>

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
