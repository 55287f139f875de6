// Waits for a condition or for descriptors, with a time-out by plat_now_ms.
#pragma once

#include <poll.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <span>

#include "runtime/plat_clock.h"

// As `changed.wait_for`: whether `ready` came true in time.
template <class Ready>
bool plat_wait_for(std::condition_variable& changed, std::unique_lock<std::mutex>& lock,
                   int64_t timeout_ms, Ready ready) {
    const int64_t until_ms = plat_now_ms() + timeout_ms;
    for (int64_t left_ms = timeout_ms; left_ms > 0; left_ms = until_ms - plat_now_ms())
        if (changed.wait_for(lock, std::chrono::milliseconds(plat_real_ms(left_ms)), ready))
            return true;
    return ready();
}

// As `poll`; a negative time-out waits for ever.
int plat_poll(std::span<pollfd> fds, int64_t timeout_ms);
