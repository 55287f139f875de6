// Events: work that the host's tick runs later.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

// It must live, and stay where it is, as long as it is started.
struct ZB_EVENT_S {
    std::function<void()> run;
    std::optional<int64_t> due_ms{};  // the kit's; nothing while the event is stopped
};

// Once, after the delay; a second start replaces the first. It may start itself again.
void zb_event_start(ZB_EVENT_S& event, int64_t delay_ms);
void zb_event_stop(ZB_EVENT_S& event);

void zb_events_run();  // those that are due, each once

// When the tick is due, by plat_now_ms: at the next event, or now while
// callbacks or a reset wait. INT64_MAX: only when the serial line has bytes.
int64_t zb_next_deadline();
