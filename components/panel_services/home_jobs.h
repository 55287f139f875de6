// The cloud requests of a module whose data belong to one home.
//
//   jobs.post([](HOME_NO home) {
//       const auto answer = ask_the_cloud();
//       jobs.change(home, [&] { store(answer); });
//   });
//
// Jobs run on the temporary pool, in their order and one at a time, so an older answer never
// follows a newer one. A reset ends the home, and what the cloud answers to a job from before
// is dropped. Call from any thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <utility>

#include "runtime/gw_thread_pool_temp.h"

using HOME_NO = uint32_t;

// How long a full sync that has failed so many times waits for its next try; 0: no more. A part
// is up to chance: when the cloud is back after an outage, all panels ask it at once.
uint32_t home_retry_ms(size_t failures);

class HomeJobs final {
public:
    using JOB = std::function<void(HOME_NO home)>;
    using SYNC = std::function<int(HOME_NO home)>;
    using CHANGE = std::function<void()>;

    int init() { return tmp_hdl_ ? OPRT_OK : gw_thread_pool_temp_get(tmp_hdl_); }

    int post(JOB job);  // dropped when its home ends before its turn
    int post_always(THREAD_POOL_RUN_CB job) {
        return gw_thread_pool_temp_add(tmp_hdl_, std::move(job));
    }
    // For the module's full sync: false when one is waiting for its turn already, which will do.
    // One that fails is tried again after `home_retry_ms`, unless another comes first.
    bool post_sync(SYNC sync);

    // Changes run one at a time, with a lock held that comes before the module's own. They may
    // store and log, but neither publish nor ask the cloud. False: that home has ended.
    bool change(HOME_NO home, const CHANGE& change);
    void change(const CHANGE& change);  // of whichever home there is
    void end_home(const CHANGE& wipe);

    HOME_NO home() const { return home_; }

private:
    void run_sync(const SYNC& sync, uint32_t number, size_t retries);

    GW_THRD_TEMP_HDL tmp_hdl_;
    std::atomic<bool> sync_waits_ = false;
    std::atomic<uint32_t> syncs_ = 0;
    std::mutex mtx_;
    std::atomic<HOME_NO> home_ = 0;
};
