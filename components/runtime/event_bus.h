// The event bus: modules meet by the names of events.
//
//   ty_subscribe_event("mqtt.con", "dp", [](void*) { return start_sync(); });
//   ty_publish_event("mqtt.con");
//
// A publication calls all subscribers in the publisher's thread, one after the
// other, with the event's own lock held: callbacks of one event never run side
// by side. A callback may publish, subscribe and unsubscribe, its own event
// included. Subscribing and unsubscribing wait while another thread publishes
// that event, so what was unsubscribed is not running either. Two callbacks that
// use each other's event from two threads would lock each other out.
#pragma once

#include <cstddef>
#include <functional>
#include <string_view>

#include "runtime/types.h"

constexpr int OPRT_EVENT_INVALID_NAME = -3840;  // empty, or longer than the limit
constexpr int OPRT_EVENT_INVALID_DESC = -3841;  // empty, or longer than 32 characters

// What `data` points to is agreed per event; it is valid during the call.
using EVENT_SUBSCRIBE_CB = std::function<int(void* data)>;

enum SUBSCRIBE_TYPE_E {
    SUBSCRIBE_TYPE_NORMAL = 0,
    SUBSCRIBE_TYPE_EMERGENCY = 1,  // called before the others
    SUBSCRIBE_TYPE_ONETIME = 2,    // called once
};

// `desc` names the subscriber. The same description with the same callback
// subscribes once, and a lambda is the same whatever it captured: objects that
// subscribe for themselves need descriptions of their own.
int ty_subscribe_event(std::string_view name, std::string_view desc, EVENT_SUBSCRIBE_CB callback,
                       SUBSCRIBE_TYPE_E type = SUBSCRIBE_TYPE_NORMAL);
// Without a callback: every subscription of that description.
int ty_unsubscribe_event(std::string_view name, std::string_view desc,
                         const EVENT_SUBSCRIBE_CB& callback = nullptr);
// The last result that was not 0, else 0.
int ty_publish_event(std::string_view name, void* data = nullptr);

void ty_event_set_name_max(size_t length);  // 16 characters unless the program sets another
void ty_event_dump_last_cb();               // logs the callbacks that are running
