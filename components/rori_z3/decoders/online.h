// Signs of life that carry no data points.
#pragma once

#include "tal_zigbee_host_slabs/host_message.h"

// On "ty_z3_msg", so it posts what it sends.
void rori_z3_dev_online_fresh_handle(const TY_APS_FRAME_S& frame, bool need_sync);
