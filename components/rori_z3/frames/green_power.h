// Green Power switches, which live on the energy of a press.
//
// A press comes several times, by each router that hears it; its counter tells
// the copies apart. Counters are forgotten at a restart. Only on "delay_queue".
#pragma once

#include "tal_zigbee_host_slabs/host_message.h"

// A notification of the Green Power cluster: one press becomes one report.
void rori_z3_GreenPower_DataReport_process(const TY_APS_FRAME_S& frame);
