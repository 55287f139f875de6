// Publishing on the event bus from another thread, for who holds locks or must not wait.
//
// All publications share one handle of the temporary pool, so they keep their order.
// Call from any thread.
#pragma once

#include <memory>
#include <string_view>

// The subscribers get `payload.get()`. 0 when it is queued; -2 for an empty name.
int rori_async_publish_event(std::string_view event_name, std::shared_ptr<void> payload = nullptr);
