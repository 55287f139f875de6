// A mesh device joins or leaves a group.
//
// When the device has no room, up to two groups that the cloud doesn't know go
// first. An addition that has just succeeded is not sent again.
//
// Call from a thread that may wait for minutes. Actions take turns under a lock,
// and the heartbeat asks no device meanwhile.
#pragma once

#include <string_view>

constexpr int MESH_GRP_REFUSED = 1;
constexpr int MESH_GRP_NO_ANSWER = -20;

// `action` 0 adds; any other removes, without waiting for the device. Both ids are
// 1 to 4 hexadecimal digits, else -2. A send that fails gives the host's code.
int rori_gw_mesh_grp_action(int action, std::string_view dev_id, std::string_view grp_id);
