// Whether a device has done what it was told for a scene. A curtain takes up to a
// minute, and a lamp may fade. Call from any thread; nothing waits.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "gw_cntl/dp_types.h"

struct Z3_WAY_S {
    std::string dev_id;
    std::vector<OBJ_DP_S> goals;
    uint32_t orders = 0;  // that the device had got by then
    int64_t from_ms = 0;
};
Z3_WAY_S rori_z3_way_begin(const std::string& dev_id, std::span<const OBJ_DP_S> goals);

enum class Z3_ARRIVAL_E {
    moving,
    there,  // it has told the values, or stands still, as one does that rounds them
    over,   // it has got another command, or has left the home
};
Z3_ARRIVAL_E rori_z3_way_look(const Z3_WAY_S& way);
