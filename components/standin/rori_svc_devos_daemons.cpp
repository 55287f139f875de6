// Keeps nothing in step.
#include "svc_devos/rori_svc_devos_daemons.h"

#include "runtime/types.h"

int rori_svc_devos_daemons_start() {
    return OPRT_OK;
}

int rori_svc_devos_attach_update(std::span<const GW_ATTACH_ATTR_S>) {
    return OPRT_OK;
}

void rori_svc_devos_enable_attach_update(int) {}

int rori_svc_devos_attach_update_enabled() {
    return 1;
}
