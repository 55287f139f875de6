/*
 * Hands work to one of two places, both kept in a single state built at first use: the layer's
 * queue, which the timers share, or a thread of the temporary pool.
 */
#include "rori_z3/z3_work.h"

#include "runtime/gw_thread_pool_temp.h"
#include "runtime/own_queue.h"
#include "runtime/tal_log.h"

namespace {

struct STATE_S {
    OwnQueue queue{"z3_work"};
    GW_THRD_TEMP_HDL cloud;

    STATE_S() {
        if (const int ret = gw_thread_pool_temp_get(cloud); ret != 0)
            PR_ERR("gw_thread_pool_temp_get err:%d", ret);
    }
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    // The language lets one thread build this while others wait, so first calls may race.
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

int z3_work_post(std::function<void()> work) {
    return state().queue.post(std::move(work));
}

int z3_cloud_post(std::function<void()> work) {
    const int ret = gw_thread_pool_temp_add(state().cloud, std::move(work));
    if (ret != 0) PR_ERR("gw_thread_pool_temp_add err:%d", ret);
    return ret;
}

Z3Timer::Z3Timer(std::function<void()> work)
    : QueueTimer(state().queue.handle(), std::move(work)) {}
