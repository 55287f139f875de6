// Fetches the keys of the remotes that wait for them, one remote at a time, and stores them.
// Those that have failed come last, in turn and 10 s apart. Of "ir_remote_ctrl" alone.
#pragma once

#include <cstdint>

#include "infrared/blaster/ir_remotes.h"

void ir_download_within(int64_t ms);
void ir_download_stop(const IR_REMOTE_S& remote);  // if it is that one's; its result is ignored
