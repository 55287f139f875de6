#include "dp_engine/store/gw_matter_check_task.h"

#include <atomic>
#include <set>

#include "dp_engine/failure.h"
#include "dp_engine/store/device_file.h"
#include "dp_engine/store/gw_matter_trans_file_download.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/log_call.h"
#include "runtime/sw_timer.h"
#include "subdev/subdev_core.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr uint32_t PERIOD_MS = 12 * 3600 * 1000;

struct STATE_S {
    std::atomic<bool> enable_zigbee = false;
    std::atomic<bool> enable_matter = false;
    std::atomic<bool> has_run = false;

    std::mutex mtx;  // guards pool
    GW_THRD_TEMP_HDL pool;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void check_all(uint8_t tp, int pro_type) {
    std::set<std::string> keys;
    SUBDEV_ITER_S walk;
    while (const DEV_IF_PTR dev = rori_iot_dev_if_traversal(walk))
        if (dev->tp == tp && keys.insert(gw_matter_engine_product_key(*dev, pro_type)).second)
            gw_matter_check_device(dev->id, pro_type);
    PR_DEBUG("dp_engine check task all device_type:%d get_file_type:%d num : %zu", tp, pro_type,
             keys.size());
}

void _check_task_run() {
    STATE_S& st = state();
    PR_DEBUG("dp_engine check task start 1");
    if (rori_iot_get_active_stat() < GW_STAT_ACTIVE) {
        PR_DEBUG("Gateway not active, so don't check all dp_engine file version!!!");
    } else {
        if (st.enable_zigbee) check_all(DEV_TYPE_ZIGBEE, PRO_TYPE_ZIGBEE);
        if (st.enable_matter) check_all(DEV_TYPE_MATTER, PRO_TYPE_BRIDGE);
        if (st.enable_matter) check_all(DEV_TYPE_ZIGBEE, PRO_TYPE_BRIDGE);
        PR_DEBUG("dp_engine check task finish");
    }
    if (const TRANS_FILE_CHECK_EVENT_S event; !st.has_run.exchange(true))
        LOG_CALL(gw_event_publish(GW_EVT_DP_ENGINE_FILE_CHECK, event));
    gw_matter_engine_set_ready();
}

void queue_run() {
    LOG_CALL(gw_matter_check_task_post(_check_task_run));
    PR_DEBUG("dp_engine check tast create finish.");
}

}  // namespace

int gw_matter_check_task_init(bool enable_zigbee, bool enable_matter) {
    state().enable_zigbee = enable_zigbee;
    state().enable_matter = enable_matter;
    TIMER_ID timer = 0;
    if (sys_add_timer(queue_run, timer) != 0)
        return DP_ENG_FAIL("dp_engine check task create add_timer fail.");
    if (sys_start_timer(timer, PERIOD_MS, TIMER_CYCLE) != 0)
        return DP_ENG_FAIL("dp_engine check task create start_timer fail.");
    PR_DEBUG("dp_engine check task timer start [%u]. enable_zigbee:%d enable_matter:%d.", PERIOD_MS,
             enable_zigbee, enable_matter);
    return 0;
}

int gw_matter_check_task_start_once() {
    PR_DEBUG("dp_engine check task start once. enable_zigbee:%d enable_matter:%d.",
             state().enable_zigbee.load(), state().enable_matter.load());
    queue_run();
    return 0;
}

int gw_matter_check_task_post(std::function<void()> work) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int ret = st.pool ? 0 : gw_thread_pool_temp_get(st.pool);
    const GW_THRD_TEMP_HDL pool = st.pool;
    lock.unlock();
    if (ret == 0) return gw_thread_pool_temp_add(pool, std::move(work));
    return DP_ENG_FAIL("dp_engine check task fail get thread pool temp handle fail, ret:%d.", ret);
}

void gw_matter_check_device(std::string_view dev_id, int pro_type) {
    std::string key, version, name;
    if (gw_matter_engine_get_file_key(dev_id, pro_type, key) != 0) {
        PR_DEBUG("dp_engine local trans_file not exist, %s", key.c_str());
    } else if (gw_matter_trans_file_version_get(key, version) != 0) {
        PR_ERR("dp_engine upgrade file_key:%s fail.", key.c_str());
        return;
    }
    (void)gw_matter_trans_file_download(dev_id, version, name, pro_type);  // retries by itself
}
