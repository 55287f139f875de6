// Commands to remotes. See encoder.h.
//
// Most of their DPs are meant for the lights that they control, and go to that
// group (remote_groups.h); -1 while none is known.
//
//   DP 6 switch   7 work mode   8 brightness   9 colour temperature   10 colour   30 scene
#pragma once

#include "rori_z3/z3_cmd.h"

constexpr int OPRT_REMOTE_DP_TYPE = -3586;  // a DP has the wrong type or form

// For dimmable remotes; it calls the next two for theirs.
int DevDataDown_RemoteDimmableSwitch(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_HaRemoteOnOff(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int rori_z3_DevDataDown_8scene_dimmable_switch(uint32_t uddd, const Z3_CMD_S& cmd,
                                               TY_APS_FRAME_S& frame);

// DP 8, 9 or 10 as the lights' DP 3, 4 or 5, to each family in the frame's group.
int remote_light_group_send(const OBJ_DP_S& dp, TY_APS_FRAME_S& frame);
