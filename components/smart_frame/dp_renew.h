// A new schema for a device that is in use.
//
// The new record takes over the state of each DP that both schemas have with the same
// type: its value, its last command, its rate rules. What the new schema doesn't allow is
// left out. A message that is under way counts as not sent, since its end may go to the old
// record; so a DP sync follows.
#pragma once

#include <functional>
#include <string_view>

#include "smart_frame/dp_model.h"

// `exchange` puts the new record in the old one's place, and gives 0 when it has. It runs
// with the old one's `send_mtx` held, so no report is lost in between. Its result is passed on.
int dp_renew(std::string_view dev_id, DEV_CNTL_S& renewed, const std::function<int()>& exchange);
