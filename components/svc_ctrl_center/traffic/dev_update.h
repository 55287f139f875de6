// A message that a device has a new name or icon, or that one of its DPs has a new name.
#pragma once

#include <string_view>

#include "runtime/json_ptr.h"

// From any thread: it is applied on "cc_frame". `data` is that of the message.
int rori_ctrl_recv_dev_update(std::string_view dev_id, JSON_PTR data);
