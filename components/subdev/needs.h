// What sub-device management calls in higher folders.
#pragma once

#include <string_view>

// Prepares the gateway's own services; see gw_mgr of the SDK.
int gw_mgr_pre_init();

// Takes the device out of all local groups and scenes.
int group_scene_del_store_by_dev(std::string_view dev_id);

// The replacement of devices; before they are loaded.
int subdev_fault_replace_init();
