// Which endpoint carries a data point, and which group belongs to an endpoint.
#pragma once

#include <cstdint>
#include <vector>

#include "tal_zigbee_host_slabs/host_message.h"

int rori_z3_set_ep_by_dp(uint8_t dpid, TY_APS_FRAME_S& frame);  // sets `dstEp`
int rori_z3_get_ep_by_grp_indx(uint32_t uddd, uint16_t group_id, uint8_t& endpoint);
// What is to be added to the frame's group id; one index at most.
int __get_grp_indexs(uint8_t dpid, const TY_APS_FRAME_S& frame, std::vector<int>& indexes);
