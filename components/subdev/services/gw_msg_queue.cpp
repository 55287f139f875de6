#include "subdev/services/gw_msg_queue.h"

#include <atomic>

#include "runtime/tal_log.h"

namespace {

std::atomic<GW_THRD_POOL_HDL> delay_queue = nullptr;

}  // namespace

// Not one of the pool's two: every Zigbee report passes here, and who sends sleeps.
int normal_queue_init() {
    static const int ret = [] {
        GW_THRD_POOL_HDL thread = nullptr;
        const int got = gw_thread_pool_get_self({8192, 3, "delay_queue"}, thread);
        delay_queue = thread;
        return got;
    }();
    if (ret != 0)
        PR_ERR("delay_queue_hdl gw_thread_pool_get THREAD_POOL_TYPE_NORMAL error %d", ret);
    return ret;
}

// Nothing is ever posted there, so the pool is all that it needs.
int gw_msg_queue_slow_init() {
    const int ret = gw_thread_pool_init();
    if (ret != 0) PR_ERR("slow_queue_hdl gw_thread_pool_init error %d", ret);
    return ret;
}

int gw_msg_queue_reg_msgcb(MESSAGE_CB callback, uint16_t& id) {
    return gw_thread_pool_reg_msgcb(delay_queue, std::move(callback), id);
}

int gw_msg_queue_post_msg(uint16_t id, std::span<const uint8_t> bytes) {
    return gw_thread_pool_post_msg_malloc(delay_queue, id, bytes);
}

int gw_msg_queue_post_any(uint16_t id, std::any data) {
    return gw_thread_pool_post_msg(delay_queue, id, std::move(data));
}

int heart_work_queue_init() {
    const int ret = work_queue_create();
    if (ret != 0)
        PR_ERR("heart work queue create fails. ret:%d", ret);
    else
        PR_DEBUG("heart work queue create success");
    return ret;
}

int heart_work_queue_add(WORKQ_CB work) {
    const int ret = work_queue_add(std::move(work));
    if (ret != 0)
        PR_ERR("heart work queue add fails. ret:%d", ret);
    else
        PR_DEBUG("heart work queue add success");
    return ret;
}
