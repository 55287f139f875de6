// Where the device layer does what takes time.
//
// Every message to the host is followed by a pause, so timers and whatever a
// shared thread may not wait for run on the layer's own queue, "z3_work", one
// after the other. What waits for the cloud or the disk goes to a temporary
// thread instead, also in order. Call from any thread, even with a lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>

#include "runtime/workq.h"

int z3_work_post(std::function<void()> work);
int z3_cloud_post(std::function<void()> work);

// Runs its work once on "z3_work" for each start. A start or a stop also undoes
// a run that is waiting in the queue already. It lives as long as the process.
class Z3Timer final {
public:
    explicit Z3Timer(std::function<void()> work);

    void start(int64_t delay_ms);
    void stop();
    bool is_running() const;  // false again once its work begins

private:
    bool take_if_due();

    mutable std::mutex mtx_;  // guards due_ms_
    std::optional<int64_t> due_ms_;
    DELAYED_WORK_HANDLE delayed_;
};
