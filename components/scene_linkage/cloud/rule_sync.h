// Keeps the stored rules like the cloud's, which always has the last word.
//
// The cloud tells of each change, and the rule is fetched 2 s later
// (rule_notices.cpp). Against notices that are lost, a full sync compares all modify
// times (full_sync.cpp): after the start, after each connect, and once or twice a day.
// The cloud runs a rule itself until it hears that the gateway has taken it over
// (takeover.h).
//
// All that asks the cloud takes turns on one handle of the temporary pool. Call from
// any thread; no call waits for that.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>

// 0: the init loads the stored rules as ever, but asks for no first sync.
void scene_linkage_set_init_sync_cloud(int on);
int scene_linkage_rule_sync_init();

// A full sync after the delay at the latest. -2: before the init, or no such linkage
// type. While a gateway is being restored, nothing happens.
int scene_linkage_update_from_server(int linkage_type, uint32_t delay_ms);

// The "data" of protocol 49. -9: a member is missing; -2: as above.
int scene_linkage_rule_update_notify(const cJSON* data);

// Puts the stored rules in force, in turn with the syncs.
void scene_linkage_rule_parse_later(int linkage_type);
