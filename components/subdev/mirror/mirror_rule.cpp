#include "subdev/mirror/mirror_rule.h"

#include <algorithm>

#include "gw_cntl/dp_types.h"
#include "runtime/json_ptr.h"
#include "runtime/number_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr std::string_view GROUP_PREFIX = "gid_";

template <class T>
void add_once(std::vector<T>& set, const T& element) {
    if (std::ranges::find(set, element) == set.end()) set.push_back(element);
}

bool is_within(const cJSON* item, int min, int max) {
    return cJSON_IsNumber(item) && item->valuedouble >= min && item->valuedouble <= max;
}

std::optional<std::string> read_id(const char* text) {
    const std::string_view id = text ? text : "";
    if (const uint16_t group = mirror_group_of(id); group != 0 && id.size() <= DEV_ID_LEN)
        return mirror_group_id(group);
    if (!id.empty() && id.size() <= DEV_ID_LEN && !id.starts_with(GROUP_PREFIX))
        return std::string(id);
    PR_ERR("dev_mapping_node is null.");
    return std::nullopt;
}

std::optional<DP_SYNC_PAIR_S> read_pair(const cJSON* pairs, const cJSON* position) {
    const cJSON* pair =
        is_within(position, 0, INT32_MAX) ? cJSON_GetArrayItem(pairs, position->valueint) : nullptr;
    if (!pair) {
        PR_ERR("item is null.");
        return std::nullopt;
    }
    const cJSON* from = cJSON_GetObjectItem(pair, "from");
    const cJSON* to = cJSON_GetObjectItem(pair, "to");
    const cJSON* type = cJSON_GetObjectItem(pair, "type");
    if (!is_within(from, 1, UINT8_MAX) || !is_within(to, 1, UINT8_MAX) || !cJSON_IsNumber(type)) {
        PR_ERR("dev_dp_node parse error, skip rule");
        return std::nullopt;
    }
    return DP_SYNC_PAIR_S{uint8_t(from->valueint), uint8_t(to->valueint),
                          is_within(type, 0, UINT8_MAX) ? uint8_t(type->valueint) : DP_SYNC_BOTH};
}

const cJSON* positions_of(const cJSON* mapping, const std::string& id) {
    for (const cJSON* member = mapping->child; member; member = member->next)
        if (read_id(member->string) == id) return member;
    return nullptr;
}

MIRROR_TARGETS::iterator find(MIRROR_TARGETS& targets, const std::string& id) {
    return std::ranges::find(targets, id, &DP_SYNC_RULE_TARGET_S::id);
}

bool is_missing(MIRROR_TARGETS& targets, const std::string& id) {
    if (find(targets, id) != targets.end()) return false;
    PR_ERR("%s not in rule_js.", uni_printable(id).c_str());
    return true;
}

}  // namespace

std::string mirror_group_id(uint16_t group) {
    return std::string(GROUP_PREFIX) + std::to_string(group);
}

uint16_t mirror_group_of(std::string_view target_id) {
    if (!target_id.starts_with(GROUP_PREFIX)) return 0;
    return mirror_group_parse(target_id.substr(GROUP_PREFIX.size()));
}

uint16_t mirror_group_parse(std::string_view digits) {
    return number_of_text<uint16_t>(digits).value_or(0);
}

std::optional<std::vector<std::string>> mirror_target_ids_read(const cJSON* rule) {
    const cJSON* listed = cJSON_GetObjectItem(rule, "toResId");
    if (!cJSON_IsArray(listed)) {
        PR_ERR("to_dev_list parse error, skip rule");
        return std::nullopt;
    }
    std::vector<std::string> ids;
    for (const cJSON* item = listed->child; item; item = item->next) {
        const std::optional<std::string> id = read_id(cJSON_GetStringValue(item));
        if (!id) return std::nullopt;
        add_once(ids, *id);
    }
    return ids;
}

bool mirror_counts_agree(const cJSON* rule) {
    const int targets = cJSON_GetArraySize(cJSON_GetObjectItem(rule, "toResId"));
    if (targets == cJSON_GetArraySize(cJSON_GetObjectItem(rule, "devMapping"))) return true;
    PR_ERR("to_dev_id nums:%d not equal dev_mapping.", targets);
    return false;
}

std::optional<MIRROR_TARGETS> mirror_targets_read(const cJSON* rule) {
    const auto ids = mirror_target_ids_read(rule);
    const cJSON* pairs = cJSON_GetObjectItem(rule, "dpMapping");
    const cJSON* mapping = cJSON_GetObjectItem(rule, "devMapping");
    if (!cJSON_IsArray(pairs)) PR_ERR("dp_mapping_array parse error, skip rule");
    if (!cJSON_IsObject(mapping)) PR_ERR("dev mapping parse error, skip rule");
    if (!ids || !cJSON_IsArray(pairs) || !cJSON_IsObject(mapping) || !mirror_counts_agree(rule))
        return std::nullopt;

    // With a target that is named twice, "devMapping" would have room for a stranger.
    const bool are_distinct = int(ids->size()) == cJSON_GetArraySize(mapping);
    MIRROR_TARGETS targets;
    for (const std::string& id : *ids) {
        const cJSON* positions = positions_of(mapping, id);
        if (!are_distinct || !cJSON_IsArray(positions)) {
            PR_ERR("dev_map_index_array is not array, skip rule");
            return std::nullopt;
        }
        targets.push_back({id, {}});
        for (const cJSON* position = positions->child; position; position = position->next) {
            const std::optional<DP_SYNC_PAIR_S> pair = read_pair(pairs, position);
            if (!pair) return std::nullopt;
            add_once(targets.back().pairs, *pair);
        }
    }
    return targets;
}

std::string mirror_rule_print(const DP_SYNC_RULE_S& rule) {
    const JSON_PTR root(cJSON_CreateObject());
    cJSON* ids = cJSON_AddArrayToObject(root.get(), "toResId");
    cJSON* pairs = cJSON_AddArrayToObject(root.get(), "dpMapping");
    cJSON* mapping = cJSON_AddObjectToObject(root.get(), "devMapping");
    cJSON_AddStringToObject(root.get(), "index", rule.source.c_str());

    std::vector<DP_SYNC_PAIR_S> distinct;
    for (const DP_SYNC_RULE_TARGET_S& target : rule.targets) {
        cJSON_AddItemToArray(ids, cJSON_CreateString(target.id.c_str()));
        cJSON* positions = cJSON_AddArrayToObject(mapping, target.id.c_str());
        for (const DP_SYNC_PAIR_S& pair : target.pairs) {
            add_once(distinct, pair);
            const auto position = std::ranges::find(distinct, pair) - distinct.begin();
            cJSON_AddItemToArray(positions, cJSON_CreateNumber(double(position)));
        }
    }
    for (const DP_SYNC_PAIR_S& pair : distinct) {
        cJSON* printed = cJSON_CreateObject();
        cJSON_AddItemToArray(pairs, printed);
        cJSON_AddNumberToObject(printed, "from", pair.from);
        cJSON_AddNumberToObject(printed, "to", pair.to);
        cJSON_AddNumberToObject(printed, "type", pair.type);
    }
    return json_text(root);
}

void mirror_rule_add(DP_SYNC_RULE_S& rule, const MIRROR_TARGETS& targets) {
    for (const DP_SYNC_RULE_TARGET_S& target : targets) {
        const auto known = find(rule.targets, target.id);
        if (known != rule.targets.end())
            for (const DP_SYNC_PAIR_S& pair : target.pairs) add_once(known->pairs, pair);
        else if (!target.pairs.empty())
            rule.targets.push_back(target);
    }
}

bool mirror_rule_remove_pairs(DP_SYNC_RULE_S& rule, const MIRROR_TARGETS& targets) {
    for (const DP_SYNC_RULE_TARGET_S& target : targets) {
        if (is_missing(rule.targets, target.id)) return false;
        const auto known = find(rule.targets, target.id);
        for (const DP_SYNC_PAIR_S& pair : target.pairs) std::erase(known->pairs, pair);
        if (known->pairs.empty()) rule.targets.erase(known);
    }
    return true;
}

bool mirror_rule_remove_targets(DP_SYNC_RULE_S& rule, std::span<const std::string> ids) {
    for (const std::string& id : ids) {
        if (is_missing(rule.targets, id)) return false;
        rule.targets.erase(find(rule.targets, id));
    }
    return true;
}
