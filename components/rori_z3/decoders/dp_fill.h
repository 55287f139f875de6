// The one way into the list of data points that a frame is reported with.
//
// One DP of another type than the device's schema has, or an enum without a name, would
// make the engine refuse the whole list, and a DP that stood in it twice would be twice in
// the message. So the first two are left out, and a later value replaces the earlier one.
// Call from any thread.
//
// Results: 0; -2 an id outside 1 to 255, or a value that doesn't fit the schema; -4 a type
// that is no number. Then the list is as it was.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "gw_cntl/dp_types.h"

int rori_z3_dp_fill(std::string_view dev_id, int dpid, DP_PROP_TP_E type, int64_t number,
                    std::vector<OBJ_DP_S>& dps);
// The text ends at its first NUL.
int rori_z3_dp_fill(std::string_view dev_id, int dpid, std::string_view text,
                    std::vector<OBJ_DP_S>& dps);
