// Commands to door locks that don't speak the private protocol. See encoder.h.
//
// An encrypted lock takes raw DPs of up to 128 bytes, else -2. They go to the lock
// service, whose result this gives; they may be passwords and are never logged.
// For a lock of an unknown subtype nothing is sent, with result 0.
#pragma once

#include "rori_z3/z3_cmd.h"

int DevDataDown_HaDoorLock(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
