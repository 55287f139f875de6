// Files and product ids on their way from the cloud to the disk, and back after a start.

#include "components/dp_engine/translation_world.h"
#include "dp_engine/store/dp_eng_pid_table.h"
#include "dp_engine/store/gw_matter_check_task.h"
#include "dp_engine/store/gw_matter_trans_file_download.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "dp_engine/zigbee/gw_sub_dev_table_zigbee.h"
#include "one_life.h"
#include "rori_z3/hooks/scripts.h"
#include "runtime/bytes.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "subdev/subdev_core.h"

namespace {

using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;
using Store = Translation;

constexpr char NEXT_NAME[] = "homemist00000001_homemist00000001_2.0.0.Z";
constexpr char PID_KEY[] = "Home Works_MIST1";

std::string next_file() {
    return changed(changed(MISTER_FILE, "1.0.0", "2.0.0"), "131", "132");
}

std::string version_in_use() {
    const TRANS_FILE_PTR file = transition_file_map_find_by_file_key(KEY);
    return file ? file->FVer : "none";
}

int download(const char* version = "", const char* dev_id = DEV) {
    std::string name;
    return gw_matter_trans_file_download(dev_id, version, name, PRO_TYPE_ZIGBEE);
}

std::string pid_of(const std::string& maker, const std::string& model) {
    std::string pid;
    return rori_z3_get_pid_operature()(maker, model, pid) == 0 ? pid : "none";
}

TEST_F(Store, KeepsTheOldFileWhateverTheCloudSays) {
    offer(NAME, MISTER_FILE);
    ASSERT_EQ(download(), 0);
    const std::string good = next_file();
    const auto size = [](size_t bytes) { return R"({"size":)" + std::to_string(bytes) + '}'; };
    const struct {
        std::string name, file, members;
        int result;
    } cases[] = {
        {"../a_b_1.Z", good, "{}", 2},
        {"a_b\n_1.Z", good, "{}", 2},
        {"a_b.Z", good, "{}", 2},
        {"a_b_1.json", good, "{}", 2},
        {"a_b_" + std::string(45, '1') + ".Z", good, "{}", -1},
        {NEXT_NAME, good, R"({"size":-1})", -1},
        {NEXT_NAME, good, size(0), -1},
        {NEXT_NAME, good, size(good.size() - 1), -1},
        {NEXT_NAME, good, size(good.size() + 1), -1},
        {NEXT_NAME, good + std::string(2 << 20, ' '), "{}", -1},
        {NEXT_NAME, good, R"({"hmac":")" + std::string(64, '0') + R"("})", -1},
        {NEXT_NAME, good, R"({"hmac":""})", -1},
        {NEXT_NAME, good, R"({"url":7})", -1},
        {NEXT_NAME, good, R"({"tlsMode":3})", -1},
        {NEXT_NAME, good, R"({"needUpgrade":false})", 1},
        {NEXT_NAME, good, R"({"file_exists":false})", -952},
        {NEXT_NAME, "this is no file", "{}", -1},
        {NAME, good.substr(1), "{}", -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name + c.members);
        offer(c.name, c.file, c.members);
        EXPECT_EQ(download("1.0.0"), c.result);
        EXPECT_EQ(version_in_use(), "1.0.0");
        EXPECT_THAT(files_in_store(), ElementsAre(NAME));
        EXPECT_EQ(file_text(world_.folder + NAME), MISTER_FILE);
    }
    EXPECT_FALSE(std::filesystem::exists(dir_ / "a_b_1.Z"));
    EXPECT_THAT(world_.retries, SizeIs(1));

    offer(NAME, good, R"({"needUpgrade":0})");
    EXPECT_EQ(download(), 2);
    EXPECT_EQ(download("1.0.0"), 0);
    EXPECT_EQ(version_in_use(), "2.0.0");
    EXPECT_EQ(file_text(world_.folder + NAME), good);
    EXPECT_EQ(gw_matter_trans_file_count(), 1);
}

TEST_F(Store, TakesOnlyUpdatesWhenItIsFull) {
    offer(NAME, MISTER_FILE);
    ASSERT_EQ(download(), 0);
    // Past the store, to spare a hundred waits for the disk.
    for (int i = 0; i < 100; ++i)
        ASSERT_EQ(rcd_entry_kv_write("trans_file_node", std::to_string(i), std::string(164, 0)), 0);
    offer("a_b_1.Z", MISTER_FILE);
    EXPECT_EQ(download(), 2);
    EXPECT_EQ(rori_matter_trans_file_storage("a_b_1.Z", MISTER_FILE), 0);
    EXPECT_EQ(gw_matter_trans_file_add("a_b_1.Z", PRO_TYPE_ZIGBEE), -1);
    EXPECT_EQ(gw_matter_trans_file_discard("a_b_1.Z") + gw_matter_trans_file_discard(NAME), 0);
    EXPECT_THAT(files_in_store(), ElementsAre(NAME));
    offer(NEXT_NAME, next_file());
    EXPECT_EQ(download("1.0.0"), 0);
    EXPECT_THAT(files_in_store(), ElementsAre(NEXT_NAME));
}

TEST_F(Store, SendsTheTablesWhenTheFileComesLate) {
    add(OTHER);
    add("a001000000000003");  // was bound before the last start
    offer(NAME, MISTER_FILE);
    world_.cloud_result = -1;
    rori_z3_lua_dev_config(DEV);
    rori_z3_lua_dev_config(OTHER);
    EXPECT_THAT(take_requests(), SizeIs(1));
    ASSERT_THAT(world_.retries, SizeIs(1));
    EXPECT_NE(world_.retries[0](1), 0);
    EXPECT_EQ(out(), "");

    world_.cloud_result = 0;
    EXPECT_EQ(world_.retries[0](2), 0);
    settle();
    EXPECT_THAT(world_.told, SizeIs(21));
    EXPECT_THAT(out(), HasSubstr("configure 0000403000005802; other 0006 read"));
    offer(NEXT_NAME, next_file());
    EXPECT_EQ(download("1.0.0"), 0);
    settle();
    EXPECT_EQ(out(), "");
}

TEST_F(Store, AsksAgainOnlyWhereThatMayHelp) {
    world_.cloud_result = -1;
    const auto retries_end = [&](uint32_t attempt) {
        world_.cloud_result = -1;
        world_.retries.clear();
        download();
        download();
        EXPECT_THAT(world_.retries, SizeIs(1));
        world_.cloud_result = attempt == 5 ? -1 : 0;
        return world_.retries.at(0)(attempt) == 0;
    };
    EXPECT_TRUE(retries_end(1));  // the cloud has no file
    EXPECT_FALSE(retries_end(5));
    offer("no name", MISTER_FILE);
    EXPECT_TRUE(retries_end(1));

    world_.cloud_result = -1;
    take_requests();
    for (const int64_t wait_ms : {0, 299'999, 1}) {
        clock_pass(wait_ms);
        rori_z3_lua_dev_config(DEV);
        EXPECT_THAT(take_requests(), SizeIs(wait_ms != 299'999)) << wait_ms;
    }
    subdev_core_del_node(DEV);
    EXPECT_EQ(world_.retries.back()(1), 0);
    ASSERT_EQ(subdev_core_create_node({.id = DEV, .tp = 3, .pk = "unbound"}), 0);
    EXPECT_EQ(download(), -1);
    EXPECT_THAT(take_requests(), SizeIs(0));
}

TEST_F(Store, ChecksEachProductTwiceADay) {
    add(OTHER);
    offer(NAME, MISTER_FILE);
    for (const char* asks : {R"("type":3, "engineVersion")", R"("type":3,"version":"1.0.0")"}) {
        clock_pass(12 * 3600 * 1000);
        settle();
        EXPECT_THAT(take_requests(), ElementsAre(HasSubstr(asks)));
        offer(NEXT_NAME, next_file());
    }
    out();
    EXPECT_EQ(command("3=e1"), "ABCD0008 write 00403084");
    EXPECT_THAT(files_in_store(), ElementsAre(NEXT_NAME));
}

TEST_F(Store, LosesFileAndProductIdWithTheLastDevice) {
    add(OTHER);
    offer(NAME, MISTER_FILE);
    ASSERT_EQ(download() + dp_eng_pid_table_set(PID_KEY, MISTER_PRODUCT), 0);
    EXPECT_EQ(rori_z3_lua_dev_del(OTHER) + subdev_core_del_node(OTHER), 0);
    EXPECT_EQ(pid_of("Home Works", "MIST1") + version_in_use(), "homemist000000011.0.0");
    EXPECT_EQ(rori_z3_lua_dev_del(DEV), 0);
    EXPECT_EQ(pid_of("Home Works", "MIST1") + version_in_use(), "nonenone");
    EXPECT_THAT(files_in_store(), ElementsAre());
    EXPECT_EQ(gw_matter_trans_file_count(), 0);
}

TEST_F(Store, NeverKeepsATranslationWaiting) {
    tal_log_set_level(LOG_LEVEL_ERR);
    offer(NAME, MISTER_FILE);
    ASSERT_EQ(download() + dp_eng_pid_table_set(PID_KEY, MISTER_PRODUCT), 0);
    settle();
    out();
    put_file(world_.folder + "the_installers_1.Z", "");
    std::atomic<bool> is_resetting = false;
    std::jthread user([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            const std::string got = command("3=e1") + report(6, "0000 10 01");
            if (is_resetting) continue;
            EXPECT_THAT(got, testing::MatchesRegex("ABCD0008 write 0040308[34]1=b1"));
        }
    });
    for (int i = 0; i < 6; ++i) {
        i % 2 ? offer(NAME, MISTER_FILE) : offer(NEXT_NAME, next_file());
        EXPECT_EQ(download("0"), 0);
    }
    is_resetting = true;
    rori_z3_lua_reset();
    EXPECT_EQ(pid_of("Home Works", "MIST1") + version_in_use(), "nonenone");
    EXPECT_THAT(files_in_store(), ElementsAre("the_installers_1.Z"));
    EXPECT_EQ(download(), 0);
}

TEST_F(Store, KeepsAHundredProductIds) {
    world_.answer = R"({"productId":"sixteen_letters_"})";
    for (int round = 0; round < 2; ++round)
        for (int i = 0; i < 100; ++i)
            ASSERT_EQ(pid_of("Ma\"ker", std::to_string(i)), "sixteen_letters_");
    const TEXTS requests = take_requests();
    ASSERT_THAT(requests, SizeIs(100));
    EXPECT_EQ(requests[7], R"({"key":"Ma\"ker_7"})");
    EXPECT_EQ(dp_eng_pid_table_set("Ma\"ker_7", "new"), 0);
    EXPECT_EQ(pid_of("Ma\"ker", "7"), "new");
    EXPECT_EQ(dp_eng_pid_table_remove("unknown"), 0);
    EXPECT_EQ(__change_pidKey_to_rcdKey(PID_KEY), "54B88DE4E4C98C1D68AE39C3CAE4962");

    EXPECT_NE(pid_of(std::string(61, 'm'), "1"), "none");
    EXPECT_EQ(pid_of(std::string(62, 'm'), "1"), "none");
    for (const char* pid : {R"("")", "7", R"("seventeen_letters")"}) {
        world_.answer = R"({"productId":)" + std::string(pid) + '}';
        EXPECT_EQ(pid_of("Maker", "1"), "none") << pid;
    }
}

// --- over restarts: each life is a process, and the test's own stays untouched

class Lives : public testing::Test {
protected:
    // False: the power was cut.
    bool life(const std::function<void()>& work) {
        return one_life([&] {
            open_stores(*dir_);
            work();
        });
    }

    // `change` meets the fault at each of its steps in turn, and `check` is the next start.
    void at_each_step(const std::function<void()>& prepare, const std::function<void()>& change,
                      STORE_FAULT_E fault, const std::function<void()>& check) {
        for (int step = 1; !HasFailure(); ++step) {
            SCOPED_TRACE(step);
            dir_.emplace();
            life([&] {
                prepare();
                ASSERT_EQ(rcd_db_save_all(), 0);
                store_fault_set(step, fault);
                change();
                if (store_fault_count() < step) put_file(*dir_ / "done", "");
            });
            life(check);
            if (!std::filesystem::exists(*dir_ / "done")) continue;
            EXPECT_GT(step, 3);
            break;
        }
    }

    static void open_store() { ASSERT_EQ(gw_matter_trans_file_init(trans_world().folder, 101), 0); }

    std::optional<TempDir> dir_{std::in_place};
};

TEST_F(Lives, APowerCutLeavesTheOldFileOrTheNew) {
    const auto prepare = [] {
        open_store();
        add(DEV);
    };
    const auto change = [&] {
        const auto reached = [&](const char* version) { put_file(*dir_ / "reached", version); };
        offer(NAME, MISTER_FILE);
        ASSERT_EQ(download(), 0);
        reached("1");
        offer(NEXT_NAME, next_file());
        ASSERT_EQ(download("1.0.0"), 0);
        reached("2");
        ASSERT_EQ(gw_matter_trans_file_remove(KEY), 0);
        reached("3");
    };
    at_each_step(prepare, change, STORE_FAULT_E::exit, [&] {
        constexpr const char* VERSIONS[] = {"none", "1.0.0", "2.0.0", "none", "none"};
        const int reached = atoi(file_text(*dir_ / "reached").c_str());
        open_store();
        EXPECT_THAT(version_in_use(), AnyOf(VERSIONS[reached], VERSIONS[reached + 1]));
        EXPECT_EQ(gw_matter_trans_file_count(), version_in_use() != "none");
    });
}

TEST_F(Lives, AFailingDiskLeavesWhatTheResultSays) {
    const auto prepare = [] {
        open_store();
        add(DEV);
        offer(NAME, MISTER_FILE);
        ASSERT_EQ(download(), 0);
    };
    const auto change = [&] {
        offer(NEXT_NAME, next_file());
        const std::string expected = download("1.0.0") == 0 ? "2.0.0" : "1.0.0";
        EXPECT_EQ(version_in_use(), expected);
        put_file(*dir_ / "expected", expected);
    };
    at_each_step(prepare, change, STORE_FAULT_E::fail, [&] {
        open_store();
        EXPECT_EQ(version_in_use(), file_text(*dir_ / "expected"));
    });
}

TEST_F(Lives, ADamagedFileIsFetchedAnewAndBadRecordsDoNoHarm) {
    life([&] {
        open_store();
        for (const char* name : {NAME, "lost_file_1.Z"})
            ASSERT_EQ(rori_matter_trans_file_storage(name, MISTER_FILE) +
                          gw_matter_trans_file_add(name, 3),
                      0);
        const auto outside =
            ByteWriter().le32(3).padded_text("../a_b_1.Z", 64).padded_text("a_b_3", 96).take();
        rcd_entry_kv_write("trans_file_node", "a_b_3", text_of(outside));
        rcd_entry_kv_write("trans_file_node", "short", "record");
        rcd_db_create("sub_zg_dev", 320);
        rcd_entry_kv_write(
            "sub_zg_dev", "1",
            text_of(ByteWriter().padded_text(DEV, 33).padded_text("old", 127).view()));
        rcd_entry_kv_write("sub_zg_dev", "2", "short");
        rcd_db_save_all();
    });
    put_file(*dir_ / "a_b_1.Z", MISTER_FILE);
    put_file(*dir_ / "trans_files/" + NAME, "damaged");
    std::filesystem::remove(*dir_ / "trans_files/lost_file_1.Z");
    life([&] {
        add(DEV);
        offer(NAME, MISTER_FILE);
        start_engine();
        EXPECT_EQ(version_in_use(), "1.0.0");
        EXPECT_FALSE(transition_eng_file_check_exist("a_b_3"));
        EXPECT_EQ(gw_matter_trans_file_count(), 2);
        EXPECT_EQ(gw_sub_zg_rcd_init(1), -1);
        rori_z3_lua_reset();
        EXPECT_THAT(trans_world().log, HasSubstr("data{id:a001000000000001, file_name:old}"));
    });
    EXPECT_EQ(file_text(*dir_ / "a_b_1.Z"), MISTER_FILE);
}

TEST_F(Lives, TheOldProductIdsOutliveAPowerCutDuringTheirMove) {
    const auto prepare = [] {
        ASSERT_EQ(rcd_db_create("PID_TABLE", 1700), 0);
        for (const std::string model : {"1", "2"}) {
            const auto value =
                ByteWriter().padded_text("Maker_" + model, 65).padded_text("p" + model, 17).take();
            ASSERT_EQ(rcd_entry_kv_write("PID_TABLE", model, text_of(value)), 0);
        }
    };
    const auto init = [] { EXPECT_EQ(dp_eng_pid_table_init(100), 0); };
    at_each_step(prepare, init, STORE_FAULT_E::exit, [&] {
        init();
        std::string first, second;
        EXPECT_EQ(
            dp_eng_pid_table_get("Maker", "1", first) + dp_eng_pid_table_get("Maker", "2", second),
            0);
        EXPECT_EQ(first + second, "p1p2");
        bool has_old = true;
        EXPECT_EQ(rcd_db_is_exist("PID_TABLE", has_old), 0);
        EXPECT_FALSE(has_old);
    });
}

}  // namespace
