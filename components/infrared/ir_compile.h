// From keys of a remote to what can be sent: the DPs that its blaster understands, or
// pulses for a transmitter in the panel itself.
//
// Each call counts as a press, so a key with two codes gives them in turn. Call from any
// thread. Results: -2 for an empty id; -6 without the library, a key, or that one's name
// in the current language.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "infrared/ir_code.h"
#include "runtime/json_ptr.h"

// `parent` is the blaster's node id, or empty. `by_name`: it knows the keys by their
// names, not by their ids. -2: more keys than the library's dialect has DPs for.
int rori_ir_center_compile_code_dp(std::string_view dev_id, std::string_view parent,
                                   std::span<const std::string> keys, bool by_name, JSON_PTR& dps);

struct TY_IR_RAW_CODE_S {
    std::vector<uint32_t> codelist;  // microseconds; it ends with a mark
    uint32_t delay = IR_KEY_DELAY_MS;
};
using IR_RAW_CODE_CB = std::function<void(const TY_IR_RAW_CODE_S& code, uint32_t feq_hz)>;
int rori_ir_center_raw_code_register(IR_RAW_CODE_CB sink);  // replaces the one before

// Hands each key to the sink within the call. -1 at a key whose code is empty.
int rori_ir_center_compile_code(std::string_view dev_id, std::span<const std::string> keys);
