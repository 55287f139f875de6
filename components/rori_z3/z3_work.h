// Where the device layer does what takes time.
//
// Every message to the host is followed by a pause, so timers and whatever a
// shared thread may not wait for run on the layer's own queue, "z3_work", one
// after the other. What waits for the cloud or the disk goes to a temporary
// thread instead, also in order. Call from any thread, even with a lock held.
#pragma once

#include <functional>

#include "runtime/queue_timer.h"

int z3_work_post(std::function<void()> work);
int z3_cloud_post(std::function<void()> work);

// On "z3_work". It lives as long as the process.
class Z3Timer final : public QueueTimer {
public:
    explicit Z3Timer(std::function<void()> work);
};
