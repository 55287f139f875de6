// From the cloud's JSON to a rule.
//
//   {"id":"hall","gmtModified":1750000000000,"matchType":1,
//    "conditions":[{"condType":1,"entityType":1,"nodeId":"a001","trigger":0,
//                   "expr":[["$dp1","==",true]]}],
//    "actions":[{"actionExecutor":"dpIssue","nodeId":"a002","executorProperty":{"1":true}}]}
//
// A member of the wrong kind counts as missing. Call from any thread.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/json_ptr.h"
#include "scene_linkage/rule/rule.h"

// Nothing to do: the parser asks the cluster itself.
inline int scene_linkage_rule_parse_init() {
    return 0;
}

struct PARSED_RULE_S {
    std::string id;
    int64_t gmtModified = 0;
    SCENE_LINKAGE_PTR rule;  // null: it is disabled
};

// The gateways in the cloud's rule for the cluster must be members of it now. A stored one
// may name any that was.
enum class RULE_FROM_E { cloud, store };

// `text` is a rule, or an array of them of which the last is handed out. A scene's
// name is registered (scene_name.h) with `add_name` or once the application is ready.
//
// -8 no JSON, or no action; -9 "id" or "actions" missing, or no such match type;
// -3 the id is too long; -4 nothing that the gateways here can do; mostly -1.
int scene_linkage_parse_rule(const std::string& text, int linkage_type, bool add_name,
                             RULE_FROM_E from, PARSED_RULE_S& out);

int64_t rule_modify_time(const cJSON* rule);  // "gmtModified"; 0 without one

// To the log, at debug level.
void scene_linkage_cond_set_dump(const COND_SET_S& set);
void scene_linkage_action_set_dump(const ACTION_SET_S& set);
