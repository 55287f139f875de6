// Nobody watches.
#include "svc_devos/rori_devos_health.h"

#include "runtime/types.h"

int rori_devos_health_init(uint32_t, uint32_t) {
    return OPRT_OK;
}

int rori_devos_health_add_node(uint32_t, uint32_t, std::function<bool()>, std::function<void()>) {
    return 0;
}
