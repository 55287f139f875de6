// The rules in force, as other threads reach them. Each call leaves its work to the
// rule worker, which does all in the order of the calls.
//
// -2: before the init, no rule, or no such linkage type; else the queue's error.
// This file also defines secne_linkage_parse_alarm of home_security/needs.h.
#pragma once

#include <string_view>
#include <vector>

#include "scene_linkage/rule/rule.h"

int scene_linkage_rule_exe_init();
bool scene_linkage_rule_exe_is_init();

// In the place of a rule with that id. What both ask for keeps its state, and what is running
// is called off, see waits.h. A rule of the other linkage type with that id leaves its store too.
int scene_linkage_rule_update_single(SCENE_LINKAGE_PTR rule, int linkage_type);
int scene_linkage_rule_update_all(std::vector<SCENE_LINKAGE_PTR> rules, int linkage_type);
int scene_linkage_rule_delete_single(std::string_view rule_id, int linkage_type);
int scene_linkage_rule_delete_all(int linkage_type);
// All that was called off too: the devices go to another home.
int scene_linkage_rule_drop_waits();

// A report that has passed the filter, see dp_detect.h.
int scene_linkage_rule_dp_detect(std::string_view dev_id, std::string_view dps,
                                 std::string_view node_id, int linkage_type, bool is_query);

// Runs a scene, or a rule whose conditions hold. 0 says only that the worker has it;
// all failures go to the execution log.
int scene_linkage_rule_scene_execute(std::string_view rule_id);
