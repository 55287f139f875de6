// The energy of the last days, which plugs and switches send in one command.
//
// Each day is a report with its own time that waits for the cloud, so they leave
// later, from a temporary thread. The first one that fails ends them.
#pragma once

#include "rori_z3/decoders/decode.h"

void rori_z3_daily_statistics(const Z3_INPUT_S& in, uint8_t dpid);
