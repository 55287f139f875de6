// Answers to reads that come in parts.
//
// A device may answer only the first attributes that it is asked for, or each in a frame
// of its own. Some values make sense only together, and an answer must not pass for a
// report. So the parts are joined, and what is missing is asked for once more, as long as
// that brings anything; in the end it counts as timed out. Host thread only.
#pragma once

#include <functional>
#include <optional>

#include "tal_zigbee_host_slabs/host_message.h"

// `sent` is `read` as the radio got it.
void read_answers_await(const TY_APS_FRAME_S& read, const TY_APS_FRAME_S& sent);

// False: the frame is a part, and kept. Else it is the whole answer, or none at all.
bool read_answers_join(TY_APS_FRAME_S& frame);

// `ask` sends a read and gives its number; `pass` gets an answer that nothing more comes to.
void read_answers_step(const std::function<std::optional<uint8_t>(const TY_APS_FRAME_S&)>& ask,
                       const std::function<void(const TY_APS_FRAME_S&)>& pass);
int64_t read_answers_due_ms();
