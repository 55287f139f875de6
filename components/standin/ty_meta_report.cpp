// Tells no properties.
#include "svc_devos/ty_meta_report.h"

#include "runtime/types.h"

int ty_meta_report_init() {
    return OPRT_OK;
}

int ty_meta_report_update(const cJSON*, int) {
    return OPRT_OK;
}
