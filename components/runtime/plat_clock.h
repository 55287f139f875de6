// The clock that everything waits by: steady, 64-bit milliseconds.
//
// Alone in its file, so that a test can link a clock that it sets by hand.
#pragma once

#include <cstdint>

int64_t plat_now_ms();
