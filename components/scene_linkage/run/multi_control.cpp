/*
 * Carries a value from the member that reported it to the others, whose DPs may differ in type.
 * `multi_value_set` turns the report into the type of the group and keeps it in the rule's
 * `group_value`; `multi_command` later turns that into the type of one member. Enums travel as
 * their place in the range, not by name. So the value has to be set before the commands are made,
 * and a value that doesn't fit ends the way with an empty result.
 */
#include "scene_linkage/run/multi_control.h"

#include <algorithm>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/rule_dp_commands.h"
#include "smart_frame/dp_model.h"

namespace {

bool is_member(const ACTION_S& action) {
    return action.type == ACT_MULTI_CONTROL_GROUP;
}

std::optional<DP_PROPERTY_S> own_property(const std::string& cid, uint8_t dpid) {
    if (const auto dp = get_dev_dp_cntl(cid, dpid))
        return DP_PROPERTY_S{dp->dp_desc.prop_tp, dp->schema->names};
    PR_ERR("get dp info error, cid:%s, dp:%d.", uni_printable(cid).c_str(), dpid);
    return std::nullopt;
}

// The engine doesn't know other gateways' devices, so the rule describes them.
std::optional<DP_PROPERTY_S> property_of(const ACTION_S& member) {
    if (!member.parent_id.empty()) return member.property;
    return own_property(member.cid, member.dpid);
}

// A rule of this gateway asks the engine about the member. In others the member may belong to
// another gateway, so its action is looked up by `cid` for the description.
std::optional<DP_PROPERTY_S> source_of(const SCENE_LINKAGE_S& rule, const DP_EXP_S& member) {
    if (rule.linkage_type == LINKAGE_OWN) return own_property(member.cid, member.dpid);
    const auto action = std::ranges::find(rule.action_set, member.cid, &ACTION_S::cid);
    if (action != rule.action_set.end()) return property_of(*action);
    PR_ERR("dp [%s] not found.", uni_printable(member.cid).c_str());
    return std::nullopt;
}

// The group's value is of the type of its first member, of those that are still there.
std::optional<DP_PROPERTY_S> group_property(const ACTION_SET_S& members) {
    for (const ACTION_S& member : members)
        if (const auto property = is_member(member) ? property_of(member) : std::nullopt)
            return property;
    return std::nullopt;
}

// Members may call their states by different names, so an enum counts by its place.
std::optional<RULE_VALUE> read_reported(const DP_PROPERTY_S& source, const cJSON* dp) {
    if (source.type != PROP_ENUM) return rule_value_from_json(dp);
    const char* name = cJSON_IsString(dp) ? dp->valuestring : nullptr;
    const auto found = name ? std::ranges::find(source.range, name) : source.range.end();
    // The place counts from 0: "on" in {"off","on"} gives 1.
    if (found != source.range.end()) return int32_t(found - source.range.begin());
    PR_ERR("dp enum value[%s] invalid", json_text(dp).c_str());
    return std::nullopt;
}

// As a bool, a number or a text, whichever a DP of that type holds.
std::optional<RULE_VALUE> convert(const RULE_VALUE& value, DP_PROP_TP_E type) {
    const bool is_text = std::holds_alternative<std::string>(value);
    if (type > PROP_BITMAP || is_text != (type == PROP_STR)) {
        PR_ERR("Multi invaild err.type:%d", type);
        return std::nullopt;
    }
    if (is_text) return value;
    const auto* on = std::get_if<bool>(&value);
    // A bool counts as 0 or 1, and any number but 0 is true. So place 2 of an enum becomes true in
    // a bool group, and another enum member then gets its place 1.
    const int32_t number = on ? *on : std::get<int32_t>(value);
    if (type == PROP_BOOL) return number != 0;
    return number;
}

std::optional<RULE_VALUE> value_for(const RULE_VALUE& group, const DP_PROPERTY_S& member) {
    if (std::holds_alternative<std::string>(group)) return group;
    const auto value = convert(group, member.type);
    if (!value || member.type != PROP_ENUM) return value;
    // A negative number becomes a huge one here, so the one comparison below refuses it as well as
    // a place beyond the range.
    const auto place = size_t(std::get<int32_t>(*value));
    if (place < member.range.size()) return member.range[place];
    PR_ERR("Multi error prop_tp:%d.", member.type);
    return std::nullopt;
}

}  // namespace

bool multi_check_same(const ACTION_SET_S& actions, const ACTION_SET_S*& first) {
    if (!first) {
        // Only the address is kept, so these actions must outlive the caller's pass over the
        // rules.
        first = &actions;
        return true;
    }
    const auto is_same = [](const ACTION_S& a, const ACTION_S& b) {
        return is_member(a) && is_member(b) && a.cid == b.cid && a.dpid == b.dpid;
    };
    if (std::ranges::find_first_of(actions, *first, is_same) == actions.end()) return true;
    PR_DEBUG("check the same multi, don't handle");
    return false;
}

bool multi_value_set(RULE_EXE_S& exe, const DP_EXP_S& member, const cJSON* dp, bool is_news) {
    const ACTION_SET_S& actions = exe.rule->action_set;
    // The first action speaks for the whole rule; the set must not be empty.
    if (!is_member(actions.front())) return true;
    const auto source = source_of(*exe.rule, member);
    const auto reported = source ? read_reported(*source, dp) : std::nullopt;
    const auto group = reported ? group_property(actions) : std::nullopt;
    const auto value = group ? convert(*reported, group->type) : std::nullopt;
    if (!value) return false;
    // The comparison is made after the conversion, so an echo is recognized even if that member
    // names or types its state differently. Before the first value `group_value` is empty, and any
    // news counts as a change. Old news leaves it untouched.
    if (!is_news || value == exe.group_value) {
        PR_DEBUG("multi is same.");
        return false;
    }
    exe.group_value = value;
    return true;
}

JSON_PTR multi_command(const RULE_EXE_S& exe, const ACTION_S& member) {
    if (!is_member(member)) {
        PR_ERR("multi action have other ac_tp:%d.", member.type);
        return nullptr;
    }
    const auto property = property_of(member);
    if (!property) return nullptr;
    // A group that has had no report yet is switched off: false becomes 0 for a number and the
    // first state for an enum. A text member can't take it and gets no command.
    const RULE_VALUE group = exe.group_value.value_or(false);
    PR_DEBUG("mutli: cid:%s, dpid:%d, dp_type:%d, com_type:%d.", uni_printable(member.cid).c_str(),
             member.dpid, property->type, int(group.index()));
    const auto value = value_for(group, *property);
    return value ? scene_linkage_dp_cmd(member.cid, member.dpid, *value) : nullptr;
}
