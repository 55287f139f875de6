// A device with a TYP5 name tells that its abilities have changed.
//
// It sends its name again. The flags of its descriptor words are set and cleared
// by it, stored, and then it gets a status. Anybody can send such a frame in a
// lock's name, so none ends a lock's encryption. Runs on "delay_queue".
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// 0: the reply was sent, whatever its status.
int rori_z3_typ5_uddd_update(const TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd,
                             uint32_t uddd2);
