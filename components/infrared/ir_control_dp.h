// DP 201, by which blasters are told what to do: a JSON text whose "control" names it.
//
// Once anybody has registered, the DP is taken out of every command that the panel gets,
// for whichever of its devices, and what it says goes to the callbacks. "ver" tells the form:
//   "3"    keys as codes, for a blaster behind the panel    IR_CONTROL_CBS_S
//   none   keys as codes, decoded here                      IR_TIMECODE_CBS_S
//   "4"    a rule for pulses, and the bits of each key      IR_TIMECODE_CBS_S
// With "rf_type" it is for a radio transmitter (rf_control.h).
//
// Callbacks run on the thread of commands, and must not wait; each may be empty. Reports
// don't wait either. Those of learned codes are in rori_z3/decoders/ir_control.h.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "infrared/ir_code.h"
#include "rori_z3/decoders/ir_control.h"

constexpr uint8_t IR_CONTROL_DP = 201;
enum IR_STUDY_E : int { IR_STUDY_START = 0, IR_STUDY_EXIT = 1 };

struct IR_DEV_PAIR_S {
    std::string devid;           // the blaster; unchecked
    std::string vir_devid = {};  // the remote
};

struct TY_IR_SEND_KEY_S {
    uint8_t type = 0;  // 0: of a library; 1: learned
    std::string head;  // this and the next: of a library's key
    std::string key_code;
    std::vector<uint8_t> code;  // this and the next two: of a learned one
    uint16_t freq = 0;
    int send_count = 0;
    int delay = 0;  // milliseconds
    bool relearn = false;
    int key_id = 0;
    std::string key;  // its name, or empty
};

using IR_LIB_DOWNLOAD_CB = std::function<void(const std::string& command)>;

// A later registration replaces the earlier one of its kind. -2: it has no callback at all.
struct IR_CONTROL_CBS_S {
    std::function<void(IR_STUDY_E mode, const IR_DEV_PAIR_S& pair)> study_ctl_cb = {};
    std::function<void(std::span<const TY_IR_SEND_KEY_S> keys, const IR_DEV_PAIR_S& pair)> send_cb =
        {};
    IR_LIB_DOWNLOAD_CB lib_download_cb = {};
};
int rori_ir_control_sever_init(IR_CONTROL_CBS_S cbs);

struct IR_TIMECODE_CBS_S {
    std::function<void(IR_STUDY_E mode)> study_state_cb = {};
    std::function<void(std::span<const TY_IR_TIMECODE_S> keys)> send_cb = {};
    IR_LIB_DOWNLOAD_CB lib_download_cb = {};  // unless the other kind has one
    std::function<void(std::span<const TY_IR_TIMECODE_S> keys, const std::string& command)>
        send_rule_cb = {};
};
int rori_ir_timecode_sever_init(IR_TIMECODE_CBS_S cbs);

int rori_ir_control_dp_hook(uint8_t dpid, const cJSON* value);  // as SF_SPECIAL_DP_CB
int ir_control_dp_listen();                                     // installs that, once

// --- the panel's own DPs 201 and 202

int rori_ir_study_state_report(bool exit);
int ir_control_dp_report(std::string_view control);
// -1, with the end of learning and an error report, unless there are 1 to 1023.
int rori_ir_study_timings_report(std::span<const uint16_t> timings);
inline int rori_ir_study_error_report() {
    return rori_ir_study_fail_report();
}

inline int rori_ir_attribute_report(uint8_t type_index, uint8_t version, std::string_view dev_id,
                                    std::string_view more = {}) {
    return rori_ir_attribute_save(type_index, version, dev_id, more);
}
