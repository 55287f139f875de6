// Which groups a remote controls: what it announces, and what the cloud tells it.
//
// Call from any thread, unless noted. What sends sleeps, see host_link.h.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string_view>
#include <vector>

// From the relation file, else from the local groups; 0 when neither knows.
// -1: the file can't be read.
int remote_grp_info_read(std::string_view dev_id, uint16_t& group_id);

// An 8-scene remote announces its group with each scene key. That is kept until
// the program ends. -2: no id; -6: it has announced none.
int remote_dimmable_scene_save_group(std::string_view dev_id, uint16_t group_id);
int remote_dimmable_scene_get_gid(std::string_view dev_id, uint16_t& group_id);

// --- its relations: {"nodeId":ID,"locals":[{"localId":"7","order":1}]}

int rori_z3_local_group_relation_reg();
int rori_z3_local_group_relation_handle(const cJSON* request);  // -8: not of that form
// The same, fetched from the cloud (-1: no answer), for which it waits.
int rori_z3_remote_group_relation_req(std::string_view dev_id);
// "locals" as the remote wants them. -2: more than 20.
int remote_dimmable_scene_get_group_relation(const cJSON* object, std::vector<uint8_t>& payload);
