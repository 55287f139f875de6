// Green Power pairings: checked, entered in the co-processor's proxy table, and
// handed to the report callbacks as a join or a leave.
//
// Host loop only.
#pragma once

#include <cstdint>

#include "platform/zigbee/ezsp_commands.h"

// A command for the Green Power client, from the air or from our own sink. A ZCL status.
uint8_t gpClusterCommandParse(ZB_COMMAND_S& command);

// False for a pairing that fails the checks.
bool gpPairingHandle(ZB_COMMAND_S& command, const ZB_GP_PAIRING_S& pairing);
