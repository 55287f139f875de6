// The devices that are in the network but not in the home, or were until a moment ago.
//
// A text file of the host's storage folder, a line for each device:
//
//   joined 0123456789abcdef     its interview has not ended
//   removed 0123456789abcdee    it was out of reach, and has not left yet
//
// Call from any thread or process.
#pragma once

#include "tal_zigbee_host_slabs/host_cbs.h"

std::vector<UNSETTLED_S> unsettled_file_read();  // without the lines that are damaged
int unsettled_file_write(std::span<const UNSETTLED_S> devices);
