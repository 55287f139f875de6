// What a stored scene holds, as the device tells it: sets of {cluster, length, values}.
// The value that a command sets is the first of its cluster's set. Pure.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tal_zigbee_host_slabs/host_message.h"

// Puts in what these commands to that endpoint have asked for. False: not all of it has a place
// there, such as a colour.
bool rori_z3_scene_fields_put(std::span<uint8_t> fields, std::span<const TY_APS_FRAME_S> commands,
                              uint8_t endpoint);
