// Queries of the cloud's daemon, which asks all devices at once: they wait here, and one
// goes out in each period. Call from any thread; nothing waits.
#pragma once

#include <cstdint>

#include "gw_cntl/dp_types.h"

struct ZIGBEE_QUERY_ASYNC_CFG_S {
    uint32_t period_ms = 0;
    uint32_t max_queries = 0;
};
void zigbee_query_async_init(const ZIGBEE_QUERY_ASYNC_CFG_S& cfg);  // the first call counts

int zigbee_dp_query_cache(const DP_QUERY_S& query);  // -1: before the init, or full
