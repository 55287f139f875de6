// Commands to sirens. See encoder.h.
#pragma once

#include "rori_z3/z3_cmd.h"

int DevDataDown_HaIasWd(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_HaIasWdLight(uint32_t uddd, const Z3_CMD_S& cmd,
                             TY_APS_FRAME_S& frame);  // with a light
