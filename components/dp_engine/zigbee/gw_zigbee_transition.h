// The hooks by which the Zigbee device layer offers each job to the engine first.
//
// A hook answers -1 for a device without a file, and the layer's own code goes on.
// They run in their callers' threads. Those that send sleep after each frame, and
// the bind waits for the cloud.
#pragma once

#include <string_view>

#include "rori_z3/z3_cmd.h"

// Once, when all that the hooks need is ready.
int gw_zigbee_transition_register();

// 0: a DP of it has a rule, so the fixed encoder must not see it, also when nothing
// was sent. Its DPs without a rule are dropped.
int gw_zigbee_data_down(std::string_view dev_id, const Z3_CMD_S& cmd);

// Each sends one of the file's tables, after the bind. A device that had no file then
// gets all three when it arrives.
int gw_zigbee_read_attr_cfg(std::string_view dev_id);
int gw_zigbee_write_attr_cfg(std::string_view dev_id);
int gw_zigbee_report_cfg(std::string_view dev_id);
