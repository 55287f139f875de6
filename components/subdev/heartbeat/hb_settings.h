// What the cloud and the application order about heartbeats: devices that are to
// count as online or offline, settings, and a listing for the log every 180 s.
//
// The settings only show in that listing, and no device of this gateway is ever
// marked for the check of those that seem offline; what decides is subdev_hb.h.
// Call from any thread.
#pragma once

#include <cstdint>
#include <string_view>

#include "subdev/subdev_node.h"

int ty_gw_subdev_hb_init();  // once; listens to the cloud's requests
int ty_gw_subdev_hb_config_init(uint32_t send_times, uint32_t timeout_s);

// All -1 before ty_gw_subdev_hb_config_init; -2 without an id, -6 for an unknown one.
int ty_gw_subdev_hb_stop(bool pause);
int ty_gw_subdev_hb_cfg_set(uint32_t interval_s, uint32_t timeout_s);
int ty_gw_subdev_hb_set_online_stat(std::string_view id, bool online);
int ty_gw_subdev_hb_dev_cfg_set(std::string_view id, uint32_t timeout_s, bool fake_online,
                                bool fake_offline, bool query);
int ty_gw_subdev_hb_fake_offline_check(std::string_view id);

int rori_gw_subdev_hb_stop(bool pause);  // no device is asked meanwhile

inline int ty_gw_subdev_hb_not_marked(const SUBDEV_HB_ORDER_S&) {
    return 1;
}
