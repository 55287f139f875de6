// The table's operations and lookups.
#include "components/group_scene/group_world.h"
#include "group_scene/group_scene_sto.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(GroupScene, OperationsChangeTheTableAndSaveOnlyChanges) {
    const std::string before = "7/1:z1 7/2:z2 8/0:z2,z1";
    const struct {
        const char* what;
        int (*run)();
        int ret;
        std::string after;
        TEXTS events = {};
    } cases[] = {
        {"add", [] { return group_add_store("7", true, "z3"); }, 0, before + " 7/0:z3"},
        {"add again", [] { return group_add_store("8", true, "z1"); }, 0, before},
        {"mesh", [] { return group_add_store("1a", true, "m1"); }, 0, before + " 26/0:m1"},
        {"mesh, decimal", [] { return group_add_store("26", false, "m1"); }, 0,
         before + " 26/0:m1"},
        {"letters", [] { return group_add_store("1a", true, "z1"); }, -2, before},
        {"too great", [] { return group_add_store("65544", true, "z3"); }, -2, before},
        {"nobody", [] { return group_add_store("8", true, ""); }, -2, before},
        {"scene without DPs", [] { return scene_add_store("7", "1", "z3"); }, -1, before},
        {"remove from a later entry",
         [] { return group_scene_del_store("7", true, "z2"); },
         0,
         "7/1:z1 8/0:z2,z1",
         {"grpdel 7"}},
        {"remove a stranger", [] { return group_scene_del_store("7", true, "z3"); }, 0, before},
        {"remove from all",
         [] { return group_scene_del_store_by_dev("z1"); },
         0,
         "7/2:z2 8/0:z2",
         {"grpdel 7"}},
        {"delete a group", [] { return rori_iot_group_del(7); }, 0, "8/0:z2,z1"},
        {"delete none", [] { return rori_iot_group_del(9); }, 0, before},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        fill_table(before);
        EXPECT_EQ(c.run(), c.ret);
        EXPECT_EQ(table(), c.after);
        EXPECT_EQ(take_notes("grpdel"), c.events);
        ASSERT_EQ(group_scene_save_check(), 0);
        EXPECT_EQ(take_notes("saved").size(), c.after != before);
    }
}

TEST_F(GroupScene, LookupsGoByTheOrderOfTheEntries) {
    std::string id;
    EXPECT_EQ(rori_iot_group_scene_exist(7, 0), -2) << "no table";
    fill_table("7/0:z1,z2 8/0:z2 7/3:z1");
    EXPECT_EQ(rori_iot_group_scene_exist(7, 3), 0);
    EXPECT_EQ(rori_iot_group_scene_exist(7, 4), -6);

    EXPECT_EQ(rori_iot_get_one_dev_by_group_scene(7, 0, 1, id), 0);
    EXPECT_EQ(rori_iot_get_one_dev_by_group_scene(7, 0, 2, id), -1);
    EXPECT_EQ(rori_iot_get_one_dev_by_group_scene(9, 0, 0, id), -6);
    EXPECT_EQ(id, "z2");

    const std::pair<uint16_t, uint16_t> expected[] = {{7, 0}, {7, 3}, {99, 99}};
    for (size_t index = 0; index < std::size(expected); ++index) {
        uint16_t group = 99, scene = 99;
        EXPECT_EQ(rori_iot_get_group_scene_by_dev(group, scene, index, "z1"), 0);
        EXPECT_EQ(std::pair(group, scene), expected[index]);
    }
}

TEST_F(GroupScene, FlagsStayAsLongAsTheirGroup) {
    fill_table("7/1:z1 7/2:z2");
    for (const char* flag : {"warm", "cold", "warm"}) EXPECT_EQ(rori_iot_group_dev_add(7, flag), 0);
    EXPECT_EQ(rori_iot_group_dev_add(8, "warm"), 0);
    EXPECT_EQ(rori_iot_group_dev_add(0, "warm"), -2);
    EXPECT_THAT(rori_iot_group_get_dev_list(8), IsEmpty());

    ASSERT_EQ(group_scene_del_store_by_dev("z1"), 0);
    EXPECT_THAT(rori_iot_group_get_dev_list(7), ElementsAre("warm", "cold"));
    ASSERT_EQ(group_scene_del_store_by_dev("z2") + group_add_store("7", true, "z1"), 0);
    EXPECT_THAT(rori_iot_group_get_dev_list(7), IsEmpty());
}
