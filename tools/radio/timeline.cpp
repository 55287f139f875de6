/*
 * Queues callbacks in a map keyed by due time and running number, so the first entry is the next
 * one due.
 */
#include "tools/radio/timeline.h"

#include <algorithm>
#include <chrono>

#include "runtime/plat_clock.h"

RADIO_TIMER RadioTimeline::after(int64_t delay_ms, std::function<void()> run) {
    // Numbers start at 1, so a default RADIO_TIMER of {0, 0} names no event and cancelling it does
    // nothing.
    const RADIO_TIMER timer = {plat_now_ms() + std::max<int64_t>(delay_ms, 0), ++made_};
    events_.emplace(timer, std::move(run));
    return timer;
}

void RadioTimeline::restart(RADIO_TIMER& timer, int64_t delay_ms, std::function<void()> run) {
    cancel(timer);
    timer = after(delay_ms, std::move(run));
}

bool RadioTimeline::run_due() {
    bool ran = false;
    while (!events_.empty() && events_.begin()->first.first <= plat_now_ms()) {
        // Taken out before it runs, so the callback may add, restart or cancel events.
        events_.extract(events_.begin()).mapped()();
        ran = true;
    }
    return ran;
}

std::optional<int64_t> RadioTimeline::next_ms() const {
    if (events_.empty()) return std::nullopt;
    return events_.begin()->first.first;
}

RADIO_INSTANT_S RADIO_INSTANT_S::now() {
    using namespace std::chrono;
    return {plat_now_ms(),
            duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count()};
}
