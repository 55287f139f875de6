// One family of thermostats, which has a compact frame of its own without a ZCL header.
//
//   counter   DP id   length   value (one byte, or two with sign, big-endian)
//
// One frame carries one DP. Call from any thread.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "rori_z3/z3_cmd.h"

// Both are shared with the locks of rex_lock_encrypt.h.
constexpr uint16_t Z3_CLUSTER_COMPACT = 0x0FA0;
uint8_t temp_ctrl_next_seq();

// `record`: a frame behind its counter. -1: an unknown DP, or too short.
int parse_tc_data(std::span<const uint8_t> record, OBJ_DP_S& out);

int temp_ctrl_send_default(const TY_APS_FRAME_S& to);  // asks a thermostat of subtype 0
int temp_ctrl_dp_to_zcl(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);  // commands one
void temp_ctrl_report_parse(const TY_APS_FRAME_S& frame, std::string_view dev_id);   // and hears it
