/*
 * Keeps a bounded queue in which one thread leaves events and others wait for those that fit. add
 * wakes the waiters, and take removes what it finds under the same lock, so two takers never get
 * the same event.
 */
#include "tools/cloud/cloud_events.h"

#include <algorithm>
#include <chrono>

namespace {

constexpr size_t EVENT_MAX = 2000;

bool fits(const CLOUD_EVENT_S& event, CLOUD_EVENT_E kind, const std::string& device,
          const std::string& name) {
    return event.kind == kind && event.name == name && (device.empty() || event.device == device);
}

}  // namespace

void CloudEvents::add(CLOUD_EVENT_S event) {
    {
        const std::lock_guard lock(mtx_);
        if (events_.size() >= EVENT_MAX) events_.pop_front();
        events_.push_back(std::move(event));
    }
    // All are woken, because each may wait for another kind or name.
    added_.notify_all();
}

std::optional<CLOUD_EVENT_S> CloudEvents::take(CLOUD_EVENT_E kind, const std::string& device,
                                               const std::string& name, int timeout_ms) {
    std::optional<CLOUD_EVENT_S> found;
    std::unique_lock lock(mtx_);
    // The condition is tried before any waiting, so an event that came earlier is found even with
    // a timeout of 0.
    added_.wait_for(lock, std::chrono::milliseconds(timeout_ms), [&] {
        const auto it = std::ranges::find_if(
            events_, [&](const auto& event) { return fits(event, kind, device, name); });
        if (it == events_.end()) return false;
        found = std::move(*it);
        events_.erase(it);
        return true;
    });
    return found;
}

void CloudEvents::forget(CLOUD_EVENT_E kind, const std::string& device, const std::string& name) {
    const std::lock_guard lock(mtx_);
    std::erase_if(events_, [&](const auto& event) { return fits(event, kind, device, name); });
}
