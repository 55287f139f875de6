// Asking a device for its data points.
#pragma once

#include "gw_cntl/dp_types.h"

int zigbee_dev_dp_query(const SF_DP_QUERY_S& query);
