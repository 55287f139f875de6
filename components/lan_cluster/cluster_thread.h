// "lan_dev", the cluster's own thread. The election runs on it, so nothing there
// may wait: the master would lose its role. Call from any thread.
#pragma once

#include <cstdint>
#include <functional>

#include "runtime/gw_thread_pool.h"

int lan_dev_module_base_init();                      // 0 also the second time
int lan_dev_module_post(std::function<void()> job);  // logs its failure

// Runs its callback on that thread; made after the init. A run that is due already
// may still come after `stop`.
class LanDevTimer final {
public:
    int create(WORKQ_CB run);
    void start(int64_t ms, TIMER_TYPE_E type = TIMER_ONCE) const;
    void stop() const;

private:
    TM_MSG_HANDLE timer_;
};
