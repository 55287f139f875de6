// The part of gw_dp_sync.h for this gateway's own devices: values from the
// cloud's copy of their state, and from the devices themselves. And what both
// parts of the sync share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

#include "runtime/gw_thread_pool.h"

int gw_dp_sync_cloud_init(GW_THRD_POOL_HDL pool);
int gw_dp_sync_cloud_add(std::string_view dev_id, uint8_t dpid);
void gw_dp_sync_cloud_fill(std::string_view dev_id);

// The DPs that are wanted of a device, in the order of the requests.
using DP_SYNC_IDS = std::vector<uint8_t>;
constexpr size_t DP_SYNC_IDS_MAX = 32;
inline bool dp_sync_ids_add(DP_SYNC_IDS& dps, uint8_t dpid) {
    if (std::ranges::find(dps, dpid) != dps.end()) return true;
    if (dps.size() >= DP_SYNC_IDS_MAX) return false;
    dps.push_back(dpid);
    return true;
}

constexpr size_t DP_SYNC_DEVICES_MAX = 8;  // asked for at once
constexpr int64_t DP_SYNC_SOON_MS = 2000;
constexpr int64_t DP_SYNC_LATER_MS = 30'000;  // when nothing moves
