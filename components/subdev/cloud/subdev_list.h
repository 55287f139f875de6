// The cloud's list of this gateway's devices: fetched after each connect and once
// a day. Bound devices that it doesn't name are deleted.
//
// Call from any thread. Callbacks run on the temporary pool with no lock held.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "runtime/json_ptr.h"

int subdev_list_active();
// At the latest after the delay; after 3 s while no list has come yet.
void gw_subdev_sync_dev_list(uint32_t delay_ms);
// A list has come, or three attempts in a row have failed.
bool subdev_list_is_synced();

struct SUBDEV_LISTED_S {
    std::string id;
    int type = -1;  // only a gateway with a mesh is told
};
using SUBDEV_LISTED = std::vector<SUBDEV_LISTED_S>;
// One request, for which it waits; `nodes` is the array as it came. It fails unless
// every entry is well formed: what can't be read must cost no device.
int subdev_list_fetch(SUBDEV_LISTED& listed, JSON_PTR& nodes);

// Sees each well-formed array before the devices are checked against it.
using SUBDEV_DEV_LIST_CB = std::function<int(const cJSON* nodes)>;
int subdev_bind_reg_dev_list_cb(SUBDEV_DEV_LIST_CB take);
