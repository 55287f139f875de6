// The table of groups and scenes as a value, its text, and the ids in it.
//
//   [{"grp":7,"sce":1,"dev_list":[{"dev":"a001","dpid":[1,3]}],"flag":["LGT_LL"]}]
//
// No entry is without members. The functions lock nothing and, but for those that
// read texts, log nothing; the gateway's own table is in group_scene_sto.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct GRP_SCE_MEMBER_S {
    std::string dev_id;
    std::vector<uint8_t> dpids;  // what its scene keeps; {0} in a group's plain entry
};

struct GRP_SCE_ENTRY_S {
    uint16_t group = 0;
    uint16_t scene = 0;  // 0: the plain entry of the group
    std::vector<GRP_SCE_MEMBER_S> members = {};
    std::vector<std::string> flags = {};  // those of a group's first entry count

    bool has(std::string_view dev_id) const;
};

using GRP_SCE_LIST = std::vector<GRP_SCE_ENTRY_S>;

// --- finding; null: none. Without a scene: the group's first entry.

const GRP_SCE_ENTRY_S* grp_sce_list_find(const GRP_SCE_LIST& list, uint16_t group,
                                         std::optional<uint16_t> scene = {});

// --- changing; true: the table differs now

bool grp_sce_list_add(GRP_SCE_LIST& list, uint16_t group, uint16_t scene, std::string_view dev_id,
                      uint8_t dpid);
bool grp_sce_list_add_flag(GRP_SCE_LIST& list, uint16_t group, std::string_view flag);
// From all entries of the group, or of all groups. `emptied` gets the group of each
// entry that went with it.
bool grp_sce_list_del_dev(GRP_SCE_LIST& list, std::optional<uint16_t> group,
                          std::string_view dev_id, std::vector<uint16_t>& emptied);
bool grp_sce_list_del_grp(GRP_SCE_LIST& list, uint16_t group);

// --- texts

std::string grp_sce_list_print(const GRP_SCE_LIST& list);
// None: no JSON array. Entries and members that are malformed are left out.
std::optional<GRP_SCE_LIST> grp_sce_list_parse(const std::string& text);

// Digits only, of a number that fits.
std::optional<uint16_t> grp_sce_id_parse(std::string_view text, int base = 10);
// The same in that device's way: mesh groups are hexadecimal.
std::optional<uint16_t> grp_sce_group_parse(std::string_view text, std::string_view dev_id);

// --- the scene tmp table: the DPs of scenes that are not stored yet. From any thread.

void scene_tmp_add(std::string_view dev_id, uint8_t dpid);
std::vector<uint8_t> scene_tmp_take(std::string_view dev_id);
void scene_tmp_clear();
