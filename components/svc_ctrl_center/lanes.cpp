#include "svc_ctrl_center/lanes.h"

#include <atomic>
#include <optional>

#include "runtime/job_thread.h"
#include "runtime/log_call.h"

namespace {

constexpr uint32_t FRAME_STACK_BYTES = 16384;
constexpr uint8_t FRAME_PRIORITY = 2;

using WORK = std::function<void()>;

struct STATE_S {
    // Set by the init, before any other call.
    JobThread frame_thread;

    std::atomic<uint64_t> frames = 0;
    HomeJobs jobs;  // its lock is taken before those of mirror/
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

thread_local std::optional<HOME_NO> job_home;

}  // namespace

int ctrl_lanes_init() {
    STATE_S& st = state();
    if (st.frame_thread.handle()) return OPRT_OK;
    if (const int ret = ctrl_timer_thread() ? st.jobs.init() : OPRT_COM_ERROR) return ret;
    st.frame_thread = JobThread({FRAME_STACK_BYTES, FRAME_PRIORITY, "cc_frame"});
    return st.frame_thread.result();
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
    return state().jobs.post_always([job = std::move(job), home = ctrl_home()] {
        job_home = home;
        job();
        job_home.reset();
    });
}

GW_THRD_POOL_HDL ctrl_timer_thread() {
    static const GW_THRD_POOL_HDL thread = [] {
        GW_THRD_POOL_HDL got = nullptr;  // with which every use fails
        LOG_CALL(gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "ctrl_center", got));
        return got;
    }();
    return thread;
}

HOME_NO ctrl_home() {
    return job_home.value_or(state().jobs.home());
}

int ctrl_home_change(HOME_NO home, const std::function<int()>& change) {
    int ret = OPRT_COM_ERROR;
    state().jobs.change(home, [&] { ret = change(); });
    return ret;
}

void ctrl_home_end(const WORK& wipe) {
    state().jobs.end_home(wipe);
}
