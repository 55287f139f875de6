// Devices that follow the data points of another one: each is sent the reported
// value as a command, unless it has it already. Sleeps after each command.
#pragma once

#include <span>
#include <string_view>

#include "gw_cntl/dp_types.h"

void rori_z3_dp_sync_to_subscriber(std::string_view dev_id, std::span<const OBJ_DP_S> dps);

// Both are of the type of `reported`. Structs and arrays always differ.
bool rori_z3_dp_value_equal(const OBJ_DP_S& reported, const OBJ_DP_S& current);
