// Devices that follow the data points of another one.
#pragma once

#include <span>
#include <string_view>

#include "gw_cntl/dp_types.h"

void rori_z3_dp_sync_to_subscriber(std::string_view dev_id, std::span<const OBJ_DP_S> dps);
