// Commands to heating and cooling units and to thermostats. See encoder.h.
//
// A setpoint is in whole degrees, but for the few that a Qandor controller takes
// in hundredths. The first of each list picks among the others.
#pragma once

#include "rori_z3/z3_cmd.h"

int DevDataDown_HaHeatingCooling(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int HaHeatingCooling_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

int DevDataDown_HaThermostat(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int HaThermostat_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int HaThermostat_Qandor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_QandorTempController1(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_QandorTempController(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_QandorTempControllerM3(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_QandorAllInOneThermostat(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
