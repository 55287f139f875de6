// Commands to scene panels.
#pragma once

#include "rori_z3/command/data_down.h"
#include "tal_zigbee_host_slabs/host_message.h"

int DevDataDown_ScenePanel(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
