// Commands to on/off lights, plugs and wall switches. See encoder.h.
#pragma once

#include "rori_z3/z3_cmd.h"

int DevDataDown_HaOnOffLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int HaOnOfLight_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int HaOnOfLight_Qandor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

int DevDataDown_SmartPlug(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int HaSmartPlug_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int SmartPlug_Qandor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

int DevDataDown_HaOnOffSwitch(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
