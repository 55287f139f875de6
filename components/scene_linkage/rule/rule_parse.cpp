/*
 * Parses the text of one rule, or an array of them, into an immutable SCENE_LINKAGE_S. Each
 * element passes through read_rule, which takes the id and time, stops there for a disabled rule,
 * and else lets build_rule run the section readers in order. The first result that isn't 0 ends
 * the whole parse, and the caller's output is written only after the last element. No state is
 * kept here; the names of scenes go to the registry in scene_name.h.
 */
#include "scene_linkage/rule/rule_parse.h"

#include <string_view>

#include "runtime/json_shown.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/parse_sections.h"
#include "scene_linkage/rule/rule_gateways.h"
#include "scene_linkage/rule/scene_name.h"

namespace {

// Hands `ret` back unchanged, so that a step can be logged and returned in one statement.
int logged(const char* step, int ret) {
    if (ret != 0) PR_ERR("%s error:%d", step, ret);
    return ret;
}

// The member, if it is an array with elements.
const cJSON* list_of(const cJSON* json, const char* name) {
    const cJSON* array = rule_member(json, name, cJSON_Array);
    // An empty array counts as a missing one, so a set that is created has conditions to read.
    return array && array->child ? array : nullptr;
}

// A rule of the cluster is taken over only while all its gateways are there.
template <class Element>
int check_gateways(bool strict, const std::vector<Element>& elements,
                   int (*check)(std::string_view gw_id, bool strict)) {
    // A lenient parse asks the cluster nothing here, so a stored rule can load while its gateways
    // are away.
    if (!strict) return 0;
    for (const Element& element : elements) {
        const int ret = element.parent_id.empty() ? 0 : check(element.parent_id, strict);
        if (ret == 0) continue;
        PR_ERR("check gwid [%s] error %d", uni_printable(element.parent_id).c_str(), ret);
        return ret;
    }
    return 0;
}

int read_conditions(const cJSON* json, RULE_AT_S at, SCENE_LINKAGE_S& rule) {
    // Without a numeric matchType the rule is a scene: cond_set stays empty, and "conditions" and
    // "timeCond" aren't looked at.
    if (!rule_number(json, "matchType")) {
        PR_DEBUG("scene idx:%d does not have conditions", at.idx);
        return 0;
    }
    const int match_tp = json_int(json, "matchType");
    if (match_tp < MATCH_ANY || match_tp > MATCH_EXPR) {
        PR_ERR("matchType value invalid,matchType:%d", match_tp);
        return RULE_NO_MEMBER;
    }
    if (match_tp == MATCH_EXPR && !rule_member(json, "expr", cJSON_String))
        return rule_refuse("expr is null,invalid");
    PR_DEBUG("scene idx:%d has conditions match type:%d", at.idx, match_tp);
    const cJSON* conditions = list_of(json, "conditions");
    if (!conditions) return 0;

    COND_SET_S& set = rule.cond_set.emplace();
    // Set before conditions_parse, which works by the match type and needs the expression only for
    // MATCH_EXPR.
    set.match_tp = MATCH_TP_E(match_tp);
    int ret = conditions_parse(conditions, json_string(json, "expr"), at.strict, set);
    if (ret != 0) return logged("__conditions_parse", ret);
    ret = check_gateways(at.strict, set.conditions, scene_linkage_gw_member_check);
    if (ret != 0) return logged("conditions_check_gw_id", ret);
    return scene_linkage_time_cond_parse(json, set.time_cond);
}

int read_status_conditions(const cJSON* json, RULE_AT_S at, SCENE_LINKAGE_S& rule) {
    const int match_tp = json_int(json, "subMatchType");
    // 0 means that the rule has no status conditions; 3, an expression, is refused below, though
    // "matchType" takes it.
    if (match_tp == 0) return 0;
    if (match_tp != MATCH_ANY && match_tp != MATCH_ALL) {
        PR_ERR("subMatchType value invalid,subMatchType:%d", match_tp);
        return RULE_NO_MEMBER;
    }
    PR_DEBUG("scene idx:%d has statusConditions match type:%d", at.idx, match_tp);
    const cJSON* conditions = list_of(json, "statusConditions");
    if (!conditions) return 0;

    STA_COND_SET_S& set = rule.sta_cond_set.emplace();
    set.match_tp = MATCH_TP_E(match_tp);
    if (const int ret = sta_conditions_parse(conditions, at.strict, set); ret != 0)
        return logged("sta_conditions_parse", ret);
    return logged("conditions_check_gw_id",
                  check_gateways(at.strict, set.conditions, scene_linkage_sta_cond_dev_check));
}

int read_actions(const cJSON* json, RULE_AT_S at, SCENE_LINKAGE_S& rule) {
    if (!rule_number(json, "ruleType")) PR_DEBUG("ruleType is null.");
    rule.ruleType = json_int(json, "ruleType");
    PR_DEBUG("ruleType is:%d.", rule.ruleType);
    const cJSON* actions = cJSON_GetObjectItem(json, "actions");
    if (const int ret = actions_parse(actions, at.strict, rule.action_set); ret != 0)
        return logged("__actions_parse", ret);
    const int ret = check_gateways(at.strict, rule.action_set, scene_linkage_gw_member_check);
    // The code of the failed check is only logged, by check_gateways; the caller gets
    // OPRT_BAD_JSON for whichever gateway failed.
    return logged("actions_check_gw_id", ret == 0 ? 0 : OPRT_BAD_JSON);
}

int read_precondition(const cJSON* json, RULE_AT_S, SCENE_LINKAGE_S& rule) {
    const cJSON* preconditions = cJSON_GetObjectItem(json, "preConditions");
    // An explicit null counts as no precondition; other kinds go on to pre_condition_parse, which
    // refuses what isn't an array.
    if (!preconditions || cJSON_IsNull(preconditions)) return 0;
    PR_DEBUG("Ready pre_condition_parse");
    const int ret = pre_condition_parse(preconditions, rule.pre_cond_set);
    if (ret != 0) PR_ERR("pre_condition_parse err, %d", ret);
    return ret;
}

int build_rule(const cJSON* json, RULE_AT_S at, SCENE_LINKAGE_S& rule) {
    // One signature lets the readers stand in a list, which is why read_precondition takes a
    // RULE_AT_S that it doesn't use. The order decides which error is reported when several
    // sections are bad.
    for (const auto read :
         {read_conditions, read_status_conditions, read_actions, read_precondition})
        if (const int ret = read(json, at, rule); ret != 0) return ret;
    // An id of 20 bytes passes, one of 21 is refused. This comes after the sections, so their
    // errors are reported first.
    if (rule.id.size() > RULE_ID_LEN) {
        PR_ERR("rule_id %s %d is to long.", uni_printable(rule.id).c_str(), int(RULE_ID_LEN));
        return OPRT_MALLOC_FAILED;
    }
    PR_DEBUG("create scene-linkage success.rule_id:%s", uni_printable(rule.id).c_str());
    PR_DEBUG("idx:%d scene id:%s", at.idx, uni_printable(rule.id).c_str());
    if (rule.cond_set) scene_linkage_cond_set_dump(*rule.cond_set);
    scene_linkage_action_set_dump(rule.action_set);
    return 0;
}

void add_scene_name(const std::string& name, const SCENE_LINKAGE_S& rule) {
    // Names are for scenes only, since a rule with conditions is started by those. A name that is
    // refused doesn't fail the rule.
    if (rule.cond_set || scene_linkage_name_check(name) != 0) return;
    if (scene_linkage_name_add(rule.linkage_type, name, rule.id) != 0) return;
    PR_DEBUG("rule add name:%s id:%s", uni_printable(name).c_str(), uni_printable(rule.id).c_str());
}

int read_rule(const cJSON* json, RULE_AT_S at, int linkage_type, bool add_name,
              PARSED_RULE_S& out) {
    const bool has_actions = rule_member(json, "actions", cJSON_Array);
    if (!has_actions || !rule_member(json, "id", cJSON_String)) {
        PR_ERR("ty_cJSON_GetObjectItem error,str:%s", has_actions ? "id" : "actions");
        return RULE_NO_MEMBER;
    }
    // Replaces what an earlier element left in `out`. A disabled rule returns with just these, so
    // the caller learns its id and time while `rule` stays null.
    out = {json_string(json, "id"), rule_modify_time(json), nullptr};
    const std::string name = json_string(json, "name");
    // Only a literal false disables: without the member, or with 0 or "false", the rule is
    // enabled.
    if (rule_member(json, "enabled", cJSON_False)) {
        if (name.empty())
            PR_DEBUG("rule is false.");
        else
            PR_DEBUG("rule name:%s is false.", uni_printable(name).c_str());
        return 0;
    }

    const auto rule = std::make_shared<SCENE_LINKAGE_S>();
    rule->id = out.id;
    rule->gmtModified = out.gmtModified;
    rule->linkage_type = linkage_type;
    if (const int ret = build_rule(json, at, *rule); ret != 0) return ret;
    // Has to follow build_rule, because only a filled cond_set tells a rule from a scene.
    if (add_name || scene_linkage_oneclick_get_name_enable_get()) add_scene_name(name, *rule);
    // From here on the rule is shared as const; a failure above drops it with its half filled
    // sections.
    out.rule = rule;
    return 0;
}

void dump_condition(const CONDITION_S& cond, int idx) {
    const DP_EXP_S& exp = cond.dp_exp;
    // A timer gets no line here; time_point_parse logs the point as it reads it.
    if (cond.trig_tp == TRIG_TP_DP_REPORT)
        PR_DEBUG("cond-idx:%d is <dp> devid:%s dpid:%d", idx, uni_printable(exp.cid).c_str(),
                 exp.dpid);
    else if (cond.trig_tp != TRIG_TP_TIMER)
        PR_DEBUG("cond-idx:%d is <dp_exp> s:<%s> i:<%s> %d:%d:%d %s", idx,
                 cond.strategy == STRATEGY_REPEAT ? "repeat" : "edge",
                 uni_printable(cond.watches_dp() ? exp.cid : exp.spc_str).c_str(), exp.dpid,
                 exp.oper, int(exp.operand.index()), rule_value_shown(exp.operand).c_str());
}

void dump_action(const ACTION_S& act, int idx) {
    const std::string cid = uni_printable(act.cid);
    switch (act.type) {
        case ACT_NONE:
            break;
        case ACT_DP_ISSUE:
            if (act.scene)
                PR_DEBUG("act idx:%d is <dpIssue>. cmd: gid:%s, sid:%s.", idx,
                         uni_printable(act.scene->gid).c_str(),
                         uni_printable(act.scene->sid).c_str());
            PR_DEBUG("act idx:%d is <dpIssue>. cmd:%s", idx, json_shown(act.command).c_str());
            break;
        case ACT_RULE_TRIGGER:
            PR_DEBUG("act idx:%d is <ruleTrigger>. ruleID:%s", idx,
                     uni_printable(act.rule_id).c_str());
            break;
        case ACT_DELAY:
            PR_DEBUG("act idx:%d is <delay>. delay:%lldms", idx, (long long)act.delay_ms);
            break;
        case ACT_MULTI_CONTROL_GROUP:
            PR_DEBUG("act idx:%d is <mutil>. cid:%s dpid:%d.", idx, cid.c_str(), act.dpid);
            break;
        case ACT_TOGGLE:
            PR_DEBUG("act idx:%d is <toggle>. cid:%s dpid:%d.", idx, cid.c_str(), act.dpid);
            break;
        case ACT_ARMED_STATE:
            PR_DEBUG("act idx:%d is <securemode>,mode:%d", idx, act.mode);
            break;
        case ACT_DP_STEP:
            PR_DEBUG("act idx:%d is <dpStep>. cid:%s dpid:%d.", idx, cid.c_str(), act.dpid);
            break;
        case ACT_DEVICE_GROUP_DP_ISSUE:
            PR_DEBUG("act idx:%d is <group>. dp_cmd:%s .", idx, json_shown(act.command).c_str());
    }
}

}  // namespace

int scene_linkage_parse_rule(const std::string& text, int linkage_type, bool add_name,
                             RULE_FROM_E from, PARSED_RULE_S& out) {
    if (!linkage_type_is_valid(linkage_type)) return OPRT_INVALID_PARM;
    PR_DEBUG("__scene_linkage_parse_and_add_2_mag rule_type:%d %s", linkage_type,
             json_shown(text).c_str());
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("ty_cJSON_Parse error,string:%s", json_shown(text).c_str());
        return OPRT_BAD_JSON;
    }
    // For an array the walk starts at its first element, null if it is empty. A single object at
    // the root has no `next`, so the loop below runs once for it.
    const cJSON* json = cJSON_IsArray(root.get()) ? root->child : root.get();
    if (!json) return rule_refuse("no array size,string:%s", uni_printable(text).c_str());

    PR_DEBUG("scene num:%d", json == root.get() ? 1 : cJSON_GetArraySize(root.get()));

    PARSED_RULE_S parsed;
    // A cluster rule from the cloud is strict; one from the store, or one of this gateway's own,
    // isn't.
    const bool strict = from == RULE_FROM_E::cloud && linkage_type == LINKAGE_CLUSTER;
    // Of three rules the third is handed out, but an error in any of them returns before `out` is
    // touched.
    for (RULE_AT_S at = {0, strict}; json; json = json->next, ++at.idx)
        if (const int ret = read_rule(json, at, linkage_type, add_name, parsed); ret != 0)
            return ret;
    out = std::move(parsed);
    return 0;
}

int64_t rule_modify_time(const cJSON* rule) {
    const auto time = rule_number(rule, "gmtModified");
    if (!time) PR_DEBUG("no gmtModified in rule");
    return time.value_or(0);
}

void scene_linkage_cond_set_dump(const COND_SET_S& set) {
    // Indexed by MATCH_TP_E, which counts from 1, so the empty entry keeps the others in step.
    constexpr const char* MATCHES[] = {"", "OR", "AND", "User_Defined"};
    // Leaves before the loop, which would make printable copies of the ids for nothing.
    if (!tal_log_wanted(LOG_LEVEL_DEBUG)) return;
    PR_DEBUG("conditions is %s", MATCHES[set.match_tp]);
    scene_linkage_exep_dump(set.exep);
    for (size_t i = 0; i < set.conditions.size(); ++i) dump_condition(set.conditions[i], int(i));
}

void scene_linkage_action_set_dump(const ACTION_SET_S& set) {
    if (!tal_log_wanted(LOG_LEVEL_DEBUG)) return;
    for (size_t i = 0; i < set.size(); ++i) dump_action(set[i], int(i));
}
