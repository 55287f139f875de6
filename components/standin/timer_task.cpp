// Has no timers.
#include "svc_devos/timer_task.h"

#include "runtime/types.h"

int rori_svc_timer_task_init(size_t) {
    return OPRT_OK;
}

void rori_svc_timer_task_reset() {}
