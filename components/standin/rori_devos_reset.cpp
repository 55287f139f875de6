// Never resets.
#include "runtime/types.h"
#include "svc_rori_cloud/needs.h"

int gw_unactive(const GW_RESET_REQ_S&) {
    return OPRT_OK;
}
