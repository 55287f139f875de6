// A mirroring rule: which DPs of one device are coupled with which of others.
//
//   {"toResId":["b","gid_10010"],"dpMapping":[{"from":1,"to":1,"type":2}],
//    "devMapping":{"b":[0],"gid_10010":[0]},"index":"a"}
//
// "devMapping" gives each target the positions of its pairs in "dpMapping". The
// cloud and the store use the same text; "index", the source, is only stored.
//
// Pure functions. Each logs why it refuses.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Any other type means both ways.
constexpr uint8_t DP_SYNC_FORWARD = 0;
constexpr uint8_t DP_SYNC_BACKWARD = 1;
constexpr uint8_t DP_SYNC_BOTH = 2;

struct DP_SYNC_PAIR_S {
    uint8_t from = 0;  // a DP of the source
    uint8_t to = 0;    // a DP of the target
    uint8_t type = DP_SYNC_BOTH;
    bool operator==(const DP_SYNC_PAIR_S&) const = default;
};

struct DP_SYNC_RULE_TARGET_S {
    std::string id;  // of a device, or as mirror_group_id gives it
    std::vector<DP_SYNC_PAIR_S> pairs;
    bool operator==(const DP_SYNC_RULE_TARGET_S&) const = default;
};
using MIRROR_TARGETS = std::vector<DP_SYNC_RULE_TARGET_S>;

struct DP_SYNC_RULE_S {
    std::string source;
    MIRROR_TARGETS targets = {};
};

std::string mirror_group_id(uint16_t group);           // "gid_10010"
uint16_t mirror_group_of(std::string_view target_id);  // 0: a device
uint16_t mirror_group_parse(std::string_view digits);  // 0: not 1 to 65535

// All or nothing. A group's id comes without leading zeros.
std::optional<MIRROR_TARGETS> mirror_targets_read(const cJSON* rule);
std::optional<std::vector<std::string>> mirror_target_ids_read(const cJSON* rule);  // "toResId"
// Whether "devMapping" has as many members as there are targets.
bool mirror_counts_agree(const cJSON* rule);

// Each distinct pair once, numbered in the order of its first use.
std::string mirror_rule_print(const DP_SYNC_RULE_S& rule);

// A target lives as long as it has a pair.
void mirror_rule_add(DP_SYNC_RULE_S& rule, const MIRROR_TARGETS& targets);
// False: the rule lacks one of the targets, and is left half changed.
bool mirror_rule_remove_pairs(DP_SYNC_RULE_S& rule, const MIRROR_TARGETS& targets);
bool mirror_rule_remove_targets(DP_SYNC_RULE_S& rule, std::span<const std::string> ids);
