// Frames that say once more what an earlier one has said.
//
// A device that misses our acknowledgement sends its frame again, under the same number.
// Some tell each press of a button two or three times, with new numbers. People press
// more slowly, or the device calls it a double press.
//
// Some switch themselves off between two events, and then count anew. So a number that
// comes again with other bytes is no repeat. Presses mostly have the same bytes: of a device
// that was seen to count anew, or that has just begun to count, two of them are one only if
// they come close together.
//
// Host thread only.
#pragma once

#include "tal_zigbee_host_slabs/host_message.h"

bool repeats_take(const TY_APS_FRAME_S& frame);  // true: it is a repeat
void repeats_forget(const EUI64& eui64);         // its numbers begin anew

// A contact or another zone tells its state.
inline bool is_zone_change(const TY_APS_FRAME_S& frame) {
    return frame.clusterId == 0x0500 && frame.cmdType == Z3_CMD_CLUSTER && frame.cmdId == 0x00;
}
