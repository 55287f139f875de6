// A command to a group whose lights don't speak the same commands.
#pragma once

#include <span>
#include <string>

#include "rori_z3/command/data_down.h"

int rori_z3_light_family_send(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame,
                              std::span<const std::string> flags);
