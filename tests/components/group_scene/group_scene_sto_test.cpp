// The three files.
#include "group_scene/group_scene_sto.h"

#include "components/group_scene/group_world.h"
#include "one_life.h"
#include "storage/rori_ws_db.h"
#include "test_clock.h"

using testing::AnyOf;

namespace {

// The flag names the file that counts: byte 1 means SECOND, byte 0 means FIRST. A save writes the
// other file and then changes the flag.
constexpr char FLAG[] = "grp_sce_flag_file", FIRST[] = "grp_sce_save_file",
               SECOND[] = "grp_sce_save_bak_file";

// The id goes in unescaped, so it must not hold a quote or a backslash.
std::string entry(int group, const std::string& id) {
    return R"({"grp":)" + std::to_string(group) + R"(,"sce":0,"dev_list":[{"dev":")" + id +
           R"(","dpid":[0]}]})";
}

void add_and_save(const char* id) {
    ASSERT_EQ(group_add_store("7", false, id) + group_scene_save_check(), 0);
}

// The older file then holds a table that must never come back.
void save_twice() {
    // On a new store the first save puts z1 into SECOND and the next puts z1 and z2 into FIRST.
    // Loading the wrong file would therefore show z1 alone.
    add_and_save("z1");
    add_and_save("z2");
}

// Nothing here asks for a save; only the passing of time may bring it about.
bool saves_by_itself() {
    return clock_pass_until([] { return !take_notes("saved").empty(); }, 100);
}

}  // namespace

TEST_F(GroupScene, TheFilesTakeTurnsAndAFailedSaveIsRepeated) {
    ASSERT_EQ(group_add_store("7", false, "z1"), 0);
    ASSERT_TRUE(saves_by_itself());
    EXPECT_EQ(file_text(dir / SECOND), '[' + entry(7, "z1") + ']');
    EXPECT_EQ(file_text(dir / FLAG), "\1");

    // An id with a quote tests the escaping. A member added by this call is also stored under
    // "flag", not in dev_list like z1.
    ASSERT_EQ(rori_iot_group_dev_add(7, "a\"b"), 0);
    store_fault_set(2, STORE_FAULT_E::fail);
    EXPECT_NE(group_scene_save_check(), 0);
    // The failed save leaves the flag alone, so SECOND with z1 remains the table that counts until
    // the repeat succeeds.
    EXPECT_EQ(file_text(dir / FLAG), "\1");
    ASSERT_TRUE(saves_by_itself());
    EXPECT_EQ(file_text(dir / FIRST),
              R"([{"grp":7,"sce":0,"dev_list":[{"dev":"z1","dpid":[0]}],"flag":["a\"b"]}])");
    // Built by length, because the literal "\0" would give a string without any byte.
    EXPECT_EQ(file_text(dir / FLAG), std::string(1, '\0'));

    ASSERT_EQ(rori_iot_group_del(7), 0);
    EXPECT_EQ(file_text(dir / FIRST) + file_text(dir / SECOND), "") << "at once";
}

// A file that is cut off or holds no array makes the load turn to the other one, and an odd flag
// means FIRST. Within a sound array only the bad entries are skipped: 65537 would be group 1 in 16
// bits, and an id must be a string.
TEST(GroupFiles, LoadWhatIsSound) {
    const std::string one = '[' + entry(1, "z1") + ']', two = '[' + entry(2, "z2") + ']';
    const struct {
        const char* what;
        std::string flag, first, second, table;
    } cases[] = {
        {"second", "\1", one, two, "2/0:z2"},
        {"odd flag", "\7", one, two, "1/0:z1"},
        {"cut off", "\1", one, two.substr(0, 20), "1/0:z1"},
        {"no array", "\1", one, "{}", "1/0:z1"},
        {"empty", "\1", one, "", ""},
        {"both damaged", "\1", "[", "[", ""},
        {"bad entries", "",
         R"([4,{"grp":1},{"grp":65537,"sce":0,"dev_list":[{"dev":"z1"}]},)"
         R"({"grp":3,"sce":0,"dev_list":[{"dev":5}]},)" +
             two.substr(1),
         one, "2/0:z2"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const TempDir dir;
        put_file(dir / FLAG, c.flag);
        put_file(dir / FIRST, c.first);
        put_file(dir / SECOND, c.second);
        one_life([&] {
            open_store(dir.path());
            EXPECT_EQ(table(), c.table);
            add_and_save("z7");
        });
        // A second life shows that the save after a damaged start went to a file that the next
        // load really picks.
        one_life([&] {
            open_store(dir.path());
            EXPECT_EQ(table(), c.table + (c.table.empty() ? "" : " ") + "7/0:z7");
        });
    }
}

TEST(GroupPowerCut, InASave) {
    cut_everywhere(
        open_store, save_twice, [] { add_and_save("z3"); },
        [](bool finished) {
            // After a cut the table may be the old or the new one, but never z1 alone from the
            // older file. Once the save has finished, both alternatives are the new table.
            EXPECT_THAT(table(), AnyOf("7/0:z1,z2,z3", finished ? "7/0:z1,z2,z3" : "7/0:z1,z2"));
        });
}

TEST(GroupPowerCut, InAClearBeforeTheStart) {
    const auto save_three_times = [] {  // so that the flag changes too
        save_twice();
        add_and_save("z3");
    };
    // Before the clear FIRST holds z1 and z2 and SECOND all three. A cut may leave the full table
    // or none, but must not bring back the one with two members.
    cut_everywhere(
        open_store, save_three_times, [] { EXPECT_EQ(group_scene_data_clear(), 0); },
        [](bool finished) { EXPECT_THAT(table(), AnyOf("", finished ? "" : "7/0:z1,z2,z3")); });
}

TEST(GroupPowerCut, InTheMoveFromTheOldKey) {
    const auto put_old = [] {
        ASSERT_EQ(wd_common_write("grp_sce_list", with_nul('[' + entry(1, "z1") + ']')), 0);
    };
    // Reading the table is the step under test, since that is what moves the old list over. The
    // entry has to be there after a cut at any point, so the old key may go only once the new
    // files hold it.
    cut_everywhere(open_store, put_old, table, [](bool finished) {
        bool exists = true;
        // Looked up before table() is called, which could itself complete the move and hide a key
        // left behind.
        ASSERT_EQ(wd_common_exist("grp_sce_list", exists), 0);
        EXPECT_FALSE(finished && exists);
        EXPECT_EQ(table(), "1/0:z1");
    });
}

TEST_F(GroupScene, AClearLeavesNothingToComeBack) {
    fill_table("7/0:z1");
    ASSERT_EQ(group_add_store("8", false, "z1") + group_scene_query_list_reset("z1", 1), 0);
    ASSERT_EQ(group_scene_data_clear(), 0);
    // The clear also drops the DPs collected for z1, and without them it cannot join a scene.
    EXPECT_EQ(scene_add_store("7", "1", "z1"), -1);
    add_and_save("z2");
    // The two files are joined, so it does not matter which one the save took. Neither z1 nor the
    // unsaved group 8 may turn up in either.
    EXPECT_EQ(file_text(dir / SECOND) + file_text(dir / FIRST), '[' + entry(7, "z2") + ']');
}
