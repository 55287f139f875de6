/*
 * Checks two small containers at their limits and on bad input. The group and scene stores keep
 * JSON under "grp-" and "scene-" keys in one common store, which the test also reads and spoils
 * directly. The two-level map is checked by its sizes and by a walk over its entries.
 */
#include <gmock/gmock.h>

#include "panel_scenes/gw_group_sto.h"
#include "panel_scenes/two_level_map.h"
#include "storage/rori_ws_db.h"
#include "temp_dir.h"

namespace {

std::string stored(const char* key) {
    std::string text;
    return wd_common_read(key, text) == 0 ? text : "none";
}

TEST(GroupStore, KeepsGroupsAndScenesApart) {
    const TempDir dir;
    ASSERT_EQ(ws_db_init(dir.path()), 0);
    // 64 entries pass, while 65 groups below are refused.
    const GW_SCENE_STO_S full = {std::vector<GW_SCENE_ID_S>(64, {"65535", "255"})};
    ASSERT_EQ(gw_group_sto_write("a", {{"7", "10010"}}), 0);
    ASSERT_EQ(gw_group_sto_write("b", {}), 0);
    ASSERT_EQ(gw_scene_sto_write("a", {{{"7", "1"}, {"7", "2"}}}), 0);
    ASSERT_EQ(gw_scene_sto_write("b", full), 0);
    EXPECT_EQ(stored("grp-a") + stored("grp-b"), with_nul(R"(["7","10010"])") + with_nul("[]"));
    EXPECT_EQ(stored("scene-a"), with_nul(R"([{"7":"1"},{"7":"2"}])"));
    EXPECT_EQ(gw_group_sto_write("a", {std::vector<std::string>(65, "7")}), -9);
    // Six characters are one more than "10010" has. Both refused writes leave the earlier groups
    // in place, as the next read shows.
    EXPECT_EQ(gw_group_sto_write("a", {{"100100"}}), -2);

    GW_GROUP_STO_S groups;
    GW_SCENE_STO_S scenes;
    EXPECT_EQ(gw_group_sto_read("a", groups), 0);
    EXPECT_THAT(groups.gid, testing::ElementsAre("7", "10010"));
    EXPECT_EQ(gw_scene_sto_read("b", scenes), 0);
    EXPECT_EQ(scenes.scene, full.scene);
    // "[0" and 64 times ",0" make 65 entries. They are no scene objects either, yet -9 comes back,
    // so the count is checked first.
    std::string too_many = "[0";
    for (int i = 0; i < 64; ++i) too_many += ",0";
    for (const auto& [text, ret] :
         {std::pair<std::string, int>("[{", -8), {"[{}]", -1}, {too_many + ']', -9}}) {
        wd_common_write("scene-c", text);
        EXPECT_EQ(gw_scene_sto_read("c", scenes), ret) << text;
    }

    // Begins with "grp" but not with "grp-", so deleting the groups has to spare it.
    wd_common_write("grp_sce_list", "others");
    EXPECT_EQ(gw_group_sto_del_all(), 0);
    EXPECT_EQ(gw_scene_sto_del("a"), 0);
    EXPECT_EQ(stored("grp-a") + stored("scene-a") + stored("grp_sce_list"), "nonenoneothers");
    EXPECT_EQ(gw_scene_sto_read("b", scenes), 0);
}

TEST(TwoLevelMap, AddsReplacesAndWalks) {
    auto map = two_level_nesting_map_create<int>();
    size_t size = 9;
    EXPECT_EQ(two_level_nesting_map_get_sec_level_size(map, "a", size), -6);
    EXPECT_EQ(size, 0u);
    int value = 0;
    // The values run from 1 to 5, so the second "ax" replaces 1 with 3.
    for (const char* keys : {"ax", "ay", "ax", "bx", "cx"})
        two_level_nesting_map_add_sec_level_node(map, {keys[0]}, {keys[1]}, ++value);
    two_level_nesting_map_del_sec_level_node(map, "a", "y");
    two_level_nesting_map_del_sec_level_node(map, "d", "y");
    // Adding a key that exists empties it: "b" loses its 4 but still counts in the size of 3.
    two_level_nesting_map_add_node(map, "b");

    std::string all;
    two_level_nesting_map_traversal_all(
        map, [&](auto& key1, auto& key2, int n) { all += key1 + key2 + std::to_string(n); });
    EXPECT_EQ(all, "ax3cx5");
    two_level_nesting_map_get_size(map, size);
    EXPECT_EQ(size, 3u);
}

}  // namespace
