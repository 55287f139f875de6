// Where a command to a Zigbee device comes in.
#pragma once

#include <string_view>

#include "gw_cntl/dp_types.h"

struct Z3_CMD_S {  // exactly one is set; valid for the call
    const DP_OBJ_CMD_S* obj = nullptr;
    const DP_RAW_CMD_S* raw = nullptr;
};

int rori_z3_dev_data_down(std::string_view dev_id, const Z3_CMD_S& cmd);
