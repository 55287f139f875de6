// Which decoder gets a frame.
#pragma once

#include <cstdint>
#include <string_view>

#include "rori_z3/clusters.h"
#include "tal_zigbee_host_slabs/host_message.h"

// After a group's trigger `frame.trigDpId` is the DP that was reported.
void rori_z3_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd);

// The commands of MCU updates and auth keys, which are never encrypted.
constexpr bool rori_z3_com_pro_cmd_is_special(uint16_t cluster, uint8_t cmd) {
    return cluster == Z3_CLUSTER_PRIVATE &&
           (cmd == 0x11 || cmd == 0x13 || cmd == 0x15 || cmd == 0x40 || cmd == 0x42 || cmd == 0x43);
}
