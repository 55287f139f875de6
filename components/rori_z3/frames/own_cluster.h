// Data points as devices of the private protocol send them.
//
// A frame is checked whole. Then its raw DPs are reported, and then its object DPs,
// as a rule through the link filter. Runs on "delay_queue".
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

bool rori_com_pro_frame_check(const TY_APS_FRAME_S& frame);  // cluster, type and command

// `frame.data` begins with the first record. -1: not such a frame, or no such
// device; else as rori_z3_dp_frame_decode, or the first failure of a report.
// `number` stood in front of the records, where the device numbers what it tells.
int rori_z3_com_pro_recv(const TY_APS_FRAME_S& frame, std::string_view dev_id,
                         std::optional<uint16_t> number = std::nullopt);
