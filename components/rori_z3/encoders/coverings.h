// Commands to window coverings and shades.
#pragma once

#include "rori_z3/command/data_down.h"

int DevDataDown_HaWindowCovering(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_Shade(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
