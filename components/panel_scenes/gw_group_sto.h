// For each sub-device, the Zigbee groups that it is in and the scenes that it holds, in the
// key-value store.
//
// Call from any thread. Results are the store's; -2 for an id that is empty or too long, -8 for
// a record that is no JSON array, and -9 for more than 64 entries.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

constexpr size_t GW_STO_ENTRIES_MAX = 64;

struct GW_GROUP_STO_S {
    std::vector<std::string> gid;  // up to 5 characters each
};

struct GW_SCENE_ID_S {
    std::string gid;
    std::string sid;  // up to 3 characters
    bool operator==(const GW_SCENE_ID_S&) const = default;
};
struct GW_SCENE_STO_S {
    std::vector<GW_SCENE_ID_S> scene;
};

int gw_group_sto_write(std::string_view dev_id, const GW_GROUP_STO_S& groups);
int gw_group_sto_read(std::string_view dev_id, GW_GROUP_STO_S& groups);
int gw_group_sto_del(std::string_view dev_id);  // -17 when the store fails
int gw_group_sto_del_all();

int gw_scene_sto_write(std::string_view dev_id, const GW_SCENE_STO_S& scenes);
int gw_scene_sto_read(std::string_view dev_id, GW_SCENE_STO_S& scenes);  // -1: an empty entry
int gw_scene_sto_del(std::string_view dev_id);
int gw_scene_sto_del_all();
