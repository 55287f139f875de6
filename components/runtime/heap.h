// The heap of a program that lives for years on a small device.
#pragma once

#include <malloc.h>

// Lets all threads share one heap. With one for each, as is the default, every thread keeps
// the most that it ever needed. Call it before the first thread starts.
inline void heap_share() {
    (void)mallopt(M_ARENA_MAX, 1);  // the sanitizers have a heap of their own, and refuse
}
