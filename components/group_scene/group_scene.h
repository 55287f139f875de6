// Local groups and scenes: who belongs to which, and what follows when one is used.
//
// The devices themselves know their groups and scenes, so one radio frame switches
// them all. The gateway keeps a table of it, to ask the members afterwards what
// they did. The table has an entry for each group (scene 0) and for each of its
// scenes, in the order of their making.
//
// Call from any thread, also before the start: the table loads at its first use.
// No lookup waits for the disk. A change is saved within 100 ms, and events are
// published with no lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// --- start and reset

int group_scene_serve_init(std::string_view storage_path);  // later calls do nothing
// Forgets all groups and scenes, on disk and in memory, and what was to be asked.
int group_scene_data_clear();

// --- members
//
// Ids as text are decimal digits of a 16-bit number, else the result is -2. With
// `hex`, the group of a mesh device is hexadecimal.

int group_add_store(std::string_view group_id, bool hex, std::string_view dev_id);
// From the group and from all its scenes, as the device itself does.
int group_scene_del_store(std::string_view group_id, bool hex, std::string_view dev_id);
int group_scene_del_store_by_dev(std::string_view dev_id);  // from all groups
int rori_iot_group_del(uint16_t group_id);                  // with its scenes; no event

// A scene is made in two steps: each DP that a device is to keep is noted, then the
// device is stored with them, which takes the notes away. -1: there are none.
int group_scene_query_list_reset(std::string_view dev_id, uint8_t dpid);
int scene_add_store(std::string_view group_id, std::string_view scene_id, std::string_view dev_id);

// --- lookups; -2: the table is empty

int rori_iot_group_scene_exist(uint16_t group_id, uint16_t scene_id);  // -6: no such entry
// The entry with that index among those that have the device as a member. Without
// one the outputs stay as they are, whatever the result.
int rori_iot_get_group_scene_by_dev(uint16_t& group_id, uint16_t& scene_id, size_t index,
                                    std::string_view dev_id);
// -6: no such entry; -1: it has no member with that index.
int rori_iot_get_one_dev_by_group_scene(uint16_t group_id, uint16_t scene_id, size_t index,
                                        std::string& dev_id);
// The member that a command to the group is to name. Empty: there is none.
std::string rori_iot_group_receiver(uint16_t group_id);

// A device has used the group or the scene: its members will be asked.
int rori_iot_group_scene_cmd_exec(std::string_view group_id, uint16_t scene_id, uint8_t dpid);

// A group's flags: texts that its users keep there, each once. Empty also without the group.
int rori_iot_group_dev_add(uint16_t group_id, std::string_view flag);
std::vector<std::string> rori_iot_group_get_dev_list(uint16_t group_id);

// --- events

constexpr char EVENT_GROUP_DEL[] = "grpdel";  // an entry has lost its last member
struct GROUP_DEL_EVENT_S {
    const char* group_id;  // decimal
};

constexpr char EVENT_GROUP_DEV_ADD[] = "sub.grpadd";  // the table has the member already
struct GROUP_DEV_ADD_EVENT_S {
    const char* group_id;
    const char* dev_id;
};

// Told of each device that was added to a group. A later call replaces the callback.
using GROUP_DEV_ADD_CB = std::function<void(std::string_view group_id, std::string_view dev_id)>;
int zigbee_dev_grp_add_reg_cb(GROUP_DEV_ADD_CB tell);
