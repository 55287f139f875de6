// Data points as devices of the private protocol send them.
#pragma once

#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// `frame.data` begins with the first record.
int rori_z3_com_pro_recv(const TY_APS_FRAME_S& frame, std::string_view dev_id);
