// Schedules of the phone app, kept and run by the gateway itself, so that they
// go on while the cloud is away.
//
// The cloud owns the set, at most 30. The gateway asks for changes some 25
// minutes apart, and soon after the cloud told of one. The set survives a
// restart. A look every 15 s finds what is due and commands it as if the cloud
// had. None runs before the clock is set. The look runs on "wq_highpri", so that
// none is late while "wq_system" waits for the cloud; the requests run there.
#pragma once

#include <cstddef>

// By the device OS, each time the gateway becomes active; the first call starts
// the module. `capacity`: how many timers the table has room for at first.
int rori_svc_timer_task_init(size_t capacity);

// The gateway leaves its home: forgets all timers, also when never started.
void rori_svc_timer_task_reset();
