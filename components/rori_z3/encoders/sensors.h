// The settings of sensors. See encoder.h.
#pragma once

#include "rori_z3/z3_cmd.h"

// Subtype 0x15 also switches and dims the lights of its local group; -1 without one.
int DevDataDown_HaSensor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

int DevDataDown_HaTempSensor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int HaTempSensor_HM_AIR(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

int DevDataDown_Cat17(uint32_t uddd, const Z3_CMD_S& cmd,
                      TY_APS_FRAME_S& frame);  // it can only show itself
int DevDataDown_SimpleSensorLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
