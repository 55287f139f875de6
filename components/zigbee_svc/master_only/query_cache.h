// Queries of data points that wait for their turn.
#pragma once

#include <cstdint>

struct ZIGBEE_QUERY_ASYNC_CFG_S {
    uint32_t period_ms = 0;
    uint32_t max_queries = 0;
};
void zigbee_query_async_init(const ZIGBEE_QUERY_ASYNC_CFG_S& cfg);
