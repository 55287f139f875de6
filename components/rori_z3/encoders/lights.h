// Commands to dimmable and colour lights. See encoder.h.
//
//   DP 1 switch   2 work mode   3 brightness   4 colour temperature   5 colour
//      6 scene    7 countdown   8 and 9 control data
#pragma once

#include "rori_z3/z3_cmd.h"

// A command to a mixed group goes once for each family, see light_families.h.
int DevDataDown_HaLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

// To lights of this descriptor only. It calls the next two, and dimmers.h.
int DevDataDown_HaColorLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_RgbLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_PubCeilingLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
