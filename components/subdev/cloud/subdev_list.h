// The cloud's list of this gateway's devices: fetched after each connect and once
// a day. Bound devices that it doesn't name are deleted.
//
// Call from any thread. Callbacks run on the temporary pool with no lock held.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>

int subdev_list_active();
// At the latest after the delay; after 3 s while no list has come yet.
void gw_subdev_sync_dev_list(uint32_t delay_ms);
// A list has come, or three attempts in a row have failed.
bool subdev_list_is_synced();

// Sees each well-formed array before the devices are checked against it.
using SUBDEV_DEV_LIST_CB = std::function<int(const cJSON* nodes)>;
int subdev_bind_reg_dev_list_cb(SUBDEV_DEV_LIST_CB take);
