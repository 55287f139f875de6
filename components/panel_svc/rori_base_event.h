// The event bus (runtime/event_bus.h) as the panel's modules use it: with names
// of up to 32 characters.
//
// A subscription works when its call returns. Like the bus's own, the calls wait
// while another thread publishes that event, so hold no lock. Results are the
// bus's, or -2 for a name that is empty or too long.
#pragma once

#include <string_view>

#include "runtime/event_bus.h"

constexpr size_t RORI_EVENT_NAME_MAX = 32;

int rori_base_event_init();  // before the first long name, also in tests

int rori_base_event_publish(std::string_view name, void* data = nullptr);
// The first 32 characters of a description count.
int rori_base_event_subscribe(std::string_view name, std::string_view desc,
                              EVENT_SUBSCRIBE_CB callback,
                              SUBSCRIBE_TYPE_E type = SUBSCRIBE_TYPE_NORMAL);
int rori_base_event_unsubscribe(std::string_view name, std::string_view desc,
                                const EVENT_SUBSCRIBE_CB& callback = nullptr);
