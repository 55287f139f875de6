// Waits for what another thread or process does, however busy the machine is.
#pragma once

#include <chrono>
#include <functional>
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
