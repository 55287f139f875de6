// Who takes part in a backup and a restore: up to five handlers, called in the order
// of their coming. Their results are added up, and a failure doesn't stop the others.
//
//   rori_gw_fault_replace_info_reset();   the stores are open; no host, no SDK yet
//   rori_iot_sdk_init(...);
//   rori_gw_fault_replace_handler_reg(handler);   the first one starts the module
//
// Call from the start thread. The installer's mode, whose store is another, calls neither.
#pragma once

#include "gateway_replacement/gateway/fault_replace.h"

// Forgets all handlers, installs what a restore or a job has left for this start
// (staged.h), and from now on ends both at a reset.
void rori_gw_fault_replace_info_reset();

// Any of its callbacks may be empty. -1: there are five.
int rori_gw_fault_replace_handler_reg(const GW_FLT_RPL_CBS_S& handler);
