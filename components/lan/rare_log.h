// Counts failures that a stranger can cause at any rate, so that few are logged.
#pragma once

#include <atomic>
#include <optional>

class RareLog final {
public:
    // The number of this failure, when it is one to log: the first and every 720th.
    std::optional<unsigned> count() {
        const unsigned before = failures_++;
        return before % 720 == 0 ? std::optional(before + 1) : std::nullopt;
    }
    void forget() { failures_ = 0; }  // after a success: the next failure is one to log

private:
    std::atomic<unsigned> failures_ = 0;
};
