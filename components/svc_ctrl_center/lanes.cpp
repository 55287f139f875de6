#include "svc_ctrl_center/lanes.h"

#include <atomic>
#include <mutex>
#include <optional>

#include "runtime/gw_thread_pool_temp.h"
#include "runtime/job_thread.h"

namespace {

constexpr uint32_t FRAME_STACK_BYTES = 16384;
constexpr uint8_t FRAME_PRIORITY = 2;

using WORK = std::function<void()>;

struct STATE_S {
    // Set by the init, before any other call.
    JobThread frame_thread;
    GW_THRD_POOL_HDL thr_hdl = nullptr;
    GW_THRD_TEMP_HDL tmp_hdl;

    std::atomic<uint64_t> frames = 0;
    std::mutex home_mtx;  // taken before the locks of mirror/
    std::atomic<CTRL_HOME> home = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

thread_local std::optional<CTRL_HOME> job_home;

}  // namespace

int ctrl_lanes_init() {
    STATE_S& st = state();
    if (st.tmp_hdl) return OPRT_OK;
    int ret = gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "ctrl_center", st.thr_hdl);
    if (ret != OPRT_OK) return ret;
    st.frame_thread = JobThread({FRAME_STACK_BYTES, FRAME_PRIORITY, "cc_frame"});
    ret = st.frame_thread.result();
    return ret == OPRT_OK ? gw_thread_pool_temp_get(st.tmp_hdl) : ret;
}

int ctrl_frame_post(WORK work) {
    return state().frame_thread.post([work = std::move(work)] {
        ++state().frames;
        work();
    });
}

uint64_t ctrl_frame_count() {
    return state().frames;
}

GW_THRD_POOL_HDL ctrl_frame_thread() {
    return state().frame_thread.handle();
}

int ctrl_job_post(WORK job) {
    return gw_thread_pool_temp_add(state().tmp_hdl, [job = std::move(job), home = ctrl_home()] {
        job_home = home;
        job();
        job_home.reset();
    });
}

GW_THRD_POOL_HDL ctrl_timer_thread() {
    return state().thr_hdl;
}

CTRL_HOME ctrl_home() {
    return job_home.value_or(state().home);
}

int ctrl_home_change(CTRL_HOME home, const std::function<int()>& change) {
    STATE_S& st = state();
    const std::lock_guard lock(st.home_mtx);
    return home == st.home ? change() : OPRT_COM_ERROR;
}

void ctrl_home_end(const WORK& wipe) {
    STATE_S& st = state();
    const std::lock_guard lock(st.home_mtx);
    wipe();
    ++st.home;  // after it, so that no job of the new home has seen the old one
}
