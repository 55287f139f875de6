// A device with a TYP5 name tells that its abilities have changed.
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

int rori_z3_typ5_uddd_update(const TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd,
                             uint32_t uddd2);
