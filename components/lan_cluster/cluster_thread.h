// "lan_dev", the cluster's own thread. The election runs on it, so nothing there
// may wait: the master would lose its role. Call from any thread.
#pragma once

#include <functional>

#include "runtime/queue_timer.h"

int lan_dev_module_base_init();                      // 0 also the second time
int lan_dev_module_post(std::function<void()> job);  // logs its failure

class LanDevTimer final : public QueueTimer {  // on that thread
public:
    explicit LanDevTimer(WORKQ_CB run);
};
