#include "panel_services/home_jobs.h"

#include <iterator>

#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"

int HomeJobs::post(JOB job) {
    return post_always([this, job = std::move(job), posted = home()] {
        if (posted == home()) job(posted);
    });
}

void HomeJobs::run_sync(const SYNC& sync, uint32_t number, size_t retries) {
    constexpr uint32_t RETRY_S[] = {60, 240, 600};  // and up to as much again by chance
    if (sync(home()) == OPRT_OK || retries == std::size(RETRY_S)) return;
    const auto again = [=, this] {
        if (number == syncs_) run_sync(sync, number, retries + 1);
    };
    const uint32_t delay_s = RETRY_S[retries] + uni_random_range(RETRY_S[retries]);
    LOG_CALL(gw_thread_pool_temp_add_delay(tmp_hdl_, again, delay_s));
}

bool HomeJobs::post_sync(SYNC sync) {
    if (sync_waits_.exchange(true)) return false;
    // It serves all who have asked until it begins, so also a home that is newer than itself.
    const int ret = post_always([this, sync = std::move(sync)] {
        sync_waits_ = false;
        run_sync(sync, ++syncs_, 0);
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
