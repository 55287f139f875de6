// Frames of nodes that the host doesn't know.
//
// A device may have moved within the network, and told it once, unheard. Its node is asked
// who it is; a sensor does not repeat its report, so that waits here for the answer. Host
// thread only.
#pragma once

#include <vector>

#include "tal_zigbee_host_slabs/host_message.h"

// For ten seconds. False: there are four of this node already, or 16 in all.
bool held_frames_add(const TY_APS_FRAME_S& frame);
std::vector<TY_APS_FRAME_S> held_frames_take(uint16_t node);  // in their order
