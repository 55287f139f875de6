// The set of rules of a linkage type: whatever changes it comes through here, so the
// store and the rules in force stay the same.
//
// Call from any thread but the rule worker. A lock is held from the change of the
// store to the word to the worker, with their logs; parsing is done before.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "scene_linkage/rule/rule.h"

// --- one rule

// Each clearing begins a new epoch. Note it before asking the cloud: an answer from
// before a clearing may be that of a former home.
uint32_t scene_linkage_rule_epoch(int linkage_type);

// The codes by which the cloud learns whether a rule runs here.
constexpr std::string_view TAKEOVER_OK = "200";
constexpr std::string_view TAKEOVER_NOT_STORED = "F2001";
constexpr std::string_view TAKEOVER_NOT_PARSED = "F2003";
constexpr std::string_view TAKEOVER_NOT_SUPPORTED = "F2004";
constexpr std::string_view TAKEOVER_NOT_APPLIED = "F2100";

struct RULE_TAKEN_S {
    std::string_view code = TAKEOVER_OK;
    const char* step = "";  // that has failed, for the execution log
    int ret = 0;            // and its result
};

// Parses the cloud's rule, stores it in the place of the old one, and puts it in force
// unless it is disabled. After a failure neither is left. None: the epoch is over.
std::optional<RULE_TAKEN_S> scene_linkage_rule_take(int linkage_type, uint32_t epoch,
                                                    const std::string& rule_id,
                                                    const std::string& json);
void scene_linkage_rule_remove(int linkage_type, std::string_view rule_id);

// --- all rules

// Puts the stored rules in force, unless they are. One that no longer parses leaves the
// store, so the next sync brings it anew.
void scene_linkage_rule_load(int linkage_type);

// The same. True the first time, and again as long as there was no rule, unless that
// counts too.
bool scene_linkage_rule_load_first(int linkage_type, bool counts_when_empty);

// Both end the rules in force too, return when the disk has none, and work before the
// init. After the first, a load is the first one again. The second is for the end of the home.
int scene_linkage_rule_type_clear(int linkage_type);
int scene_linkage_rule_storage_clear_all();

// Stores the "rules" of the installer's message, without parsing them; a load
// puts them in force. -9: one has no id. RULE_STORAGE_FAILED: also for an unfit id.
int scene_linkage_update_from_engr(int linkage_type, uint32_t total_count, int64_t modify_time,
                                   const cJSON* message);

// --- what is stored

// "gmtModified" by id; none for a record that is no JSON, or that the disk has kept
// against our will: no rule in force belongs to it.
using RULE_TIMES = std::map<std::string, std::optional<int64_t>>;
int scene_linkage_rule_times_get(int linkage_type, RULE_TIMES& times);

struct SCENE_LINKAGE_RULE_INFO_S {
    std::string rule_id;
    std::string name;  // at most 127 bytes
    bool has_conditions = false;
    bool enabled = true;
};
using SCENE_LINKAGE_ALL_RULE_INFO_S = std::vector<SCENE_LINKAGE_RULE_INFO_S>;
int scene_linkage_rule_get_all(int linkage_type, SCENE_LINKAGE_ALL_RULE_INFO_S& rules);
