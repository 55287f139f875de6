// A command to a group whose lights don't speak the same commands.
//
// It is encoded once for each family, in this order: the first to the group's id,
// the second to the next id, Light Link to id + 9. All of them hear the first, so
// their own frame must come last. Only a group above 9999 owns these further ids.
// See groups/light_family.h for the flags, and encoder.h.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "rori_z3/z3_cmd.h"

constexpr uint32_t UDDD_LIGHT_FAMILY_A = 0x200B05, UDDD_LIGHT_FAMILY_B = 0x200B06;

// The flags of the frame's group if this command has to be split, else none. The
// families differ in brightness, colour temperature and colour.
std::vector<std::string> rori_z3_light_families_of(const Z3_CMD_S& cmd,
                                                   const TY_APS_FRAME_S& frame);

// `uddd` counts when the flags name no first family. Sends all that it can and
// gives the first failure; -2 without flags.
int rori_z3_light_family_send(uint32_t uddd, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& frame,
                              std::span<const std::string> flags);
