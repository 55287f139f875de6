// One family of thermostats, which has a compact frame of its own without a ZCL header.
//
//   counter   DP id   length   value (one byte, or two with sign, big-endian)
//
// One frame carries one DP. Call from any thread; what the device layer calls stands
// in rori_z3/needs.h.
#pragma once

#include <cstdint>
#include <span>

#include "rori_z3/needs.h"

// Both are shared with the locks of rex_lock_encrypt.h.
constexpr uint16_t Z3_CLUSTER_COMPACT = 0x0FA0;
uint8_t temp_ctrl_next_seq();

// `record`: a frame behind its counter. -1: an unknown DP, or too short.
int parse_tc_data(std::span<const uint8_t> record, OBJ_DP_S& out);
