// Data for devices that can't take it now: kept in order, handed over when they
// can, dropped when it has waited too long.
//
// A device has one cache for each type, from SUBDEV_CACHE_OPEN until it is
// delivered, dropped or expired. Call from any thread. Items are delivered on a
// temporary thread, 100 ms apart, with no lock held.
#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

constexpr uint8_t SUBDEV_CACHE_TYPE_MAX = 4;

struct SUBDEV_CACHE_PARAM_S {
    uint8_t max_devices = 0;  // no cache opens while so many are, of any type
    uint8_t max_items = 0;
    uint16_t timeout_s = 0;  // from the opening
};
// `added_ms`: by plat_now_ms.
using SUBDEV_CACHE_CB = std::function<void(std::string_view dev_id, std::span<const uint8_t> key,
                                           const std::any& data, int64_t added_ms)>;

int gw_subdev_data_cache_init();  // later calls do nothing
void gw_subdev_data_cache_reg_cb(uint8_t type, const SUBDEV_CACHE_PARAM_S& param,
                                 SUBDEV_CACHE_CB deliver);

enum SUBDEV_CACHE_STAT_E : uint8_t {
    SUBDEV_CACHE_OPEN = 0,
    SUBDEV_CACHE_DELIVER = 1,
    SUBDEV_CACHE_DROP = 2,
};
// Always 0; what can't be done is left.
int gw_subdev_data_cache_set_stat(uint8_t type, std::string_view dev_id, SUBDEV_CACHE_STAT_E stat);

// The key may be empty, the data not (-2). -1: no cache is open, or it is full.
int gw_subdev_data_cache_add(uint8_t type, std::string_view dev_id, std::span<const uint8_t> key,
                             std::any data);
