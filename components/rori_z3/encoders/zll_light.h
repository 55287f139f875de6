// Commands to Light Link lamps and plugs.
//
//   DP 1 switch   2 work mode   3 brightness   4 colour temperature   5 colour   8 scene
//
// Many of these lamps report nothing by themselves, so a command to one of them is
// followed by reads of what it has changed: at once, and of a light that fades again
// when it is through. That is left out after a DP that was refused or not sent. See
// encoder.h.
#pragma once

#include "rori_z3/z3_cmd.h"

int DevDataDown_ZllOnOffLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_ZllLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
// The same without a look at the other families of a group.
int rori_z3_ctrl_data_down(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

struct ZLL_READ_BACK_S {
    bool on_off = true;
    bool light = true;  // level, colour and colour temperature
};
void rori_z3_light_state_read(const TY_APS_FRAME_S& to, ZLL_READ_BACK_S what = {});
