/*
 * Remembers the last joining status that was set, closed at first, and accepts each value
 * unchecked.
 */
#include "tal_zigbee_host_slabs/ncp/permit_status.h"

#include "runtime/tal_log.h"

namespace {

int permit_status = Z3_PERMIT_CLOSED;

}  // namespace

int z3_slabs_SetNetworkStatus(int status) {
    PR_DEBUG("rori permit net status: %d.", status);
    return permit_status = status;
}

int z3_slabs_GetPermitNetStatus() {
    return permit_status;
}
