// What devices tell of their batteries.
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

void DevDataReport_PowerConfig(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd);
void rori_z3_battery_dp_init_report(std::string_view dev_id, uint32_t uddd);
