// Commands to scene panels, and to the illuminance devices that work like them.
// See encoder.h.
//
// Object DPs switch and set up their gangs; a raw DP binds a button to a scene
// (button_binding.h). That gives -2 unless it has 17 bytes, and -4 where the panel
// has no frame for it.
#pragma once

#include "rori_z3/z3_cmd.h"

int DevDataDown_ScenePanel(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_HaIlluminance(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

// The first calls these for their object DPs.
int CompositeSceneSwitch_Mixed(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int CompositeSceneSwitch_SixGang(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
