// The Bluetooth meshes of the home, whose devices are told of on the mesh's own topic.
//
// They are fetched with each sync and at the cloud's notice, and are not stored.
// Call from any thread.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct CTRL_MESH_S {
    std::string local_key;  // a secret
    std::string pv;
    bool operator==(const CTRL_MESH_S&) const = default;
};

int rori_ctrl_mesh_init();
void ctrl_mesh_forget();  // at a reset

std::vector<std::string> ctrl_mesh_ids();
std::optional<CTRL_MESH_S> __mesh_db_get(std::string_view mesh_id);

// Both wait for the cloud: call them in a job (lanes.h).
int rori_ctrl_http_get_mesh_list();
int rori_ctrl_http_get_mesh(std::string_view mesh_id);
