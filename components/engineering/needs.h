// What the installer's mode calls in the gateway manager, above it. Both are steps of the
// start, which this mode runs in the SDK's place and in an order of its own.
#pragma once

#include "gw_cntl/dp_types.h"

int gw_mgr_set_engr_mode();
void gw_mgr_iot_init(const GW_IOT_CBS_S& cbs);
