// Where a command to a Zigbee device comes in, and who turns it into frames.
//
//   a device script          if it wants the command
//   own_cluster/send.h       devices of the private protocol, but for scene panels
//   own_cluster/send.h       the DPs 81 to 199 of a standard-reliable device
//   encoders/                all else, by profile kind and category
//
// Runs in the caller's thread, as a rule "wq_subdev_cmd", and sleeps after each
// frame. Results: 0; -1 no such device, or a DP was refused or not sent; -2 a bad
// group id, or too long; -4 not for this kind of device.
#pragma once

#include <cstdint>
#include <string_view>

#include "rori_z3/z3_cmd.h"

int rori_z3_dev_data_down(std::string_view dev_id, const Z3_CMD_S& cmd);

// The choice of the encoder. The first sets `profileId` and calls one of the others.
int rori_z3_profile_data_down(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int rori_z3_ha_data_down(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int rori_z3_zll_data_down(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
