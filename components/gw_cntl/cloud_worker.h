// Asks the cloud once it is there, and again later if that fails.
//
//   CloudWorker lists{cloud_wait, upload_lists, place};
//   lists.start(100);
//
// A pass asks, and tells when the next one is due, if any. Starting a worker never puts off an
// earlier time, so whoever has news just starts it. Call from any thread. Workers live as long
// as the process.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string_view>

#include "runtime/gw_thread_pool.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/queue_timer.h"

using CLOUD_DELAY = std::optional<int64_t>;  // milliseconds until the next time, if any
using CLOUD_PASS_CB = std::function<CLOUD_DELAY()>;

// Workers with the same `passes` take turns.
struct CLOUD_PLACE_S {
    GW_THRD_POOL_HDL thread = nullptr;  // of their timers, which never wait
    GW_THRD_TEMP_HDL passes;
};

// One for a module alone. What fails is logged, and then its workers never run.
CLOUD_PLACE_S cloud_place(std::string_view requester);

class CloudWorker {
public:
    // `wait` is asked first, quickly and maybe twice: a delay from it puts the pass
    // off. It may be empty.
    CloudWorker(CLOUD_PASS_CB wait, CLOUD_PASS_CB pass, const CLOUD_PLACE_S& place);
    // All of it runs on a queue that may wait for the cloud.
    CloudWorker(CLOUD_PASS_CB wait, CLOUD_PASS_CB pass, const WORKQUEUE_HANDLE& queue);
    int start(int64_t delay_ms);

private:
    bool is_put_off();
    void on_timer();
    void run();

    const CLOUD_PASS_CB wait_;
    const CLOUD_PASS_CB pass_;
    const GW_THRD_TEMP_HDL runs_;
    std::mutex mtx_;  // guards queued_
    bool queued_ = false;
    QueueTimer timer_;
};

// The usual `wait`: a second, unless the gateway is activated and connected.
CLOUD_DELAY cloud_wait();
