// User functions: conversions that also look at what the device's other DPs hold.
// They may give their result to another DP, or fail on purpose so that nothing goes.
//
//   up     1 the last command   2, 4 a part of an HSV text   3 a dimmer's level
//          5, 6 a part of a short HS text   8, 12 a fan's speed as a step   11 a percentage
//   down   7, 9, 10, 13, 14 "on" as the last mode or speed   15 a mode, only while on
//
// Until a DP has had a command, its reported value counts as the last one.
// Call from any thread, with no device's mutex held.
#pragma once

#include <span>
#include <string_view>

#include "dp_engine/convert/values.h"

// 0 or -1. A direction that it doesn't serve is null.
struct TRANS_USER_FUNC_S {
    int (*to_frame)(std::string_view dev_id, const OBJ_DP_S& dp, MT_DATA_T& mt) = nullptr;
    int (*to_dp)(std::string_view dev_id, const MT_DATA_T& mt, OBJ_DP_S& dp) = nullptr;
};

// "func_name_1" and the 16 others, in the order that gives them their numbers.
std::span<const TRANS_USER_FUNC_S> gw_dp_eng_special_funcs();
