// Schedules of the phone app, kept and run by the gateway itself, so that they
// go on while the cloud is away.
#pragma once

#include <cstddef>

// By the device OS, once the gateway is active. `capacity`: how many timers the
// table has room for at first, and by how many it grows.
int rori_svc_timer_task_init(size_t capacity);

void rori_svc_timer_task_reset();  // the gateway leaves its home: forgets all timers
