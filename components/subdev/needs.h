// What sub-device management calls in higher folders.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

// Prepares the gateway's own services; see gw_mgr of the SDK.
int gw_mgr_pre_init();

// Takes the device out of all local groups and scenes.
int group_scene_del_store_by_dev(std::string_view dev_id);

// The replacement of devices; before they are loaded.
int subdev_fault_replace_init();

// The LAN service.
int lan_pro_cntl_register_cb(uint32_t, std::function<int(const std::string&, std::string&)>);
int lan_pro_cntl_ext_report(std::string_view json);
