// Who has asked for a value. It travels in `queryFlag` of a frame, from the query to
// the report that answers it.
#pragma once

#include <cstdint>

enum Z3_QUERY_TYPE_E : uint8_t {
    NONE_QUERY_TYPE = 0,
    GATEWAY_QUERY_TYPE = 1,
    CLOUD_QUERY_TYPE = 2,
    STORED_QUERY_TYPE = 3,  // it is from before the start, and no word of the device's
};
