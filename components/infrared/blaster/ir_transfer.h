// Sends each remote whose keys are stored to its blaster as a file, one at a time for each
// blaster, and waits for blasters that are offline. Of "ir_remote_ctrl" alone.
#pragma once

#include <cstdint>

#include "infrared/blaster/ir_remotes.h"

int ir_transfer_init();  // empties the folder of the files; from any thread
void ir_transfer_within(int64_t ms);
void ir_transfer_cancel(const IR_REMOTE_S& remote);  // if it is that one's
