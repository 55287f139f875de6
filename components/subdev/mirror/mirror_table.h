// The mirroring rules of this gateway, and what they couple each DP with.
//
// A change works on a copy of the rule, writes it, and only then shows a new table
// of couplings. Changes take turns, and hold their lock over the record store, its
// log lines, and lookups of devices and groups. Readers never wait for them.
//
// A device that is unbound leaves all rules. Targets that have gone unseen, such
// as groups, are dropped a minute after the start and then once a day.
//
// Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "subdev/mirror/mirror_echo.h"

int mirror_table_init();   // loads the rules
int mirror_table_clear();  // for good when it returns; also before the init

// --- changes; the cloud gets their results as "ack"

enum MIRROR_ACK_E : int {
    MIRROR_ACK_OK = 0,
    MIRROR_ACK_BAD_MESSAGE = 1,  // also: a target is not in this gateway
    MIRROR_ACK_BAD_FORM = 2,
    MIRROR_ACK_NOT_STORED = 3,
    MIRROR_ACK_NO_SOURCE = 5,
    MIRROR_ACK_NO_RULE = 8,
    MIRROR_ACK_FAILED = 16,
};

// `rule` as in mirror_rule.h. An add merges. A delete takes the pairs that it
// names, or without any the targets, or without those the whole rule.
MIRROR_ACK_E gw_dp_sync_transfer_rule_add(const std::string& source, const cJSON* rule);
MIRROR_ACK_E gw_dp_sync_transfer_rule_del(const std::string& source, const cJSON* rule);

// Taking over the cloud's rules. Sources that one of the two calls above has named
// since `begin` stay as they are: the message may be newer than what was fetched.
// False: something is left for another time.
void mirror_table_fetch_begin();
bool mirror_table_keep_only(std::span<const std::string> sources);
// A rule that is refused, or none, deletes the old one; `result` says why.
bool mirror_table_replace(const std::string& source, const cJSON* rule, MIRROR_ACK_E& result);

// --- couplings

struct MIRROR_LINK_S {
    std::string id;      // of a device or a group
    uint16_t group = 0;  // 0: a device
    uint8_t dpid = 0;
    std::shared_ptr<MirrorEcho> echo;
};

// A DP that follows others, is followed, or both. Its `echo` is carried from table
// to table as long as it is coupled; mirror_run guards it.
struct MIRROR_POINT_S {
    std::shared_ptr<MirrorEcho> echo;
    std::vector<MIRROR_LINK_S> followers;
};
using MIRROR_POINTS = std::map<uint8_t, MIRROR_POINT_S>;                 // by DP id
using MIRROR_TABLE = std::map<std::string, MIRROR_POINTS, std::less<>>;  // by device or group

std::shared_ptr<const MIRROR_TABLE> mirror_table_get();  // never null

inline const MIRROR_POINT_S* mirror_table_find(const MIRROR_TABLE& table, std::string_view id,
                                               uint8_t dpid) {
    const auto points = table.find(id);
    if (points == table.end()) return nullptr;
    const auto point = points->second.find(dpid);
    return point == points->second.end() ? nullptr : &point->second;
}
