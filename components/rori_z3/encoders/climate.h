// Commands to heating and cooling.
#pragma once

#include "rori_z3/command/data_down.h"

int DevDataDown_HaHeatingCooling(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_HaThermostat(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
