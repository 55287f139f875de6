// What the start of the co-processor calls in the host's operations and joining.
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"

void z3_slabs_WriteLocalBasicAttrs() {}

int slabs_host_LPJ_start() {
    return 0;
}
