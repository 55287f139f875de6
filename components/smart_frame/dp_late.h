// Values that a rate rule has held back. Each is reported again when the rule's period
// is over, with the value that it has then; no rule of the home runs for it twice.
//
// Call from any thread, also with a device's `send_mtx` held.
#pragma once

#include <cstdint>
#include <string_view>

// An empty id is the gateway itself. `wait_s` counts on a clock that may have jumped, so
// it is taken as at least a second and at most the period.
void dp_late_add(std::string_view dev_id, uint8_t dpid, uint32_t wait_s, uint32_t period_s);
