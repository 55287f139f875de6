// A DP with its range and value, into the log.
#pragma once

#include <string>

#include "home_control/home_dp.h"
#include "svc_ctrl_center/mirror/views.h"

void rori_home_ctrl_dev_print_dp(const RORI_HOME_CTRL_DP_S& dp);
void rori_home_ctrl_dev_print_custom_dp(const RORI_HOME_CTRL_CUSTOM_DP_S& dp);

// A value within a line. A string's text is left out: it may be the password of a lock.
std::string home_ctrl_value_text(TY_CTRL_PROP_TP type, const TY_CTRL_DP_VALUE& value);
