// The radio's side of the jobs that replace a device (dev_replace.h): what B keeps for
// its way back, takes from A and hands on, and what A does with that.
#pragma once

#include <string_view>

// Starts the jobs. `min_version`: the oldest radio that may be B; empty: any. From
// the start thread, right after rori_gw_fault_replace_info_reset.
int rori_zigbee_replace_init(std::string_view min_version);
