// Fetches the rooms of the home into the mirror.
#pragma once

#include <vector>

#include "svc_ctrl_center/ctrl_events.h"

// Those that the cloud doesn't list go. `changes`, if any, gets the new and the changed ones.
// -9 for an answer that is no list. Waits for the cloud: call it in a job (lanes.h).
int rori_ctrl_http_get_room_list(std::vector<TY_CTRL_ROOM_CHANGE_S>* changes = nullptr);
