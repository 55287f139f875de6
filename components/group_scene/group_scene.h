// Local groups and scenes: who belongs to which, and what follows when one is used.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The entry with that index among those that have the device as a member. Without
// one the outputs stay as they are, whatever the result.
int rori_iot_get_group_scene_by_dev(uint16_t& group_id, uint16_t& scene_id, size_t index,
                                    std::string_view dev_id);
// Not 0: it has no member with that index.
int rori_iot_get_one_dev_by_group_scene(uint16_t group_id, uint16_t scene_id, size_t index,
                                        std::string& dev_id);
int rori_iot_group_scene_cmd_exec(std::string_view group_id, uint16_t scene_id, uint8_t dpid);
