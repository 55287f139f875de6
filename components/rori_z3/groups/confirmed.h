// Groups and scenes in the devices, with their answer awaited. Ids are decimal.
#pragma once

#include <string_view>

int rori_z3_sce_init();

int gw_adapter_grp_add(std::string_view dev_id, std::string_view grp_id);
int gw_adapter_grp_del(std::string_view dev_id, std::string_view grp_id);
int gw_adapter_grp_add_by_index(std::string_view dev_id, std::string_view grp_id);
int gw_adapter_grp_del_by_index(std::string_view dev_id, std::string_view grp_id);

int gw_adapter_sce_add(std::string_view dev_id, std::string_view grp_id, std::string_view sce_id);
int gw_adapter_sce_del(std::string_view dev_id, std::string_view grp_id, std::string_view sce_id);
// Despite its name: runs the scene on all devices.
int rori_z3_scene_del_all(std::string_view dev_id, std::string_view grp_id,
                          std::string_view sce_id);
