// Keeps what a device reports before it is bound. `kembr` doesn't.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include "gw_cntl/dp_types.h"

// Each slot may be empty.
struct ZIGBEE_SUBDEV_DP_CACHE_OPS_S {
    std::function<int(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data,
                      uint32_t timeout)>
        raw_dp_add;
    std::function<int(std::string_view dev_id, std::span<const OBJ_DP_S> dps, uint8_t query_type)>
        obj_dp_add, obj_dp_add_nocntl;
    // SUBDEV_CACHE_STAT_E; also on "ty_z3_msg".
    std::function<int(std::string_view dev_id, uint8_t stat)> set_stat;
};
int zigbee_subdev_dp_cache_init();
const ZIGBEE_SUBDEV_DP_CACHE_OPS_S& zigbee_subdev_dp_cache_get_ops();
