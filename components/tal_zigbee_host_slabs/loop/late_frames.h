// Commands to groups and to all for which the radio had no room yet.
//
// Each is a broadcast, a radio takes few of these at a time, and nobody confirms or
// repeats one. So they wait in the order of their coming, and of those that set the same
// only the newest. After ten seconds without room they are dropped. While the radio goes on
// taking some, values and scenes wait longer, for a rule may switch many groups at once.
// Host thread only.
#pragma once

#include <functional>

#include "tal_zigbee_host_slabs/host_message.h"

void late_frames_add(const TY_APS_FRAME_S& frame);
// What goes to one device meanwhile doesn't wait. If a waiting frame could undo it, it is
// sent once more behind that one; not an "on" though, for that may open a gate.
void late_frames_passed_by(const TY_APS_FRAME_S& frame);

bool late_frames_any();
// Gives the first one away, unless that returns false for lack of room.
void late_frames_try(const std::function<bool(const TY_APS_FRAME_S&)>& send);
