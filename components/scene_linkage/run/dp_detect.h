// The filter in front of the rules. Every report of the gateway comes by here, and
// only one with a DP that some rule watches goes on to the rule worker.
//
// `node_name` is the device's gateway. It counts only for the rules of the cluster.
// Call from any thread; nothing here waits for the worker. -2: before the init, or no
// such linkage type.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw_cntl/dp_types.h"

int scene_linkage_dp_detect_init();

int scene_linkage_dp_add(std::string_view node_name, std::string_view dev_id, uint8_t dpid,
                         int linkage_type);
// All DPs of the device.
int scene_linkage_dp_del_id(std::string_view node_name, std::string_view dev_id, int linkage_type);
// Adds the DP of a condition, and has the cluster bring the device's reports here.
void scene_linkage_dp_watch(std::string_view parent_id, std::string_view dev_id, uint8_t dpid,
                            int linkage_type);

// Whether any rule waits for reports of this device, of whatever gateway.
bool scene_linkage_dp_is_watched(std::string_view dev_id);

// `dps` is the report's object, such as {"1":true}; -8 when it is no JSON.
// `is_query`: it answers a question, so nothing has happened.
int scene_linkage_dp_detect_match(std::string_view dev_id, std::string_view dps,
                                  std::string_view node_name, int linkage_type, bool is_query);

// The engine's hook. Whether anybody heard the report makes no difference.
int scene_linkage_dp_rept_post_cb(int result, const SF_DP_REPT_S& report);

// In seconds, as the cloud is told.
constexpr int scene_linkage_dp_detect_get_offline_delay() {
    return 180;
}
