// Which decoder gets a frame: by the sender's profile kind, its category and the
// kind of the frame. The decoders report by themselves, see decode.h.
//
// Runs on "delay_queue". What no decoder knows is logged and dropped.
#pragma once

#include <cstdint>
#include <string_view>

#include "rori_z3/clusters.h"
#include "tal_zigbee_host_slabs/host_message.h"

// A frame with a group id is not reported: `frame.trigDpId` gets the DP that it means.
void rori_z3_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd);
void rori_z3_ha_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd);
void rori_z3_zll_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd);

// Sets `queryFlag` when the frame answers a marked read (rori_z3_read_attrs). Pure.
void rori_z3_query_origin_check(TY_APS_FRAME_S& frame);

// The commands of MCU updates and auth keys, which are never encrypted.
constexpr bool rori_z3_com_pro_cmd_is_special(uint16_t cluster, uint8_t cmd) {
    return cluster == Z3_CLUSTER_PRIVATE &&
           (cmd == 0x11 || cmd == 0x13 || cmd == 0x15 || cmd == 0x40 || cmd == 0x42 || cmd == 0x43);
}
