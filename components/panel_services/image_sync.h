// The images of a module's records: asked for with each change, at once, or a little later when
// somebody has asked for a pause.
//
//   ImageSync icons{thread, request_icons, post_job};
//   icons.set_pause(500);  // the screen is still starting
//   icons.start();
//
// Call from any thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

#include "runtime/queue_timer.h"

class ImageSync final {
public:
    using POST = std::function<int(std::function<void()> job)>;

    // After a pause the timer on `thread` only posts what asks for them.
    ImageSync(GW_THRD_POOL_HDL thread, std::function<int()> request, POST post);

    int start();                       // the request's result, or 0 when it comes later
    void set_pause(int64_t pause_ms);  // for the next start, and for one that waits already

private:
    const std::function<int()> request_;
    std::atomic<int64_t> pause_ms_ = 0;
    QueueTimer timer_;
};
