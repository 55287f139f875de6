// Software timers, all run by one thread, "sys_timer".
//
// A callback runs in that thread with no lock held and must be short: hand
// work to a queue (workq.h has delayed work for that). It may start, stop or
// delete any timer, its own included. A callback that is running while another
// thread deletes its timer finishes, so what it uses must outlive it.
//
// Times are on the steady clock. A cyclic timer keeps its cadence: when it
// fell behind, it fires again at once for each period it missed.
#pragma once

#include <cstdint>
#include <functional>

#include "runtime/types.h"

using TIMER_ID = uint64_t;  // never 0, never used again
using P_TIMER_FUNC = std::function<void()>;

enum TIMER_TYPE_E {
    TIMER_ONCE = 0,
    TIMER_CYCLE = 1,
};

int tal_sw_timer_init();  // starts the thread; the first sys_add_timer does it too

int sys_add_timer(P_TIMER_FUNC callback, TIMER_ID& id);  // stopped at first
// Restarts a running timer from now. Period 0 means the one given last; a timer
// that never had one fires at once, or is refused when it is cyclic.
int sys_start_timer(TIMER_ID id, uint64_t period_ms, TIMER_TYPE_E type);
int sys_start_idle_timer(TIMER_ID id, uint64_t delay_ms);  // once, unless it runs
int sys_stop_timer(TIMER_ID id);
int sys_timer_is_running(TIMER_ID id);  // 1 or 0
int sys_trigger_timer(TIMER_ID id);     // a running timer fires now, once
int sys_delete_timer(TIMER_ID id);
// An id of no timer is OPRT_INVALID_PARM in all of them.

// Returns when no timer is due and no callback runs; for who has moved the
// clock. Not from a callback.
void tal_sw_timer_settle();

// Running timers. For the health monitor: publishes "timeq.blocked" with the
// callback's address when one is running at this moment.
int tal_sw_timer_get_num();
