// Takes no commands of the cloud.
#include "svc_devos/rori_devos_mqc.h"

#include "runtime/types.h"

int rori_devos_mqc_init() {
    return OPRT_OK;
}
