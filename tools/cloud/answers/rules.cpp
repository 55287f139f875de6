// The home's automation rules. This cloud keeps them and never runs one.
#include <algorithm>
#include <fstream>

#include "tools/cloud/cloud_answers.h"

namespace {

constexpr int OF_ONE_GATEWAY = 1;

// The rules that a request is about.
struct SCOPE_S {
    CLOUD_HOME_S& home;
    const CLOUD_GATEWAY_S& gw;
    const cJSON* body;

    bool has(const CLOUD_RULE_S& rule) const {
        if (rule.linkage_type != json_int(body, "linkageType")) return false;
        if (rule.linkage_type == OF_ONE_GATEWAY) return rule.gw == gw.dev_id;
        const CLOUD_GATEWAY_S* owner = cloud_find_gateway(home, rule.gw);
        return owner && owner->home == gw.home;
    }

    CLOUD_RULE_S* find(const std::string& id) const {
        const auto found = home.rules.find(id);
        return found != home.rules.end() && has(found->second) ? &found->second : nullptr;
    }

    // A word about an older version of the rule doesn't count.
    void take_over(const cJSON* entry, const std::string& code) const {
        CLOUD_RULE_S* rule = find(json_string(entry, "ruleId"));
        if (!rule || double(rule->modified) != json_number(entry, "gmtModified")) return;
        rule->code = code;
        rule->taker = gw.dev_id;
    }
};

CLOUD_ANSWER_S on_list(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const JSON_PTR list(cJSON_CreateArray());
    for (const auto& [id, rule] : home.rules) {
        if (!SCOPE_S{home, gw, call.body}.has(rule)) continue;
        cJSON* entry = cJSON_CreateObject();
        cJSON_AddItemToArray(list.get(), entry);
        cJSON_AddStringToObject(entry, "ruleId", id.c_str());
        cJSON_AddNumberToObject(entry, "gmtModified", double(rule.modified));
    }
    return cloud_result(list);
}

CLOUD_ANSWER_S on_detail(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const JSON_PTR rules(cJSON_CreateArray());
    for (const std::string& id : json_strings(cJSON_GetObjectItem(call.body, "ruleIds")))
        if (const CLOUD_RULE_S* rule = SCOPE_S{home, gw, call.body}.find(id))
            cJSON_AddItemToArray(rules.get(), cJSON_Parse(rule->json.c_str()));
    return cloud_result(rules);
}

CLOUD_ANSWER_S on_single(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const cJSON* result = cJSON_GetObjectItem(call.body, "result");
    SCOPE_S{home, gw, call.body}.take_over(result, json_string(result, "code"));
    return cloud_says_true(home, gw, call);
}

CLOUD_ANSWER_S on_all(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const SCOPE_S scope = {home, gw, call.body};
    // A member of a cluster has none of the rules that its master runs.
    for (auto& [id, rule] : home.rules)
        if (scope.has(rule) && rule.code == CLOUD_RULE_TAKEN && rule.taker == gw.dev_id)
            rule.code.clear();
    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, cJSON_GetObjectItem(call.body, "successList"))
        scope.take_over(entry, CLOUD_RULE_TAKEN);
    return cloud_says_true(home, gw, call);
}

// What an installer has set up, once the gateway has brought its devices along.
CLOUD_ANSWER_S on_site(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    std::ofstream(call.dir + "/site-" + gw.dev_id + ".json") << json_text(call.body);
    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, cJSON_GetObjectItem(call.body, "rules")) {
        const JSON_PTR rule(cJSON_Duplicate(entry, true));
        if (!json_string(entry, "id").empty())
            cloud_rule_keep(home, rule.get(), {gw.dev_id, OF_ONE_GATEWAY}, call.now_s);
    }
    return {"true", "", CLOUD_RULE_NOTICE, R"({"noticeType":6,"linkageType":1})"};
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    cJSON_AddNumberToObject(root, "rulesModified", double(home.rules_modified));
    cJSON* rules = cJSON_AddObjectToObject(root, "rules");
    for (const auto& [id, rule] : home.rules) {
        cJSON* entry = cJSON_AddObjectToObject(rules, id.c_str());
        cJSON_AddStringToObject(entry, "gw", rule.gw.c_str());
        cJSON_AddNumberToObject(entry, "linkageType", rule.linkage_type);
        cJSON_AddStringToObject(entry, "code", rule.code.c_str());
        cJSON_AddStringToObject(entry, "taker", rule.taker.c_str());
        cJSON_AddNumberToObject(entry, "created", double(rule.created));
        cJSON_AddBoolToObject(entry, "hidden", rule.hidden);
        json_add(entry, "rule", rule.json);
    }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    home.rules_modified = int64_t(json_number(root, "rulesModified"));
    const cJSON* rules = cJSON_GetObjectItem(root, "rules");
    for (const cJSON* entry = cJSON_IsObject(rules) ? rules->child : nullptr; entry;
         entry = entry->next) {
        const cJSON* rule = cJSON_GetObjectItem(entry, "rule");
        home.rules[entry->string] = {json_string(entry, "gw"),
                                     json_int(entry, "linkageType"),
                                     int64_t(json_number(rule, "gmtModified")),
                                     json_text(rule),
                                     json_string(entry, "code"),
                                     int64_t(json_number(entry, "created")),
                                     cJSON_IsTrue(cJSON_GetObjectItem(entry, "hidden")) != 0,
                                     json_string(entry, "taker")};
    }
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.construction.config.upload", on_site},
    {"rori.device.linkage.ability", cloud_says_true},
    {"rori.device.linkage.rule.list", on_list},
    {"rori.device.linkage.rule.detail", on_detail},
    {"rori.device.linkage.rule.takeover.single", on_single},
    {"rori.device.linkage.rule.takeover.all", on_all},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_RULES = {.apis = APIS, .save = save, .load = load};

void cloud_rule_keep(CLOUD_HOME_S& home, cJSON* tree, CLOUD_RULE_S rule, int64_t now_s) {
    const std::string id = json_string(tree, "id");
    rule.modified = home.rules_modified = std::max(home.rules_modified + 1, now_s * 1000);
    cJSON_DeleteItemFromObject(tree, "gmtModified");
    cJSON_AddNumberToObject(tree, "gmtModified", double(rule.modified));
    rule.json = json_text(tree);
    const auto old = home.rules.find(id);
    rule.created = old != home.rules.end() ? old->second.created : rule.modified;
    rule.hidden = old != home.rules.end() && old->second.hidden;
    home.rules[id] = std::move(rule);
}
