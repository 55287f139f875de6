// Status conditions: values that must hold when a rule is about to run.
//
// This gateway's devices are looked up in the engine at that moment. For those of
// other gateways a cache keeps what they last reported, or answered when asked. A
// value that is not known doesn't hold, and is asked for when its rule comes.
//
// All but the first two calls belong to the rule worker.
#pragma once

#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "scene_linkage/rule/rule.h"

int scene_linkage_rule_sta_cond_init();
// Takes another gateway's answer, {"cid":...,"dps":{...}}.
void scene_linkage_sta_cond_sync_rsp(std::string_view gw_id, std::string_view json);

void scene_linkage_sta_cond_set_add(const STA_COND_SET_S& set, int linkage_type);
void scene_linkage_sta_cond_set_del(const STA_COND_SET_S& set, int linkage_type);
// Whether some status condition needs the device's reports.
bool scene_linkage_sta_cond_dev_used(const std::string& gw_id, const std::string& dev_id,
                                     int linkage_type);
void scene_linkage_sta_cond_dp_report(const std::string& gw_id, const std::string& dev_id,
                                      const cJSON* dps);

// `index` becomes that of the first one that holds, where any will do; else -1.
bool sta_conditions_check(const STA_COND_SET_S& set, int& index);
