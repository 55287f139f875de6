// Converts by the "Exp" of a rule. Pure; the DP's type stays.
//
//   kind        down   up
//   map         yes    yes    by the first byte; down in the fewest bytes, none for -1
//   byte/bit           yes    the bit in its place; for a bool 0 or 1
//   default            yes    whatever the frame says
//   math        yes    yes    "num" stands for the value, in the field that the format marks
//   event map   yes           only in the rule of an event
//   hex         yes           one value, one payload
//
// Results: 0 or -1. A value that a map doesn't hold is not logged.
#pragma once

#include "dp_engine/convert/values.h"
#include "dp_engine/file/trans_file.h"

int expand_to_frame(const TRANSITION_NODE_T& rule, const DP_DATA_T& dp, MT_DATA_T& mt);
int expand_to_dp(const TRANSITION_NODE_T& rule, const MT_DATA_T& mt, DP_DATA_T& dp);
