// How long each sleeper may keep quiet, as it has told itself; kept over restarts.
//
// Call from any thread. The three uses stand in rori_z3/needs/settings.h; each opens the table
// if need be, with room for as many devices as the gateway takes. A time-out that can't
// be stored counts until the next start.
#pragma once

#include <cstdint>

int rori_z3_dev_info_sto_init(uint32_t max_node_count);  // 0 when it is open already
