// The common protocol carries DPs for which a file has no rule, on one cluster of
// our own. Pure.
//
//   record   DP id, type code, length, value; numbers most significant byte first
//   code     0 raw, 1 bool, 2 value, 3 text, 4 enum, 5 bitmap
#pragma once

#include <span>

#include "dp_engine/translate/frame.h"

// Down they go as command 0, up they come as this attribute.
constexpr TRANS_KEY_S COM_PROTOCOL_ATTRIBUTE = {1, 0x125DFC01, MT_ATTRIBUTE, 0};

// Appends one frame. -1: a struct, an array, or more than 255 bytes.
int transition_com_dp_to_frame(std::string_view dev_id, const DP_DATA_T& dp, MATTER_FRAMES& frames);

// Appends all its DPs or none. -2: a record is cut off; -1: a bad one.
int transition_com_frame_to_dp(std::span<const uint8_t> records, TRANS_DPS_S& dps);

constexpr int FILTER_COM_PROTOCOL = 2;  // takes its frames out; other modes do nothing
int transition_com_frames_filter(MATTER_FRAMES& frames, int mode);

void dp_ptr_list_append(TRANS_DPS_S& dps, const TRANS_DPS_S& more);  // of both kinds
