#include "panel_services/home_jobs.h"

#include "runtime/tal_log.h"

int HomeJobs::post(JOB job) {
    return post_always([this, job = std::move(job), posted = home()] {
        if (posted == home()) job(posted);
    });
}

bool HomeJobs::post_sync(JOB sync) {
    if (sync_waits_.exchange(true)) return false;
    // It serves all who have asked until it begins, so also a home that is newer than itself.
    const int ret = post_always([this, sync = std::move(sync)] {
        sync_waits_ = false;
        sync(home());
    });
    if (ret != OPRT_OK) {
        PR_ERR("call gw_thread_pool_temp_add() return %d", ret);
        sync_waits_ = false;
    }
    return true;
}

bool HomeJobs::change(HOME_NO home, const CHANGE& change) {
    const std::lock_guard lock(mtx_);
    if (home != home_) return false;
    change();
    return true;
}

void HomeJobs::change(const CHANGE& change) {
    const std::lock_guard lock(mtx_);
    change();
}

void HomeJobs::end_home(const CHANGE& wipe) {
    const std::lock_guard lock(mtx_);
    wipe();
    ++home_;  // after it, so that no job of the new home has seen the old one
}
