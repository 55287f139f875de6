// The core: turns DPs into frames and frames into DPs, by the rules of a file. It
// knows no device, cluster or DP by itself.
//
// A rule that fails is logged, and the next one follows. A translation appends to
// its output, and gives -1 only when that is empty afterwards. Call from any thread.
#pragma once

#include <span>

#include "dp_engine/convert/gw_dp_eng_special.h"
#include "dp_engine/translate/frame.h"

// Attributes of one DP share a frame where they can; two DPs never do. A DP
// without a rule goes by the common protocol.
int transition_dp_to_frame(const MATTER_DP_T& file, const DP_OBJ_CMD_T& cmd, MATTER_FRAMES& frames);
int transition_raw_dp_to_frame(const MATTER_DP_T& file, const DP_RAW_CMD_T& cmd,
                               MATTER_FRAMES& frames);

// The attributes of a frame that feed one DP give it once: each conversion starts
// from what the one before has left. Events give nothing.
int transition_frame_to_dp(const MATTER_DP_T& file, std::span<const MATTER_FRAME_T> frames,
                           TRANS_DPS_S& dps);

// Appends the attributes that the file's read table names: {"on":1},{"level":127}.
// -1: it has no such table.
int transition_frame_to_out_config(const MATTER_DP_T& file, std::span<const MATTER_FRAME_T> frames,
                                   std::string& text);

// The read of the attribute that reports a DP. -1: there is none.
int transition_send_read_frame(const MATTER_DP_T& file, uint8_t dpid, MATTER_FRAME_T& frame);

// The first gets the number 1001. From one thread only. -1: there are 30 already.
int transition_user_func_register(std::string_view name, const TRANS_USER_FUNC_S& func);
