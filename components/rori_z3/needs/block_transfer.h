// Frames that are too long for the air, in blocks.
#pragma once

#include "tal_zigbee_host_slabs/host_message.h"

int rori_z3_packet_init();
int rori_svc_packet_send(const TY_APS_FRAME_S& frame);
int rori_svc_packet_recv(const TY_APS_FRAME_S& frame);
