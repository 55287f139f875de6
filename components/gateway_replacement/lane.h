// Where a replacement does all that takes long: one piece of work after the other,
// on a temporary thread. Backup and restore have one lane, the jobs another.
//
// Handlers of the cloud's requests, subscribers and timers only decide and post.
#pragma once

#include <cstdint>

#include "runtime/gw_thread_pool_temp.h"

// Lives as long as the process. Call from any thread.
class Lane final {
public:
    Lane();

    // These fail only when there is no thread to be had, and log it.
    void post(THREAD_POOL_RUN_CB work, uint32_t delay_s = 0);
    void post_when_online(THREAD_POOL_RUN_CB work, uint32_t delay_s = 0);  // looks every 3 s

private:
    GW_THRD_TEMP_HDL runs_;
};

// Has the program ended after a pause, in which its last messages get out. The
// stored states tell the next start what to go on with.
void replacement_restart(uint32_t pause_ms);
