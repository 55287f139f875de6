// How long each device may keep quiet before it counts as offline.
//
// Call from any thread.
#pragma once

#include <string_view>

#include "gw_cntl/dev_if.h"
#include "tal_zigbee_host_slabs/host_message.h"

// Tells the heartbeat how long this kind of device may keep quiet.
int rori_z3_heartbeat_set(const DEV_IF_S& dev);

// How often a sleeper gives a sign of life (Basic 0xFFCF). -1: the frame doesn't
// tell, or the device is unknown.
int rori_z3_lpdev_hb_time_handle(const Z3_HEARTBEAT_TIME_S& told);
int rori_z3_lpdev_hb_time_handle(std::string_view dev_id, const TY_APS_FRAME_S& frame);
