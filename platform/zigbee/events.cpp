/*
 * Keeps pointers to the started events in one unsorted list, which zb_events_run() and
 * zb_next_deadline() search. An event is in the list exactly while its due_ms is set; start and
 * stop change both together.
 */
#include "platform/zigbee/events.h"

#include <algorithm>
#include <vector>

#include "platform/zigbee/ezsp.h"
#include "platform/zigbee/framework.h"
#include "runtime/plat_clock.h"

namespace {

std::vector<ZB_EVENT_S*>& started() {
    static auto* events = new std::vector<ZB_EVENT_S*>;
    return *events;
}

}  // namespace

void zb_event_start(ZB_EVENT_S& event, int64_t delay_ms) {
    if (!event.due_ms) started().push_back(&event);
    event.due_ms = plat_now_ms() + delay_ms;
}

void zb_event_stop(ZB_EVENT_S& event) {
    event.due_ms.reset();
    std::erase(started(), &event);
}

void zb_events_run() {
    const int64_t now_ms = plat_now_ms();
    // Goes through a copy, because run() may start or stop events and so change the list.
    for (ZB_EVENT_S* event : std::vector(started())) {
        // One that ran before may have stopped it.
        if (std::ranges::count(started(), event) == 0 || *event->due_ms > now_ms) continue;
        // Stopped first, so that run() can start it again; even with no delay it then waits for
        // the next call.
        zb_event_stop(*event);
        event->run();
    }
}

int64_t zb_next_deadline() {
    if (zb_callbacks_wait() || ezspCallbackPending() || zb_call(zb_hooks().reset_pending))
        return plat_now_ms();
    int64_t next_ms = INT64_MAX;
    for (const ZB_EVENT_S* event : started()) next_ms = std::min(next_ms, *event->due_ms);
    return next_ms;
}
