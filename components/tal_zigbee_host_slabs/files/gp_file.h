// The Green Power switches that the radio is paired with, beside the backup of the
// network: the radio's own table goes with its network.
//
// A line for each: the bytes of the command that has paired it, its key included, and the
// last frame counter heard from it, both in hexadecimal digits. Call from any thread.
#pragma once

#include <span>
#include <vector>

#include "tal_zigbee_host_slabs/host_cbs.h"

std::vector<GP_SWITCH_S> gp_file_read();  // without the lines that are damaged
int gp_file_write(std::span<const GP_SWITCH_S> switches);
