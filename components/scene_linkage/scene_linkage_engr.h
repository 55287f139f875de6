// For the installer's mode, which brings the rules itself. It replaces a set so:
//
//   if (scene_linkage_engr_modify_time_cmp(type, time)) {
//       scene_linkage_engr_rule_clear(type);
//       scene_linkage_engr_update(type, count, time, message);
//       scene_linkage_engr_rule_reload(type);
//   }
//
// Of a modify time the low 32 bits count. A linkage type that there isn't is logged,
// and nothing happens. Call from any thread, after scene_linkage_init.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string_view>

inline int scene_linkage_engr_check() {  // nothing to do
    return 0;
}
inline int scene_linkage_engr_get_flag() {
    return 1;
}

// 1: the stored set has another time.
int scene_linkage_engr_modify_time_cmp(int linkage_type, int64_t modify_time);
void scene_linkage_engr_rule_clear(int linkage_type);
// Stores the "rules" of the message, unparsed; see scene_linkage_update_from_engr.
int scene_linkage_engr_update(int linkage_type, uint32_t total_count, int64_t modify_time,
                              const cJSON* message);
void scene_linkage_engr_rule_reload(int linkage_type);

// Shows the rules these "dps" as a device's report. `node_name` is its gateway, for
// the rules of the cluster.
int scene_linkage_dp_detect_cmd(std::string_view dev_id, std::string_view dps,
                                std::string_view node_name, int linkage_type);
