// The cloud's five requests about rules. Each waits for the answer, and none is
// repeated here. `cloud_type` is the linkage type as the cloud counts it, from 1.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"

// What rules this gateway can run.
int scene_linkage_http_ability_report(JSON_PTR& result);

// [{"ruleId":...,"gmtModified":...}]
int scene_linkage_http_rule_list_get(int cloud_type, JSON_PTR& result);
// An array of the rules that the cloud still knows.
int scene_linkage_http_rule_detail_get(std::span<const std::string> rule_ids, int cloud_type,
                                       JSON_PTR& result);

// `code` is one of run/rule_set.h, or empty.
int scene_linkage_http_rule_takeover_single(const std::string& rule_id, int64_t modify_time,
                                            int cloud_type, std::string_view code);
int http_gw_linakge_sig_rule_takeover_success(const std::string& rule_id, int64_t modify_time,
                                              int cloud_type);
// The lists are like the cloud's own. One of them may be null; else -2.
int scene_linkage_http_rule_takeover_all(int cloud_type, JSON_PTR success_list, JSON_PTR fail_list);
JSON_PTR scene_linkage_list_entry(const std::string& rule_id, int64_t modify_time);
