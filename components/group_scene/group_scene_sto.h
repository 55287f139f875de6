// The gateway's table of groups and scenes, in memory and in its three files.
//
// "grp_sce_save_file" and "grp_sce_save_bak_file" hold it in turn; the one byte of
// "grp_sce_flag_file" says which is current, 0 or 1. A save replaces the other file
// and then the flag, so a power cut leaves the old table or the new one. An empty
// table is two empty files. Backups copy all three by name.
//
// Call from any thread. The table loads at its first use; after that only saving
// and clearing wait for the disk, and they log meanwhile.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "group_scene/group_scene_table.h"

constexpr char EVENT_GROUP_SCENE_STO[] = "grp.sce.sto";  // the files have changed; no data

// The first folder counts. Until then it is that of the key-value store.
void group_scene_set_sto_path(std::string_view folder);
std::string group_scene_get_sto_path();

// Saves now what has changed. After a failure the save stays due.
int group_scene_save_check();

// --- for the other files of this folder

// Both callbacks run under the table's lock: memory only. `change` says whether it
// has changed anything. -1: there is no folder yet.
void group_scene_sto_look(const std::function<void(const GRP_SCE_LIST&)>& look);
int group_scene_sto_change(const std::function<bool(GRP_SCE_LIST&)>& change);

// A copy of an entry's members, see grp_sce_list_find; none without the entry.
std::vector<GRP_SCE_MEMBER_S> group_scene_sto_members(uint16_t group,
                                                      std::optional<uint16_t> scene = {});

// While a thread holds one, what it changes is not saved before the end, and then once.
class GrpSceGather final {
    inline static thread_local int held = 0;

public:
    GrpSceGather() { ++held; }
    ~GrpSceGather();
    GrpSceGather(const GrpSceGather&) = delete;
    GrpSceGather& operator=(const GrpSceGather&) = delete;

    static bool is_held() { return held > 0; }
};

// When group_scene_save_check is to be called. group_scene_query_wake tells of news.
std::optional<int64_t> group_scene_sto_due_ms();

int group_scene_sto_clear();
