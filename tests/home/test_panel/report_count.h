// Counts the reports of devices, so that a row can time a command up to the next one.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "tools/prompt/commands.h"

class ReportCount final {
public:
    void add() {  // from any thread
        {
            const std::lock_guard lock(mtx_);
            count_++;
        }
        came_.notify_all();
    }

    // The microseconds from `send` to the next report; the row fails if none comes.
    int64_t time_us(const std::function<void()>& send) {
        using namespace std::chrono;
        std::unique_lock lock(mtx_);
        const uint64_t before = count_;
        const auto begin = steady_clock::now();
        send();
        if (!came_.wait_for(lock, 10s, [&] { return count_ > before; })) command_fail("no report");
        return duration_cast<microseconds>(steady_clock::now() - begin).count();
    }

private:
    std::mutex mtx_;  // guards the count
    std::condition_variable came_;
    uint64_t count_ = 0;
};
