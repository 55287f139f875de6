#include "panel_services/home_jobs.h"

#include <iterator>

#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"

uint32_t home_retry_ms(size_t failures) {
    constexpr uint32_t RETRY_MS[] = {60'000, 240'000, 600'000};
    constexpr uint32_t SPREAD_MS = 60'000;
    return failures < std::size(RETRY_MS) ? RETRY_MS[failures] + uni_random_range(SPREAD_MS) : 0;
}

int HomeJobs::post(JOB job) {
    return post_always([this, job = std::move(job), posted = home()] {
        if (posted == home()) job(posted);
    });
}

void HomeJobs::run_sync(const SYNC& sync, uint32_t number, size_t retries) {
    if (sync(home()) == OPRT_OK) return;
    const uint32_t delay_ms = home_retry_ms(retries);
    if (delay_ms == 0) return;
    const auto again = [=, this] {
        if (number == syncs_) run_sync(sync, number, retries + 1);
    };
    LOG_CALL(gw_thread_pool_temp_add_delay(tmp_hdl_, again, delay_ms / 1000));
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
