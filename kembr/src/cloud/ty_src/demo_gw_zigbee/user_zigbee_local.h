// Callbacks for rori_zigbee_lc_cbs_register that log what the Zigbee devices do.
// For looking into a panel; it doesn't register them by itself.
#pragma once

#include "rori_z3/hooks/local_control.h"

TY_ZIGBEE_LC_CBS_S user_zigbee_local_cbs();
