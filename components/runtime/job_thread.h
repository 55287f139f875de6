// A thread of the pool (gw_thread_pool.h) that takes functions in place of messages.
//
//   const JobThread worker({.stack_size = 8192, .priority = 3, .name = "chimes"});
//   worker.post([door] { ring(door); });
//
// Jobs run in the order of posting, in turn with the thread's messages and timers
// (queue_timer.h). The thread lives as long as the process, and a copy means the same one.
// Call from any thread.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/gw_thread_pool.h"

class JobThread final {
public:
    JobThread() = default;                        // none yet
    explicit JobThread(const THREAD_CFG_S& cfg);  // one of its own
    // One that others have too, so that no job may wait.
    JobThread(THREAD_POOL_TYPE_E type, std::string_view requester);

    int result() const { return result_; }               // of getting the thread
    GW_THRD_POOL_HDL handle() const { return thread_; }  // null without one

    // -2 without a thread or a job; OPRT_MSG_QUEUE_FULL when 1000 wait.
    int post(WORKQ_CB job) const;
    int post_first(WORKQ_CB job) const;

private:
    void register_jobs();

    GW_THRD_POOL_HDL thread_ = nullptr;
    uint16_t job_id_ = 0;
    int result_ = OPRT_INVALID_PARM;
};
