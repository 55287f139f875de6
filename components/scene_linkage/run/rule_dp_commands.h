// The commands that rules send to this gateway's devices, for the rules that run
// here and for those that run on another gateway of the home.
//
// Each only queues its command; the engine sends it at the radio's pace and repeats
// what the device doesn't confirm. With `check` nothing is sent when the device has
// the values, or is about to get them; that gives 0. Call from any thread.
#pragma once

#include <cstdint>
#include <string>

#include "gw_cntl/dp_types.h"
#include "runtime/json_ptr.h"
#include "scene_linkage/rule/rule.h"

// {"cid":cid,"dps":{dpid:value}}
JSON_PTR scene_linkage_dp_cmd(const std::string& cid, uint8_t dpid, const RULE_VALUE& value);
// -2: no command, or nobody takes any; else the engine's result.
int scene_linkage_dp_cmd_send(DP_CMD_TYPE_E from, JSON_PTR cmd, bool check);

// The opposite of the value on its way, else of the current one, else true. -1: no
// such DP. One that is no bool is left alone, with 0.
int scene_linkage_toggle(DP_CMD_TYPE_E from, const std::string& cid, uint8_t dpid, bool check);
// From a rule's step, which is a percentage of its `max`.
inline DP_STEP_S scene_linkage_step_amount(DP_STEP_S step) {
    step.step = step.step * step.max / 100;
    return step;
}
// Here `step.step` is the amount. An unknown value counts as the middle of the range.
// -1: no such DP, or it is no number.
int scene_linkage_dp_step(DP_CMD_TYPE_E from, const std::string& cid, uint8_t dpid,
                          const DP_STEP_S& step, bool check);
