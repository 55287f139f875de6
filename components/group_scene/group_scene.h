// Local groups and scenes: who belongs to which, and what follows when one is used.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// The entry with that index among those that have the device as a member. Without
// one the outputs stay as they are, whatever the result.
int rori_iot_get_group_scene_by_dev(uint16_t& group_id, uint16_t& scene_id, size_t index,
                                    std::string_view dev_id);
// Not 0: it has no member with that index.
int rori_iot_get_one_dev_by_group_scene(uint16_t group_id, uint16_t scene_id, size_t index,
                                        std::string& dev_id);
int rori_iot_group_del(uint16_t group_id);  // with its scenes
int rori_iot_group_scene_cmd_exec(std::string_view group_id, uint16_t scene_id, uint8_t dpid);

// A group's flags: texts that its users keep there, each once. Empty also without the group.
int rori_iot_group_dev_add(uint16_t group_id, std::string_view flag);
std::vector<std::string> rori_iot_group_get_dev_list(uint16_t group_id);

// Told of each device that was added to a group. A later call replaces the callback.
using GROUP_DEV_ADD_CB = std::function<void(std::string_view group_id, std::string_view dev_id)>;
int zigbee_dev_grp_add_reg_cb(GROUP_DEV_ADD_CB tell);
