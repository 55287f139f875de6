// Fetches which devices the screen shows, in which order, and which are IR devices. Those that
// the panel serves itself are then online.
#pragma once

#include <cstdint>
#include <string_view>

// Of one device, or without an id of all. Asks for the codes of IR devices that have none, with
// `force` for those of all; the first failure of that is the result, when all else is done.
// Waits for the cloud: call it in a job (lanes.h).
int rori_ctrl_http_get_show_dev_id_list(std::string_view dev_id, bool force);

// The place of the next device that comes alone: behind all others. Inside ctrl_home_change.
int32_t& ctrl_display_next_seq();
