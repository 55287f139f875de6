// What the cloud learns of infrared blasters: the codes that they have learned, as raw
// DP 202, and the form in which they want codes.
//
// Call from any thread; only rori_ir_attribute_save waits. What a decoder tells of the
// form is queued, and told when the cloud is there; what the cloud refuses is tried again
// after a minute.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

// -1, and a failure report, unless the code has 1 to 2047 bytes.
int rori_ir_study_code_report(std::string_view dev_id, std::span<const uint8_t> code);
// Told of such a code, before the failure report.
void rori_ir_study_reg_bad_length_cb(std::function<void(std::string_view dev_id)> tell);
int rori_ir_study_fail_report();  // as the gateway's own DP
int rori_ir_study_dp_report(std::string_view dev_id, std::string_view data);  // any bytes

// `type_index`: 0 and 1 "rori_code", 2 "rori_fastlz", 3 "ku_code", 4 "feature_code"; -2
// for another. `more`: further members of a JSON object, without braces.
int rori_ir_attribute_save(uint8_t type_index, uint8_t version, std::string_view dev_id,
                           std::string_view more = {});

// --- what the blasters tell

int rori_svc_ir_attribute_report(uint8_t type_index, uint8_t version, std::string_view dev_id);
// A code that was learned.
int gw_svc_ir_study_report(std::string_view dev_id, std::span<const uint8_t> code);
