/*
 * Reads the JSON list of a rule's actions into ACTION_S entries. actions_parse appends an entry
 * per element and read_action picks its reader from EXECUTORS by "actionExecutor"; the reader then
 * checks and copies the members that its kind needs. The first refusal ends the walk and its code
 * goes up unchanged. Entries read until then, and the half-filled one, stay in the set, so a
 * caller must not use it after a failure.
 */
#include <algorithm>
#include <string_view>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/parse_sections.h"
#include "smart_frame/dp_value.h"

namespace {

constexpr int UNKNOWN_PROPERTY = -920;

const cJSON* property_of(const cJSON* json) {
    return rule_member(json, "executorProperty", cJSON_Object);
}

int no_property(int idx, const char* kind) {
    return rule_refuse("idx:%d is %s but executorProperty is NULL", idx, kind);
}

int invalid(const char* member, int idx) {
    return rule_refuse("%s is invalid idx:%d", member, idx);
}

bool has_check(const cJSON* json) {
    return rule_member(rule_member(json, "strategyProperty", cJSON_Object), "check", cJSON_True);
}

// On failure the cid is left empty and the caller is expected to refuse the action with its own
// text.
bool read_cid(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    const auto cid = rule_entity(json, at.strict, "act");
    out.cid = cid.value_or("");
    return cid.has_value();
}

// The value is stored before it is judged, so after false `out.dpid` means nothing: 257 would
// stand there as 1. The result is taken from the int, before the narrowing.
bool read_dpid(const cJSON* object, ACTION_S& out) {
    const int dpid = json_int(object, "dpId");
    out.dpid = uint8_t(dpid);
    return dpid >= 1 && dpid <= UINT8_MAX;
}

int read_dp_issue(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    const cJSON* extra = rule_member(json, "extraProperty", cJSON_Object);
    // It takes both texts to make this a local scene; with one of them `scene` stays unset and the
    // action is an ordinary command.
    if (rule_member(extra, "gid", cJSON_String) && rule_member(extra, "sid", cJSON_String))
        out.scene = {json_string(extra, "gid"), json_string(extra, "sid")};
    if (!read_cid(json, at, out)) return invalid("entityId", at.idx);
    const cJSON* dps = property_of(json);
    if (!dps) return no_property(at.idx, "dpIssue");
    // Each key must be a DP id, for instance "1". For a local scene the keys are not looked at,
    // which is why `scene` has to be settled before this loop.
    for (const cJSON* dp = dps->child; dp && !out.scene; dp = dp->next)
        if (dp_id_parse(dp->string) == 0) return invalid("dpId", at.idx);
    // Built in the form that __dp_cmd_action_pack expects: cid "a001" with the property {"1":true}
    // gives {"cid":"a001","dps":{"1":true}}.
    out.command = R"({"cid":)" + json_quoted(out.cid) + R"(,"dps":)" + json_text(dps) + '}';
    out.check = has_check(json);
    return 0;
}

int read_rule_trigger(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    if (!rule_member(json, "entityId", cJSON_String)) return invalid("entityId", at.idx);
    out.rule_id = json_string(json, "entityId");
    return 0;
}

int read_delay(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    const cJSON* property = property_of(json);
    if (!property || !property->child)
        return rule_refuse(
            "actionExecutor AND delay is ALL missing. cannot decide the actoin type");
    const auto minutes = rule_number_text(property, "minutes");
    const auto seconds = rule_number_text(property, "seconds");
    // One of the two is enough and the other counts as 0; with neither, the action is refused
    // rather than taken as no delay.
    if (!minutes && !seconds) return rule_refuse("Cann't find delay minutes and seconds.");
    if (!minutes) PR_DEBUG("Cann't find delay minutes.");
    if (!seconds) PR_DEBUG("Cann't find delay seconds.");
    if (minutes.value_or(0) < 0 || seconds.value_or(0) < 0) return invalid("delay", at.idx);
    // Minutes "1" and seconds "30" make 90000 ms. The sum is done in 64 bits because 40000 minutes
    // are already 2400000000 ms, more than a 32-bit int holds. Negative parts were refused above,
    // each for itself, so one cannot hide behind the other.
    out.delay_ms = (int64_t{60} * minutes.value_or(0) + seconds.value_or(0)) * 1000;
    return 0;
}

int lacks(const char* text) {
    PR_ERR("%s", text);
    return RULE_NO_MEMBER;
}

int read_dp_property(const cJSON* property, DP_PROPERTY_S& out) {
    constexpr std::string_view TYPES[] = {"bool", "value", "string", "enum", "bitmap"};
    // The place in TYPES is cast to DP_PROP_TP_E below, so the list must keep the order of that
    // enum. The assertion pins "enum" and the length; a swap among the other names would still
    // compile.
    static_assert(TYPES[PROP_ENUM] == "enum" && std::size(TYPES) == PROP_BITMAP + 1);
    if (!property) return lacks("get property null");
    if (!rule_member(property, "type", cJSON_String)) return lacks("get type null");
    const auto type = std::ranges::find(TYPES, json_string(property, "type"));
    // An unknown type has a code of its own, apart from RULE_NO_MEMBER for a missing one.
    if (type == std::end(TYPES)) return UNKNOWN_PROPERTY;
    out.type = DP_PROP_TP_E(type - std::begin(TYPES));
    // An enum alone needs its list of values; for the other types "range" is not read.
    if (out.type != PROP_ENUM) return 0;

    const cJSON* range = rule_member(property, "range", cJSON_Array);
    if (!range) return lacks("get range null");
    if (!range->child) return lacks("get array size error");
    out.range = json_strings(range);
    // A list shorter than the array means that some entry did not come over as text. It is
    // refused, since a gap would shift the values behind it.
    return int(out.range.size()) == cJSON_GetArraySize(range) ? 0 : lacks("get array null");
}

int read_multi_control(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    // "dpProperty" is needed only where the action names a parent device. This relies on
    // read_action having set `parent_id` before it calls the reader.
    if (!out.parent_id.empty()) {
        const int ret =
            read_dp_property(rule_member(json, "dpProperty", cJSON_Object), out.property);
        if (ret != 0) {
            PR_ERR("parse dp property error %d", ret);
            return ret;
        }
    }
    if (!read_cid(json, at, out)) return invalid("entityId", at.idx);
    if (!read_dpid(json, out)) return invalid("dpId", at.idx);
    out.check = has_check(json);
    return 0;
}

int read_toggle(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    if (!read_cid(json, at, out)) return invalid("entityId", at.idx);
    const cJSON* property = property_of(json);
    if (!property) return no_property(at.idx, "toggle");
    // The DP is the key of the first member and its value is ignored: {"1":"x"} gives DP 1.
    // Further members are not looked at, and an empty object ends as 0, which is refused.
    out.dpid = property->child ? dp_id_parse(property->child->string) : 0;
    return out.dpid != 0 ? 0 : invalid("dpId", at.idx);
}

int read_armed_state(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    const cJSON* property = property_of(json);
    if (!property) return no_property(at.idx, "set mode");
    // Asked first, so that a missing mode is refused and not read as some number.
    if (!rule_number(property, "mode"))
        return rule_refuse("idx:%d is set mode but mode is NULL", at.idx);
    out.mode = json_int(property, "mode");
    return 0;
}

int read_dp_step(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    if (!read_cid(json, at, out)) return invalid("entityId", at.idx);
    const cJSON* property = property_of(json);
    if (!property) return no_property(at.idx, "dpstep");
    if (!read_dpid(property, out)) return invalid("dpId", at.idx);
    // All three must be numbers before json_int reads them below; how they relate to each other is
    // not checked here.
    for (const char* member : {"min", "max", "step"})
        if (!rule_number(property, member)) return invalid(member, at.idx);
    if (!rule_member(property, "type", cJSON_String)) return invalid("type", at.idx);

    const std::string direction = json_string(property, "type");
    out.step = {json_int(property, "min"), json_int(property, "max"), json_int(property, "step"),
                direction.starts_with("high")};
    // The beginning decides, so text may follow "high" or "low". Anything else is refused, though
    // `out.step` is filled by then.
    if (out.step.high || direction.starts_with("low")) return 0;
    return rule_refuse("type value is invalid:%d", at.idx);
}

int read_group_issue(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    const cJSON* command = property_of(json);
    if (!command) return no_property(at.idx, "deviceGroupDpIssue");
    if (!rule_member(command, "cid", cJSON_String) || !rule_number(command, "ctype") ||
        !rule_member(command, "dps", cJSON_Object) || !rule_member(command, "mbid", cJSON_String))
        return rule_refuse("idx:%d executorProperty data is err", at.idx);
    // The whole object is kept as text, further members included. Its cid stays inside the
    // command; `out.cid` is not set for this kind.
    out.command = json_text(command);
    return 0;
}

struct EXECUTOR_S {
    std::string_view name;
    ACTION_TYPE_E type;
    int (*read)(const cJSON* json, RULE_AT_S at, ACTION_S& out);
    // When set, a longer name matches as well: "dpStepX" would find the row "dpStep". The other
    // rows want the exact name.
    bool may_go_on = false;  // the name is only the beginning

    bool is_named(std::string_view text) const {
        return may_go_on ? text.starts_with(name) : text == name;
    }
};

// The first match wins, so a row that matches by its beginning must stand behind rows whose longer
// names start the same way.
constexpr EXECUTOR_S EXECUTORS[] = {
    {"dpIssue", ACT_DP_ISSUE, read_dp_issue},
    {"ruleTrigger", ACT_RULE_TRIGGER, read_rule_trigger},
    {"delay", ACT_DELAY, read_delay},
    {"multiContrilGroup", ACT_MULTI_CONTROL_GROUP, read_multi_control},
    {"toggle", ACT_TOGGLE, read_toggle},
    {"armedState", ACT_ARMED_STATE, read_armed_state},
    {"dpStep", ACT_DP_STEP, read_dp_step, true},
    {"deviceGroupDpIssue", ACT_DEVICE_GROUP_DP_ISSUE, read_group_issue},
};

int read_action(const cJSON* json, RULE_AT_S at, ACTION_S& out) {
    const cJSON* name = rule_member(json, "actionExecutor", cJSON_String);
    // Without a name this is no error: the entry stays in the set with its defaults, and the
    // indexes of later actions still fit their places in the JSON.
    if (!name) return 0;
    for (const EXECUTOR_S& executor : EXECUTORS) {
        if (!executor.is_named(name->valuestring)) continue;
        out.type = executor.type;
        // Must come before the reader runs, as read_multi_control decides by it.
        out.parent_id = json_string(json, "parentDevId");
        return executor.read(json, at, out);
    }
    return rule_refuse("actionExecutor is invalid %s . cannot decide the action type",
                       uni_printable(name->valuestring).c_str());
}

}  // namespace

int actions_parse(const cJSON* actions, bool strict, ACTION_SET_S& out) {
    // `actions` may not be null. An empty array is refused too, so a rule that passes has at least
    // one action.
    if (!actions->child) {
        PR_ERR("action json is not array");
        return OPRT_BAD_JSON;
    }
    PR_DEBUG("action cnt:%d", cJSON_GetArraySize(actions));
    const cJSON* json = nullptr;
    cJSON_ArrayForEach(json, actions) {
        // Taken before emplace_back, so it is the index that the new entry will have.
        const RULE_AT_S at = {int(out.size()), strict};
        if (const int ret = read_action(json, at, out.emplace_back()); ret != 0) return ret;
    }
    return 0;
}
