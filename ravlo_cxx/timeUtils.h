// The kit's microsecond clock and sleep, by which the tick loop paces itself.
#pragma once

#include <cstdint>

// Wall clock: follows every change of the system's time.
int64_t timeUtils_getTickUs();

// Result of `select`: 0, or -1 when a signal cut the sleep short.
int timeUtils_sleepUs(int64_t us);

// The real time that `ms` of this clock take: less where a test links a fast one.
int64_t timeUtils_realMs(int64_t ms);
