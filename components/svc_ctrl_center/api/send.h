// Commands for any device of the home.
//
//   const TY_CTRL_STD_DP_S on[] = {{"switch_led", PROP_BOOL, true}};
//   rori_ctrl_center_send_dp_async(id, on);
//
// 0 says that the command is on its way; the mirror changes with the device's report.
// Call from any thread, with no lock that a subscriber of the mirror's events could want.
// -2 for a missing argument, and -1 for a failure unless another code is named.
#pragma once

#include <span>
#include <string_view>

#include "svc_ctrl_center/std_dp.h"

// For a group nothing is sent, and the result is 0.
int rori_ctrl_center_send_dp_async(std::string_view id, std::span<const TY_CTRL_STD_DP_S> dps);
// With `mb_id`, for the group of that local id.
int rori_ctrl_send_dev_dp_async(std::string_view id, std::string_view mb_id,
                                std::span<const TY_CTRL_STD_DP_S> dps);

// Both give the codes of traffic/compose.h and traffic/send.h.
int rori_ctrl_center_send_custom_dp_async(std::string_view id,
                                          std::span<const TY_CTRL_CUSTOM_DP_S> dps);
int rori_ctrl_center_send_raw_dp(std::string_view id, const TY_CTRL_STD_RAW_DP_S& raw_dp);

// All its switches at once. Counts the use.
int rori_ctrl_shortcut_switch_send(std::string_view id, bool on);
