// The commands of DP 201 for a radio transmitter in the panel: those with "rf_type".
// Threads as in ir_control_dp.h.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

enum RF_STUDY_E : int {
    RF_STUDY_START = 0,
    RF_STUDY_EXIT = 1,
    RF_SHORT_STUDY_START = 2,
    RF_SHORT_STUDY_EXIT = 3,
};

enum RF_INFO_E : int {
    RF_INFO_CONFIG = 0,
    RF_INFO_PAIR = 1,
    RF_INFO_COMMAND = 2,
    RF_INFO_LEARNED = 3,
};

struct RF_CONTROL_CBS_S {
    std::function<void(RF_STUDY_E mode)> study_state_cb = {};
    std::function<void(const std::string& command, RF_INFO_E kind)> info_cb = {};
};
int rori_rf_control_sever_init(RF_CONTROL_CBS_S cbs);  // -2: it has no callback at all

int rf_control_process(cJSON* command);
int rori_get_rf_info(cJSON* command, RF_INFO_E kind);  // takes "rf_type" out, and tells it

// A learned key has only `code` and `times`.
struct TY_RF_KEY_S {
    std::vector<uint8_t> code;
    int times = 0;
    int feq = 0;
    int rate = 0;
    int delay = 0;
    int intervals = 0;
};
constexpr int RF_NO_MEMBER = 247;
constexpr int RF_NO_KEY = 254;
// Reads what `info_cb` got; ten keys at most. -8: it is no JSON.
int rori_rf_data_analysis(const std::string& command, std::vector<TY_RF_KEY_S>& keys);

int rori_rf_study_state_report(bool exit);
// -1, with the end of learning and an error report, unless it has 1 to `limit` - 1 bytes.
int rori_rf_study_code_report(std::span<const uint8_t> code, size_t limit);
