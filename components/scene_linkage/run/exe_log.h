// What the rules have done and what has failed, in the log sequence "linkage_info",
// which the cloud can fetch.
//
// Call from any thread; no call touches the disk. The file is written within 10 s of a
// record, once for all that have come by then.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/types.h"

struct SCENE_LINKAGE_EXE_LOG_S {
    std::string rule_id;
    uint8_t attr = 0;      // the linkage type
    int16_t cond_id = -1;  // the condition that has triggered it, if any
    int32_t detail = -1;   // the status condition that has let it pass, if any
    TIME_S exe_time = 0;   // local time
};

enum LINKAGE_ERR_KIND_E { LINKAGE_ERR_OF_SYNC = 1, LINKAGE_ERR_OF_RUN = 2 };

// Codes beside the results of calls. The cloud knows them.
constexpr int LINKAGE_ERR_UNINIT = -13056;
constexpr int LINKAGE_ERR_NO_RULE = 13058;
constexpr int LINKAGE_ERR_FLOW_CTRL = 13060;
constexpr int LINKAGE_ERR_POST = 13061;  // too much waits for the worker
constexpr int LINKAGE_ERR_NO_DEVICE = 13062;
constexpr int LINKAGE_ERR_NO_DP = 13063;

int scene_linkage_seq_log_init();
// The newest 64 are kept until they are written. Lost before the init.
void scene_linkage_seq_log_append(const SCENE_LINKAGE_EXE_LOG_S& log);

// Works at any time. An empty id or text is left out.
void scene_linkage_seq_log_err(std::string_view rule_id, LINKAGE_ERR_KIND_E kind, int code,
                               std::string_view text);
// Such a record for a rule that was to run, and its debug line.
void scene_linkage_exe_failure(std::string_view rule_id, int code, std::string_view text);

// Debug lines of a fixed form.
void scene_linkage_seq_log_cond_detect_print(std::string_view dev_id, std::string_view dps,
                                             int linkage_type, int code);
void scene_linkage_seq_log_exe_err_print(std::string_view rule_id, int code);
void scene_linkage_seq_log_exe_info_print(const SCENE_LINKAGE_EXE_LOG_S& log);
