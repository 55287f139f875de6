// A queue that owns the state of some modules.
//
// All of their code runs there, one piece after the other, so it needs no lock;
// other threads only post. Their timers are in queue_timer.h. Call from any thread.
#pragma once

#include <atomic>

#include "runtime/workq.h"

// Lives as long as the process.
class OwnQueue final {
public:
    explicit OwnQueue(const char* thread_name);

    int post(WORKQ_CB work);  // logs a failure
    // For what anybody outside can cause. It is dropped while 256 such items wait,
    // so that a flood displaces no other work.
    void post_unless_flooded(WORKQ_CB work);

    const WORKQUEUE_HANDLE& handle() const { return handle_; }

private:
    WORKQUEUE_HANDLE handle_;
    std::atomic<int> from_outside_ = 0;
};
