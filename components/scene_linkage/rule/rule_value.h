// The one value that rules know: an operand, what a device reported, or what a
// group of switches has agreed on. An enum is its name, a bitmap a number. No state; any
// thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "runtime/json_ptr.h"

using RULE_VALUE = std::variant<bool, int32_t, std::string>;

std::optional<RULE_VALUE> rule_value_from_json(const cJSON* json);  // none: another kind
JSON_PTR rule_value_to_json(const RULE_VALUE& value);
std::string rule_value_shown(const RULE_VALUE& value);  // for the log: no text, as in json_shown.h

// The current value in the engine of the data points. None: no such DP, no value
// known, or a struct or an array.
std::optional<RULE_VALUE> dp_exp_local_value_get(const std::string& cid, uint8_t dpid);

enum DP_OPER_E : uint8_t { OPER_GT = 1, OPER_GE = 2, OPER_EQ = 3, OPER_LT = 4, OPER_LE = 5 };
std::optional<DP_OPER_E> dp_oper_parse(const std::string& text);

// ["$dp3", ">", 20] of a device, or ["$mode", "==", "1"].
struct DP_EXP_S {
    std::string cid;
    uint8_t dpid = 0;
    std::string spc_str;  // "$mode", in the place of device and DP
    DP_OPER_E oper = OPER_EQ;
    RULE_VALUE operand;
    bool operator==(const DP_EXP_S&) const = default;
};

// Only numbers have an order: all else goes with "==" alone. Logs when it doesn't.
bool dp_exp_is_sound(const DP_EXP_S& exp);
// False also for a value of another kind than the operand.
bool dp_exp_compare(const DP_EXP_S& exp, const RULE_VALUE& current);
