// Waits for what another thread or process does, however busy the machine is.
#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <thread>

// Whether `ready` came true within a minute.
inline bool eventually(const std::function<bool()>& ready) {
    const auto until = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!ready()) {
        if (std::chrono::steady_clock::now() > until) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

// Has `post` queue a piece of work, and returns when that has run: what was queued before it
// is done by then. It throws when the queue refuses the work.
inline void wait_behind(const auto& post) {
    auto done = std::make_shared<std::promise<void>>();
    std::future<void> ran = done->get_future();
    post([done = std::move(done)](auto&&...) { done->set_value(); });
    ran.get();
}
