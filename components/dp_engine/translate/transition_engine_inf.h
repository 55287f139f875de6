// The interpreter as the rest of the engine calls it: files by their keys, and
// translations that check and log what goes in and comes out.
//
// The log shows values. Who translates for a lock does so under a LogSilence.
// Call from any thread. Results: 0; -2 nothing to translate; else see
// transition_engine.h and trans_file.h.
#pragma once

#include "dp_engine/file/transition_engine_file_map.h"
#include "dp_engine/translate/transition_engine.h"
#include "dp_engine/translate/transition_engine_com_protocol.h"

inline constexpr auto& transition_eng_init = transition_file_map_init;
inline constexpr auto& transition_eng_user_func_register = transition_user_func_register;

// --- files

// Reads and parses, and leaves the map alone. -1: it can't be read.
int transition_eng_file_read(const std::string& path, std::string_view file_key,
                             TRANS_FILE_PTR& out);
// 0 also for a key that is loaded, which then stays as it is.
int transition_eng_file_insert(const std::string& path, std::string_view file_key);
int transition_eng_file_insert_buf(std::string_view text, std::string_view file_key);

inline constexpr auto& transition_eng_file_check_exist = transition_file_map_check_exist;
inline constexpr auto& transition_eng_file_delete = transition_file_map_delete;
inline constexpr auto& transition_eng_file_clear = transition_file_map_clear;

// -1: no such file, or it has none.
int transition_engine_get_pro_data(std::string_view file_key, std::string& text);
int transition_eng_get_z3_des(std::string_view file_key, std::shared_ptr<const MT_DES_T>& des);

// --- translations

int transition_eng_obj_dp_to_frame(const MATTER_DP_T& file, const DP_OBJ_CMD_T& cmd,
                                   MATTER_FRAMES& frames);
int transition_eng_raw_dp_to_frame(const MATTER_DP_T& file, const DP_RAW_CMD_T& cmd,
                                   MATTER_FRAMES& frames);
// `out_config`: see transition_frame_to_out_config.
int transition_eng_frame_to_dp(const MATTER_DP_T& file, std::span<const MATTER_FRAME_T> frames,
                               TRANS_DPS_S& dps, std::string* out_config = nullptr);
inline constexpr auto& transition_eng_frames_filter = transition_com_frames_filter;

std::string transition_eng_hex_dump(std::span<const uint8_t> bytes);  // lower case
inline const char* transition_eng_trace_point(const char* label) {    // for a debugger
    return label;
}
