// What a work queue holds, for the modules that are built on one.
//
// They wrap a caller's callback into one of their own, yet health events and
// dumps shall name the caller's.
#pragma once

#include "runtime/workq.h"

// As tal_workqueue_create, with hooks that run in the thread before its first
// and after its last work.
int workqueue_create(uint16_t capacity, const THREAD_CFG_S& cfg, std::function<void()> enter,
                     std::function<void()> exit, WORKQUEUE_HANDLE& out);

struct WORK_S {
    WORKQ_CB run;                    // empty once cancelled
    const void* data = nullptr;      // the caller's mark
    const void* callback = nullptr;  // the address that logs show
};

enum class PLACE { BACK, FRONT };
int workqueue_post(const WORKQUEUE_HANDLE& queue, WORK_S work, PLACE place = PLACE::BACK);

struct WORKQUEUE_STAT_S {
    size_t waiting = 0;
    const void* callback = nullptr;  // running now
};
WORKQUEUE_STAT_S workqueue_stat(const WORKQUEUE_HANDLE& queue);

// Delayed work whose expiry goes through `post`.
int delayed_work_create(std::function<int(WORK_S)> post, WORKQ_CB work, DELAYED_WORK_HANDLE& out);
