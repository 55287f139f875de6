// Which group of lights a remote controls. Call from any thread.
#pragma once

#include <cstdint>
#include <string_view>

// From the relation file, else from the local groups; 0 when neither knows.
// -1: the file can't be read.
int remote_grp_info_read(std::string_view dev_id, uint16_t& group_id);

// An 8-scene remote announces its group with each scene key. That is kept until
// the program ends. -2: no id; -6: it has announced none.
int remote_dimmable_scene_save_group(std::string_view dev_id, uint16_t group_id);
int remote_dimmable_scene_get_gid(std::string_view dev_id, uint16_t& group_id);
