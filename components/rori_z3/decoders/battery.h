// What devices tell of their batteries: one DP in percent, and a lock's alert.
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

void DevDataReport_PowerConfig(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd);
// Reports 105, which no battery has, so that the DP is there before a sleeper
// first speaks. Call from any thread.
void rori_z3_battery_dp_init_report(std::string_view dev_id, uint32_t uddd);

int rori_z3_power_cfg_dpid(uint8_t& dpid, uint32_t uddd);  // -4: such a device has none
