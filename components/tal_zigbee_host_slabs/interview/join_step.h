// The clock of the interview's steps. Only for the files of this folder.
#pragma once

#include <cstdint>

#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

inline uint32_t join_now_s() {
    return uint32_t(plat_now_ms() / 1000);
}

// A new question goes out: it has its full time and all its repeats.
inline void join_step_begin(TY_Z3_DEV_IF_S& dev) {
    dev.stepTime = join_now_s();
    dev.retryCnt = 0;
}
