// The kit's microsecond clock and sleep, by which the tick loop paces itself.
#pragma once

#include <cstdint>

// Wall clock: follows every change of the system's time.
int64_t timeUtils_getTickUs();

// Result of `select`: 0, or -1 when a signal cut the sleep short.
int timeUtils_sleepUs(int64_t us);
