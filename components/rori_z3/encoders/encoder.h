// What all encoders share.
#pragma once

#include "tal_zigbee_host_slabs/host_message.h"

void rori_z3_print_msg(const TY_APS_FRAME_S& frame, const char* label);
