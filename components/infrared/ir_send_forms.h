// The three forms of the command "send_ir" (ir_control_dp.h). Pure functions; each logs
// why it refuses, and fills `keys` only when all are sound.
#pragma once

#include <vector>

#include "infrared/ir_control_dp.h"

// Version 3; of more than ten keys the first ten.
int ir_send_read_codes(const cJSON* command, std::vector<TY_IR_SEND_KEY_S>& keys);
// No version: up to four texts, each "0" and a key code, or "1" and pulses in base64.
int ir_send_read_texts(const cJSON* command, std::vector<TY_IR_TIMECODE_S>& keys);
// Version 4.
int ir_send_read_rule(const cJSON* command, std::vector<TY_IR_TIMECODE_S>& keys);
