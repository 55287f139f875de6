// A queue that owns the state of some modules, and timers that run on it.
//
// All of their code runs there, one piece after the other, so it needs no lock;
// other threads only post. Both classes may be called from any thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>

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

// A start or a stop also undoes a run that is waiting in the queue already. Only
// work of that queue may destroy the timer, and not the timer's own.
class QueueTimer {
public:
    QueueTimer(const WORKQUEUE_HANDLE& queue, WORKQ_CB work);

    void start(int64_t delay_ms);
    // A period counts from the begin of the run before: a queue that was busy
    // makes up for nothing.
    void repeat(int64_t period_ms);
    void stop();
    bool is_running() const;  // after `start`, false again once the work begins

private:
    void arm(int64_t delay_ms);
    bool take_if_due();

    mutable std::mutex mtx_;  // guards the two below
    std::optional<int64_t> due_ms_;
    std::optional<int64_t> period_ms_;
    DELAYED_WORK_HANDLE delayed_;
};
