// Private to the parser: its sections, and the readers that they share.
//
// A section gives 0 or the parser's result, logs why, and may leave its output half
// filled. `strict`: a gateway must be a member of the cluster.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "runtime/json_ptr.h"
#include "scene_linkage/rule/rule.h"

// An element of an array.
struct RULE_AT_S {
    int idx;  // its place there, for the log
    bool strict;
};

// parse_conditions.cpp. The match type is set before; `expr` serves MATCH_EXPR.
int conditions_parse(const cJSON* conditions, const std::string& expr, bool strict,
                     COND_SET_S& out);
int sta_conditions_parse(const cJSON* conditions, bool strict, STA_COND_SET_S& out);

// parse_times.cpp
int time_point_parse(const cJSON* expr, int idx, TIME_POINT_S& out);
int scene_linkage_time_cond_parse(const cJSON* rule, std::optional<TIME_COND_S>& out);
int pre_condition_parse(const cJSON* preconditions, std::optional<PRE_COND_SET_S>& out);

// parse_actions.cpp
int actions_parse(const cJSON* actions, bool strict, ACTION_SET_S& out);

// parse_readers.cpp

// Logs an error, and gives -1.
[[gnu::format(printf, 1, 2)]] int rule_refuse(const char* format, ...);

// The member, if it is of that kind (cJSON_Array, ...); else null.
const cJSON* rule_member(const cJSON* object, const char* name, int kind);
// A member that is a number, or a text that begins with one.
std::optional<int64_t> rule_number(const cJSON* object, const char* name);
std::optional<int32_t> rule_number_text(const cJSON* object, const char* name);

// The device that a condition ("cond") or an action ("act") means: its "nodeId",
// unless that is empty or its "entityId" is a gateway.
std::optional<std::string> rule_entity(const cJSON* element, bool strict, const char* what);
