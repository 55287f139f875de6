/*
 * Turns JSON and the current value of a data point into the one kind of value that rules use, and
 * compares such values by an operator. dp_oper_parse gives the operator and rule_value_from_json
 * an operand; dp_exp_compare sets that operand against a current value, such as one from
 * dp_exp_local_value_get. Kinds are not converted into each other: both sides must hold the same
 * alternative of the variant. The OPERATORS table serves the parser and the comparison alike.
 */
#include "scene_linkage/rule/rule_value.h"

#include <algorithm>
#include <compare>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"

namespace {

struct OPERATOR_S {
    const char* text;
    DP_OPER_E oper;
    bool below, equal, above;  // whether it holds for a value that lies so to the operand
};

constexpr OPERATOR_S OPERATORS[] = {
    {">", OPER_GT, false, false, true},   //
    {">=", OPER_GE, false, true, true},   //
    {"==", OPER_EQ, false, true, false},  //
    {"<", OPER_LT, true, false, false},   //
    {"<=", OPER_LE, true, true, false},
};

}  // namespace

std::optional<RULE_VALUE> rule_value_from_json(const cJSON* json) {
    if (cJSON_IsBool(json)) return cJSON_IsTrue(json) != 0;
    // A fraction is cut off in cJSON's valueint: 20.7 becomes 20.
    if (cJSON_IsNumber(json)) return int32_t{json->valueint};
    if (cJSON_IsString(json)) return std::string(json->valuestring);
    return std::nullopt;
}

JSON_PTR rule_value_to_json(const RULE_VALUE& value) {
    if (const auto* on = std::get_if<bool>(&value)) return JSON_PTR(cJSON_CreateBool(*on));
    if (const auto* number = std::get_if<int32_t>(&value))
        return JSON_PTR(cJSON_CreateNumber(*number));
    return JSON_PTR(cJSON_CreateString(std::get<std::string>(value).c_str()));
}

std::string rule_value_shown(const RULE_VALUE& value) {
    return std::holds_alternative<std::string>(value) ? "***"
                                                      : json_text(rule_value_to_json(value));
}

std::optional<RULE_VALUE> dp_exp_local_value_get(const std::string& cid, uint8_t dpid) {
    PR_DEBUG("query local cid:%s, dpid:%d", uni_printable(cid).c_str(), dpid);
    const auto dp = get_dev_dp_cntl(cid, dpid);
    if (!dp) {
        PR_DEBUG("Don't Find, cid:%s , dpid:%d", uni_printable(cid).c_str(), dpid);
        return std::nullopt;
    }
    OBJ_DP_S now;
    if (dp->dp_desc.type != T_OBJ || get_dev_dp_value(cid, dpid, now) != 0) {
        PR_DEBUG("cid:%s dpid:%d  pv_stat is invalid", uni_printable(cid).c_str(), dpid);
        return std::nullopt;
    }
    // The comparison with 0 makes this a bool; as a bare number it would never match an operand of
    // true or false.
    if (now.type == PROP_BOOL) return dp_number(now) != 0;
    if (now.type == PROP_VALUE || now.type == PROP_BITMAP) return dp_number(now);
    if (now.type == PROP_STR) return now.value.dp_str;
    // The reported index may lie outside the schema's names; then there is no value, rather than a
    // read past the end.
    if (now.type == PROP_ENUM && now.value.dp_enum < dp->schema->names.size())
        return dp->schema->names[now.value.dp_enum];
    return std::nullopt;
}

std::optional<DP_OPER_E> dp_oper_parse(const std::string& text) {
    for (const OPERATOR_S& row : OPERATORS)
        if (text == row.text) return row.oper;
    return std::nullopt;
}

bool dp_exp_is_sound(const DP_EXP_S& exp) {
    if (exp.oper == OPER_EQ || std::holds_alternative<int32_t>(exp.operand)) return true;
    PR_ERR("condition is invalid dp_exp.tp:%d dp_exp.oper:%d", int(exp.operand.index()), exp.oper);
    return false;
}

bool dp_exp_compare(const DP_EXP_S& exp, const RULE_VALUE& current) {
    if (!dp_exp_is_sound(exp)) return false;
    if (current.index() != exp.operand.index()) {
        PR_DEBUG("type match error [%d][%d], Do Nothing", int(exp.operand.index()),
                 int(current.index()));
        return false;
    }
    // Each DP_OPER_E has its row, so the search finds one; a new operator without a row would
    // dereference the end of the table.
    const OPERATOR_S& row = *std::ranges::find(OPERATORS, exp.oper, &OPERATOR_S::oper);
    PR_DEBUG("%s %s %s", row.text, rule_value_shown(current).c_str(),
             rule_value_shown(exp.operand).c_str());
    // The kinds are equal here, so only the contents decide: a current 20 against ">=" 20 is equal
    // and holds, against ">" 20 it doesn't.
    const auto order = current <=> exp.operand;
    return order < 0 ? row.below : order > 0 ? row.above : row.equal;
}
