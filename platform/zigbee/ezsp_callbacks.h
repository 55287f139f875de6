// The callbacks of EZSP version 7: each is taken apart, and goes where it belongs.
#pragma once

#include "platform/zigbee/zigbee_types.h"

// One that is cut off is logged and dropped whole; an unknown one in silence.
void zb_ezsp_dispatch(uint16_t id, ZB_BYTES parameters);
