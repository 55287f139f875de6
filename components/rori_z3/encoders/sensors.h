// Commands to sensors.
#pragma once

#include "rori_z3/command/data_down.h"

int DevDataDown_HaSensor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_HaTempSensor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_Cat17(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_SimpleSensorLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
