// The heartbeat of generic sub-devices, under the names that the panel knows.
// Results are those of the heartbeat's manager. Call from any thread.
#pragma once

#include <cstdint>
#include <string_view>

int rori_gw_subdev_ext_init();  // the SDK's start has done the same
int rori_gw_subdev_ext_hb_cfg_set(uint32_t interval_s, uint32_t timeout_s);
int rori_gw_subdev_ext_fake_set(std::string_view dev_id, uint32_t timeout_s, bool fake_online,
                                bool fake_offline, bool query);
// Looks whether a device that counts as online really is. 0 for one that is offline.
int rori_gw_subdev_ext_fake_check(std::string_view dev_id);
