// Which endpoint carries a data point, and which group belongs to an endpoint.
//
// Each gang of a device joins a group of its own: the base id plus the endpoint's
// group index. What is asked by a device's id is put to its script first; the
// other answers come from endpoint_map.h.
//
// Call from any thread. Results: 0, or -1 with the output as it was.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "tal_zigbee_host_slabs/host_message.h"

int rori_z3_get_ep_by_dp(std::string_view dev_id, uint8_t dpid, uint8_t& endpoint);
int rori_z3_set_ep_by_dp(uint8_t dpid, TY_APS_FRAME_S& frame);  // sets `dstEp`

// The endpoints that can join a group; those of them that the schema uses, or
// else endpoint 1.
int rori_z3_get_grp_eps(std::string_view dev_id, std::vector<uint8_t>& endpoints);
int rori_z3_get_dev_default_grp_eps(std::string_view dev_id, std::vector<uint8_t>& endpoints);

int get_grpindexs_by_enpoint(std::string_view dev_id, uint8_t endpoint, std::vector<int>& indexes);
int rori_z3_get_grp_indx_by_uddd(uint32_t uddd, uint8_t dpid, int& index);
int rori_z3_get_ep_by_grp_indx(uint32_t uddd, uint16_t group_id, uint8_t& endpoint);
// What is to be added to the id of a group frame; one index at most. For another
// frame it gives 0 and does nothing.
int __get_grp_indexs(uint8_t dpid, const TY_APS_FRAME_S& frame, std::vector<int>& indexes);

// Sets `dstEp` to the endpoint of the DP and sends, see host_link.h; a group frame goes to the
// group of that endpoint. -2: its id would be above 65535.
int rori_z3_grp_ctrl_send(uint8_t dpid, TY_APS_FRAME_S& frame);

bool rori_z3_dev_is_dimmable_switch(std::string_view dev_id);
