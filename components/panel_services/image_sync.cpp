/*
 * Runs a request for images directly, or after a pause by way of a timer that posts it as a job.
 */
#include "panel_services/image_sync.h"

#include <utility>

#include "runtime/log_call.h"

ImageSync::ImageSync(GW_THRD_POOL_HDL thread, std::function<int()> request, POST post)
    : request_(std::move(request)), timer_(thread, [this, post = std::move(post)] {
          const auto job = [this] { LOG_CALL(request_()); };
          LOG_CALL(post(job));
      }) {}

int ImageSync::start() {
    // Taking the pause also clears it: after set_pause(500) one start waits, and the next asks at
    // once.
    const int64_t pause_ms = pause_ms_.exchange(0);
    if (pause_ms == 0) return request_();
    PR_DEBUG("images in %d ms", int(pause_ms));
    timer_.start(pause_ms);
    return timer_.result();
}

void ImageSync::set_pause(int64_t pause_ms) {
    pause_ms_ = pause_ms;
    if (timer_.is_running()) timer_.start(pause_ms);
}
