/*
 * Reads a rule's conditions and status conditions from JSON. Both lists go through read_each,
 * which limits their length and appends the entries. A condition finds its row in TRIGGERS by
 * "entityType" or "condType", and the row's reader fills in the rest; a status condition can only
 * be a DP comparison. conditions_parse reads the combining expression last, because it needs the
 * number of conditions, and it expects `match_tp` to be set in the set it is given.
 */
#include <algorithm>
#include <string_view>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/parse_sections.h"
#include "smart_frame/dp_value.h"

namespace {

constexpr int CONDITIONS_MAX = 255;
constexpr std::string_view DP_PREFIX = "$dp";

// --- what conditions and status conditions share

int read_types(const cJSON* json, int idx, int& cond_type, int& entity_type) {
    // Both numbers are demanded, even where just one of them will decide.
    if (!rule_number(json, "condType")) return rule_refuse("condType  is invalid. idx:%d", idx);
    if (!rule_number(json, "entityType"))
        return rule_refuse("entitytype_node  is invalid. idx:%d", idx);
    cond_type = json_int(json, "condType");
    entity_type = json_int(json, "entityType");
    return 0;
}

int read_device(const cJSON* json, RULE_AT_S at, DP_EXP_S& out) {
    const auto cid = rule_entity(json, at.strict, "cond");
    if (!cid) return rule_refuse("nodeId is invalid. idx:%d", at.idx);
    out.cid = *cid;
    return 0;
}

// "expr":[[SUBJECT]] or [[SUBJECT, OPERATOR, OPERAND]], as `size` asks.
int read_expr(const cJSON* json, int idx, int size, std::string& subject, DP_EXP_S& out) {
    const cJSON* expr = rule_member(json, "expr", cJSON_Array);
    if (!expr) return rule_refuse("expr array type invalid.idx:%d", idx);
    if (!cJSON_IsArray(expr->child))
        return rule_refuse("expr array type inside invalid.idx:%d", idx);
    // Only the first inner array is read, and it must have exactly the asked size. The steps along
    // `child` and `next` below depend on this: with size 3 there surely are a second and a third
    // item.
    if (const int found = cJSON_GetArraySize(expr->child); found != size)
        return rule_refuse("expr array count invalid.idx:%d size:%d", idx, found);
    const cJSON* first = expr->child->child;
    if (!cJSON_IsString(first)) return rule_refuse("expr item 0 is invalid");
    subject = first->valuestring;
    if (size == 1) return 0;

    const std::string text = cJSON_IsString(first->next) ? first->next->valuestring : "";
    const auto oper = dp_oper_parse(text);
    if (!oper)
        return rule_refuse("operate str invalid. idx:%d %s", idx, uni_printable(text).c_str());
    out.oper = *oper;
    // An operand that gives no value is stored as false; the condition is not refused for it.
    out.operand = rule_value_from_json(first->next->next).value_or(false);
    return 0;
}

int read_dp(const cJSON* json, RULE_AT_S at, int size, DP_EXP_S& out) {
    std::string subject;
    if (const int ret = read_device(json, at, out); ret != 0) return ret;
    if (const int ret = read_expr(json, at.idx, size, subject, out); ret != 0) return ret;
    // "$dp12" gives DP 12. Without the prefix `dpid` keeps its starting value, which must be 0 for
    // the test below to refuse the subject.
    if (subject.starts_with(DP_PREFIX)) out.dpid = dp_id_parse(subject.substr(DP_PREFIX.size()));
    if (out.dpid != 0) return 0;
    return rule_refuse("dp exp parse fail. dp is invalid.%s", uni_printable(subject).c_str());
}

// --- the trigger types

const cJSON* extra_of(const cJSON* json) {
    return rule_member(json, "extraInfo", cJSON_Object);
}

int read_dp_exp(const cJSON* json, RULE_AT_S at, CONDITION_S& out) {
    // The strategy is optional: without "extraInfo", or with another number than 1, the flag is
    // off.
    out.is_cond_only_judge = json_int(extra_of(json), "condStrategy") == 1;
    if (out.is_cond_only_judge) PR_DEBUG("cond_only_judge");
    return read_dp(json, at, 3, out.dp_exp);
}

int read_dp_report(const cJSON* json, RULE_AT_S at, CONDITION_S& out) {
    // Size 1, as a report has a subject but nothing to compare it with; operator and operand keep
    // their defaults.
    return read_dp(json, at, 1, out.dp_exp);
}

int read_presence(const cJSON* json, RULE_AT_S at, CONDITION_S& out) {
    const cJSON* extra = extra_of(json);
    if (!extra) return rule_refuse("extraInfo is invalid. idx:%d", at.idx);
    // Only an explicit false is refused; a condition without this member goes on.
    if (rule_member(extra, "isNewPIR", cJSON_False))
        return rule_refuse("isNewPIR is false. idx:%d", at.idx);

    const bool is_window = out.trig_tp == TRIG_TP_PIR_WINDOW;
    // "timeWindow" is taken as it stands, "delayTime" is multiplied by 60: "5" gives 300. A
    // missing one becomes -1 or -60 and so falls to the same test as a negative one. The choice
    // needs `trig_tp`, which read_condition has set by now.
    out.duration_s = is_window ? json_int(extra, "timeWindow", -1)
                               : int64_t{60} * rule_number_text(extra, "delayTime").value_or(-1);
    if (out.duration_s < 0)
        return rule_refuse("%s is invalid. idx:%d", is_window ? "timeWindow" : "delayTime", at.idx);
    return read_dp(json, at, 3, out.dp_exp);
}

int read_timer(const cJSON* json, RULE_AT_S at, CONDITION_S& out) {
    return time_point_parse(rule_member(json, "expr", cJSON_Array), at.idx, out.time);
}

int read_special(const cJSON* json, RULE_AT_S at, CONDITION_S& out) {
    // The subject is kept as text in `spc_str`; neither a device nor a DP id is read.
    return read_expr(json, at.idx, 3, out.dp_exp.spc_str, out.dp_exp);
}

struct TRIGGER_S {
    TRIG_TP_E trig_tp;
    std::optional<int> entity_type;  // selects it, whatever "condType" says
    // Says that "trigger" must be there. Rows without it leave `strategy` at its default.
    bool has_strategy;
    int (*read)(const cJSON* json, RULE_AT_S at, CONDITION_S& out);
};

constexpr TRIGGER_S TRIGGERS[] = {
    {TRIG_TP_DP_EXP, {}, true, read_dp_exp},         //
    {TRIG_TP_DP_REPORT, {}, false, read_dp_report},  //
    {TRIG_TP_PIR_WINDOW, 13, true, read_presence},   //
    {TRIG_TP_PIR_NONE, 7, true, read_presence},      //
    {TRIG_TP_TIMER, 6, false, read_timer},           //
    {TRIG_TP_SPECIAL, 12, true, read_special},
};

// The first pass looks at the entity type alone, so it overrides "condType": 6 selects the timer
// whatever the other number is. An empty `entity_type` equals no number, hence the DP rows are
// found only in the second pass. There "condType" is compared with TRIG_TP_E directly, so the
// values of that enum are part of the JSON format.
const TRIGGER_S* find_trigger(int cond_type, int entity_type) {
    for (const TRIGGER_S& row : TRIGGERS)
        if (row.entity_type == entity_type) return &row;
    for (const TRIGGER_S& row : TRIGGERS)
        if (row.trig_tp == cond_type) return &row;
    return nullptr;
}

int read_condition(const cJSON* json, RULE_AT_S at, CONDITION_S& out) {
    int cond_type = 0;
    int entity_type = 0;
    if (const int ret = read_types(json, at.idx, cond_type, entity_type); ret != 0) return ret;
    const TRIGGER_S* trigger = find_trigger(cond_type, entity_type);
    if (!trigger) return rule_refuse("condType is invalid. idx:%d condType:%d", at.idx, cond_type);
    PR_DEBUG("condtype:%d  entitytype:%d -->> trig_tp:%d", cond_type, entity_type,
             trigger->trig_tp);

    out.trig_tp = trigger->trig_tp;
    out.skip_check = json_int(extra_of(json), "skipCheck");
    out.parent_id = json_string(json, "parentDevId");
    if (trigger->has_strategy) {
        const auto strategy = rule_number(json, "trigger");
        if (!strategy)
            return rule_refuse("strategy is invalid. idx:%d, don't find trigger", at.idx);
        // 1 repeats; every other number is taken as edge, without a refusal.
        out.strategy = *strategy == 1 ? STRATEGY_REPEAT : STRATEGY_EDGE;
    }
    // Comes last, since a reader may depend on the fields set above.
    return trigger->read(json, at, out);
}

int read_status_condition(const cJSON* json, RULE_AT_S at, STA_CONDITION_S& out) {
    int cond_type = 0;
    int entity_type = 0;
    if (const int ret = read_types(json, at.idx, cond_type, entity_type); ret != 0) return ret;
    // "entityType" had to be present but has no influence here.
    if (cond_type != TRIG_TP_DP_EXP) return rule_refuse("condtype:%d not support ", cond_type);
    out.parent_id = json_string(json, "parentDevId");
    if (const int ret = read_dp(json, at, 3, out.dp_exp); ret != 0) return ret;
    PR_DEBUG("sta cond-idx:%d is <dp_exp> id:<%s> %d:%d:%d", at.idx,
             uni_printable(out.dp_exp.cid).c_str(), out.dp_exp.dpid, out.dp_exp.oper,
             int(out.dp_exp.operand.index()));
    return 0;
}

// The length is tested before an entry is added, so a list of 256 leaves `out` untouched. After a
// later refusal the entries read so far remain, the failed one among them. An empty list is
// accepted.
template <class Condition>
int read_each(const cJSON* array, bool strict, int (*read)(const cJSON*, RULE_AT_S, Condition&),
              std::vector<Condition>& out) {
    const int count = cJSON_GetArraySize(array);
    if (count > CONDITIONS_MAX) return rule_refuse("too many conditions:%d", count);
    const cJSON* json = nullptr;
    cJSON_ArrayForEach(json, array) {
        const RULE_AT_S at = {int(out.size()), strict};
        if (const int ret = read(json, at, out.emplace_back()); ret != 0) return ret;
    }
    return 0;
}

}  // namespace

int conditions_parse(const cJSON* conditions, const std::string& expr, bool strict,
                     COND_SET_S& out) {
    PR_DEBUG("conditions cnt:%d", cJSON_GetArraySize(conditions));
    if (const int ret = read_each(conditions, strict, read_condition, out.conditions); ret != 0)
        return ret;
    // Noted once here, so that users of the set need not search the conditions for a timer.
    out.has_timer = std::ranges::count(out.conditions, TRIG_TP_TIMER, &CONDITION_S::trig_tp) > 0;
    // For the other ways of matching `expr` is not even looked at, so a bad text there does no
    // harm to the rule.
    if (out.match_tp != MATCH_EXPR) return 0;
    // With two conditions "c1 || c3" is refused, which keeps the indexes in the tree within the
    // list. Conditions must not be removed or reordered afterwards, or the tree would point at
    // others.
    const int ret = scene_linkage_exep_parse(expr, out.conditions.size(), out.exep);
    if (ret != 0) PR_ERR("__cond_exep_parse error:%d", ret);
    return ret;
}

int sta_conditions_parse(const cJSON* conditions, bool strict, STA_COND_SET_S& out) {
    PR_DEBUG("sta conditions cnt:%d", cJSON_GetArraySize(conditions));
    return read_each(conditions, strict, read_status_condition, out.conditions);
}
