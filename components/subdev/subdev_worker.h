// Where sub-device management does its work in the background.
//
//   SubdevWorker bind{subdev_wait_for_cloud, bind_one_device};
//   bind.start(100);
//
// Timers and messages share one pool thread, "subdev_mod", and never wait there.
// What asks the cloud is a pass of a worker, on the temporary pool; the passes
// of all workers run one after the other unless one has a handle of its own.
//
// Starting a worker never puts off an earlier time, so whoever has news just
// starts it. Call from any thread. Timers and workers live as long as the process.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>

#include "runtime/gw_thread_pool.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/queue_timer.h"

int gw_subdev_base_init();  // the first use does it too
GW_THRD_POOL_HDL subdev_base_get_thread();
int subdev_base_post(std::function<void()> work);      // to "subdev_mod"
int subdev_base_temp_add(std::function<void()> work);  // in turn with the passes

// On "subdev_mod".
class SubdevTimer final : public QueueTimer {
public:
    explicit SubdevTimer(std::function<void()> expire)
        : QueueTimer(subdev_base_get_thread(), std::move(expire)) {}
};

using SUBDEV_DELAY = std::optional<int64_t>;  // milliseconds until the next time, if any
using SUBDEV_PASS_CB = std::function<SUBDEV_DELAY()>;

// For the workers of another service, which take turns among themselves only.
struct SUBDEV_PLACE_S {
    GW_THRD_POOL_HDL thread = nullptr;  // of their timers
    GW_THRD_TEMP_HDL passes;
};

class SubdevWorker final {
public:
    enum class Handle { shared, own };

    // `wait` is asked first, quickly and maybe twice: a delay from it puts the pass
    // off. It may be empty.
    SubdevWorker(SUBDEV_PASS_CB wait, SUBDEV_PASS_CB pass, Handle handle = Handle::shared);
    SubdevWorker(SUBDEV_PASS_CB wait, SUBDEV_PASS_CB pass, const SUBDEV_PLACE_S& place);
    int start(int64_t delay_ms);

private:
    bool is_put_off();
    void on_timer();
    void run();

    const SUBDEV_PASS_CB wait_;
    const SUBDEV_PASS_CB pass_;
    GW_THRD_TEMP_HDL runs_;
    std::mutex mtx_;  // guards queued_
    bool queued_ = false;
    QueueTimer timer_;
};

// The usual `wait`: a second, unless the gateway is activated and connected.
SUBDEV_DELAY subdev_wait_for_cloud();
