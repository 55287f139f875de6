// The cloud's answer to an activation: checked, then stored.
//
// After a power cut the gateway is what it was before, or all that the answer
// says. For the activation, on "wq_system".
#pragma once

#include <cstdint>

#include "runtime/json_ptr.h"

// `stat`: GW_STAT_ACTIVE or GW_STAT_META. -2: something is missing or doesn't
// fit, and nothing has changed. Publishes "activate.post" with `answer`.
int devos_answer_store(const cJSON* answer, uint8_t stat);
