// The values of Zigbee devices on their way to the engine of the data points.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dp_types.h"

// Who has asked for a value; also `queryFlag` of a frame.
enum Z3_QUERY_TYPE_E : uint8_t {
    NONE_QUERY_TYPE = 0,
    GATEWAY_QUERY_TYPE = 1,
    CLOUD_QUERY_TYPE = 2,
};

// Until the layer has started, no device counts as known or unknown.
int rori_z3_set_started(int started);
int rori_z3_is_started();

int rori_z3_dev_report_obj_dp(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                              uint8_t query_type, bool first_dp = false);
