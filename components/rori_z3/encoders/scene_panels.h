// Commands to scene panels.
#pragma once

#include "rori_z3/command/data_down.h"
#include "tal_zigbee_host_slabs/host_message.h"

int DevDataDown_ScenePanel(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_HaIlluminance(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

uint16_t rori_z3_rand_grp_id(uint32_t button);  // its low byte is the button's
