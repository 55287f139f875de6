// A timer whose work runs on a queue or on a pool thread, in turn with the other work there.
//
//   QueueTimer save{thread, write_file};
//   save.within(500);  // with each change: they are gathered, and none holds up the first
//
// The work runs once when its time has come, and never else: a start or a stop also undoes
// a run that is waiting in the queue already. Call from any thread, even with a lock held.
// Any thread may destroy the timer, and so may its own work. A run that has begun goes on, so
// what it uses must outlive it.
#pragma once

#include <cstdint>
#include <memory>

#include "runtime/gw_thread_pool.h"
#include "runtime/workq.h"

class QueueTimer {
public:
    // Without a queue or a thread they log it, and the timer never runs.
    QueueTimer(const WORKQUEUE_HANDLE& queue, WORKQ_CB work);
    QueueTimer(GW_THRD_POOL_HDL thread, WORKQ_CB work);
    QueueTimer(QueueTimer&&) = default;
    QueueTimer& operator=(QueueTimer&&) = default;
    int result() const { return result_; }  // of that

    void start(int64_t delay_ms);  // in place of the time that it had
    // A period counts from the begin of the run before: a queue that was busy
    // makes up for nothing.
    void repeat(int64_t period_ms);

    // These never put off an earlier time, so whoever has news just calls them. A run
    // that a full queue has dropped is made up for.
    void within(int64_t delay_ms);
    void by(int64_t at_ms);  // on the steady clock

    void stop();
    bool is_running() const;  // false again once the work begins, unless it repeats

private:
    struct PLAN_S;

    std::shared_ptr<PLAN_S> plan_;
    int result_;
};
