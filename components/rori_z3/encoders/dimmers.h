// Commands to wall dimmers of one or two gangs. See encoder.h.
//
// Most of them keep a gang's least and greatest brightness in one attribute. The
// half that a command lacks is the device's last known value.
#pragma once

#include "rori_z3/z3_cmd.h"

int DevDataDown_HaDimmableSwitch(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
