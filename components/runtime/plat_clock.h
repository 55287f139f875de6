// The clock that everything waits by: steady, 64-bit milliseconds.
//
// Alone in its file, so that tests can link one that runs fast or that they set
// by hand. So no wait goes by the system's time directly: use a timer,
// tal_system_sleep, a semaphore, or what plat_wait.h has.
#pragma once

#include <cstdint>

int64_t plat_now_ms();

// How long to wait in real time, until `ms` may have passed on this clock. Look
// at the clock afterwards: one that is set by hand has not moved by itself.
int64_t plat_real_ms(int64_t ms);

// The time-out, on this clock, for an answer from outside the process (broker,
// serial line, another program). That comes no sooner when this clock runs
// fast, so there the time-out keeps a floor in real time.
int64_t plat_peer_ms(int64_t ms);
