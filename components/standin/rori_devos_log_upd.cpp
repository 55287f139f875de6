// Hands out no log.
#include "svc_devos/rori_devos_log_upd.h"

#include "runtime/types.h"

void rori_devos_log_upd_set_cb(const DEVOS_LOG_UPD_CBS_S&) {}

int rori_log_upd_init() {
    return OPRT_OK;
}
