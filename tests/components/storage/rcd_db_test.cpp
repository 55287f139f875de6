#include "storage/rcd_db.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "components/storage/store_test.h"
#include "runtime/gw_thread_pool_temp.h"
#include "storage/gw_kv_db.h"
#include "storage/rcd_store.h"
#include "tests/eventually.h"

namespace {

using namespace std::chrono_literals;

constexpr uint32_t AREA = 64 * 1024;

TEST(RcdDb, AnswersWithTheCodesOfItsHeader) {
    const TempDir dir;
    bool exists = true;
    std::string value = "untouched";
    EXPECT_EQ(rcd_db_is_exist("t", exists), OPRT_RCD_NOT_INITED);
    EXPECT_EQ(rcd_db_create("t", AREA), OPRT_COM_ERROR);
    EXPECT_EQ(rcd_db_init(""), OPRT_INVALID_PARM);
    EXPECT_EQ(rcd_db_init(std::string(121, 'p')), OPRT_INVALID_PARM);
    EXPECT_EQ(rcd_db_init(dir / "no/such"), OPRT_COM_ERROR);
    EXPECT_EQ(rcd_db_init(dir.path()), 0) << "a failure is not remembered as done";

    for (const std::string name : {"", "../t", "tyRcdEncKey"})
        EXPECT_EQ(rcd_db_create(name, AREA), OPRT_INVALID_PARM) << name;
    EXPECT_EQ(rcd_db_create(std::string(64, 'n'), AREA), OPRT_INVALID_PARM);
    EXPECT_EQ(rcd_db_create(std::string(63, 'n'), AREA), 0);
    EXPECT_EQ(rcd_entry_kv_write(std::string(63, 'n'), "k", "v"), 0);

    EXPECT_EQ(rcd_entry_kv_write("t", "k", "v"), OPRT_COM_ERROR) << "not open";
    ASSERT_EQ(rcd_db_create("t", AREA), 0);
    EXPECT_EQ(rcd_entry_kv_write("t", "", "v"), OPRT_INVALID_PARM);
    EXPECT_EQ(rcd_entry_kv_write("t", std::string(32, 'k'), "v"), OPRT_INVALID_PARM);
    EXPECT_EQ(rcd_entry_kv_write("t", std::string(31, 'k'), "v"), 0);
    EXPECT_EQ(rcd_entry_kv_write("t", "k", ""), OPRT_INVALID_PARM);
    EXPECT_EQ(rcd_entry_kv_read("t", "k", value), OPRT_NOT_FOUND);
    EXPECT_EQ(value, "untouched");
    EXPECT_EQ(rcd_entry_kv_delete("t", "k"), OPRT_NOT_FOUND);
    EXPECT_EQ(rcd_entry_kv_is_exist("t", "", exists), OPRT_NOT_FOUND);
    EXPECT_FALSE(exists);

    // Opening again shares the database and takes the new limit.
    uint32_t area = 0;
    EXPECT_EQ(rcd_db_create("t", 2 * AREA), 0);
    EXPECT_EQ(rcd_db_rawdata_max_get("t", area), 0);
    EXPECT_EQ(area, 2 * AREA);
    EXPECT_EQ(rcd_entry_kv_read("t", std::string(31, 'k'), value), 0);

    EXPECT_EQ(rcd_db_is_exist("t", exists), 0);
    EXPECT_TRUE(exists);
    EXPECT_EQ(rcd_db_drop("t"), 0);
    EXPECT_EQ(rcd_db_is_exist("t", exists), 0);
    EXPECT_FALSE(exists);
    EXPECT_EQ(rcd_db_rawdata_max_get("t", area), OPRT_NOT_FOUND);
    EXPECT_EQ(rcd_db_drop("t"), OPRT_COM_ERROR);
}

TEST(RcdDb, ACopyGuardsAnUpdateOfSeveralRecords) {
    const TempDir dir;
    ASSERT_EQ(rcd_db_init(dir.path()), 0);
    ASSERT_EQ(rcd_db_create("t", AREA), 0);
    const std::string copy = dir / "rcdDb/tmp_t.rdb";
    std::string value;
    EXPECT_EQ(rcd_file_recovery("t"), OPRT_COM_ERROR);
    EXPECT_EQ(rcd_entry_kv_write("t", "a", "old"), 0);
    EXPECT_EQ(rcd_file_backup("t"), 0);
    EXPECT_EQ(rcd_entry_kv_write("t", "a", "half done"), 0);
    EXPECT_EQ(rcd_file_backup_check("t"), 0);
    EXPECT_EQ(rcd_file_recovery("t"), 0);
    EXPECT_EQ(rcd_entry_kv_read("t", "a", value), 0);
    EXPECT_EQ(value, "old");
    EXPECT_EQ(rcd_entry_kv_write("t", "b", "goes on"), 0);
    EXPECT_EQ(rcd_db_save_all(), 0);
    EXPECT_EQ(rcd_entry_kv_read("t", "a", value), 0);

    // Half a copy never gets over the database.
    put_file(copy, file_text(copy).substr(0, 3393));
    EXPECT_EQ(rcd_file_backup_check("t"), OPRT_COM_ERROR);
    EXPECT_FALSE(std::filesystem::exists(copy));
    EXPECT_EQ(rcd_file_backup("t"), 0);
    EXPECT_EQ(rcd_file_backup_remove("t"), 0);
    EXPECT_EQ(rcd_file_backup_check("t"), OPRT_COM_ERROR);

    // What was dropped doesn't come back by a copy left over.
    EXPECT_EQ(rcd_file_backup("t"), 0);
    EXPECT_EQ(rcd_db_drop("t"), 0);
    EXPECT_EQ(rcd_db_create("t", AREA), 0);
    EXPECT_EQ(rcd_file_backup_check("t"), OPRT_COM_ERROR);
    EXPECT_EQ(rcd_entry_kv_read("t", "a", value), OPRT_NOT_FOUND);
}

TEST(RcdStore, AnUpdateOfSeveralRecordsIsWholeAfterAPowerCut) {
    const TempDir dir;
    const std::string old_state = "old old ", new_state = "new new ";
    const auto in = [](RcdStore& store, const std::function<int(RcdTable&)>& work) {
        EXPECT_EQ(store.with("t", work), 0);
    };
    const auto write_both = [&](RcdStore& store, const char* value) {
        in(store, [&](auto& t) { return t.write("a", value); });
        EXPECT_EQ(store.save_all(), 0);  // its timer may come at any moment
        in(store, [&](auto& t) { return t.write("b", value); });
    };
    const auto open = [&](RcdStore& store) {
        EXPECT_EQ(store.init(dir.path()), 0);
        EXPECT_EQ(store.create("t", AREA, {}), 0);
        if (store.copy_check("t") == 0) in(store, [](auto& t) { return t.copy_restore(); });
        EXPECT_EQ(store.copy_remove("t"), 0);
    };
    const auto prepare = [&] {
        RcdStore store;
        open(store);
        write_both(store, "old");
        EXPECT_EQ(store.save_all(), 0);
    };
    const auto update = [&] {
        RcdStore store;
        open(store);
        in(store, [](auto& t) { return t.copy_make(); });
        write_both(store, "new");
        EXPECT_EQ(store.copy_remove("t"), 0);
    };
    cut_everywhere(prepare, update, [&](bool done) {
        RcdStore store;
        open(store);
        std::string found, value;
        for (const char* key : {"a", "b"}) {
            in(store, [&](auto& t) { return t.read(key, value); });
            found += value + ' ';
        }
        EXPECT_TRUE(found == new_state || (!done && found == old_state)) << found;
    });
}

TEST(RcdStore, AFirstStartMayBeCutAnywhere) {
    const TempDir dir;
    const std::string folder = dir / "rcdDb";
    const auto open = [&](RcdStore& store) {
        EXPECT_EQ(store.init(dir.path()), 0);
        EXPECT_EQ(store.create("t", AREA, {.need_backup = true, .enable_encrypt = true}), 0);
    };
    const auto first_start = [&] {
        RcdStore store;
        open(store);
        EXPECT_EQ(store.with("t", [](auto& t) { return t.write("a", "one"); }), 0);
        EXPECT_EQ(store.save_all(), 0);
    };
    cut_everywhere([&] { std::filesystem::remove_all(folder); }, first_start,
                   [&](bool done) {
                       RcdStore store;
                       open(store);
                       std::string value;
                       const int ret = store.with("t", [&](auto& t) { return t.read("a", value); });
                       EXPECT_TRUE(value == "one" || (!done && ret == OPRT_NOT_FOUND)) << ret;
                   });

    // The folder itself is the first change.
    std::filesystem::remove_all(folder);
    RcdStore store;
    store_fault_set(1, STORE_FAULT_E::fail);
    EXPECT_EQ(store.init(dir.path()), OPRT_COM_ERROR);
    store_fault_set(0, STORE_FAULT_E::fail);
    EXPECT_FALSE(std::filesystem::exists(folder));
    open(store);
}

TEST(RcdStore, TakesTheKeyThatOpensItsData) {
    const TempDir dir;
    const std::string key_file = dir / "rcdDb/tyRcdEncKey.rdb";
    std::string value;
    const auto run = [&](const std::function<int(RcdTable&)>& work) {
        RcdStore store;
        EXPECT_EQ(store.init(dir.path()), 0);
        EXPECT_EQ(store.create("t", AREA, {.need_backup = false, .enable_encrypt = true}), 0);
        EXPECT_EQ(store.with("t", work), 0);
        EXPECT_EQ(store.save_all(), 0);
    };
    run([](auto& t) { return t.write("a", "one") + t.write("b", "two"); });
    const std::string right = file_text(key_file);
    for (const std::string& path : {key_file, key_file + "_bak"}) {
        std::string wrong = right;
        wrong[5] ^= 1;
        put_file(path, wrong);
        run([&](auto& t) { return t.read("b", value); });
        EXPECT_EQ(value, "two");
        EXPECT_EQ(file_text(path), right);
    }
}

TEST(RcdStore, SavesWhatNeverStopsChanging) {
    // Meanwhile the threads that all share wait for the cloud.
    std::promise<void> answer;
    const std::shared_future<void> answered = answer.get_future().share();
    for (int i = 0; i < THREAD_POOL_TEMP_CFG_S{}.maximum; ++i) {
        GW_THRD_TEMP_HDL request;
        ASSERT_EQ(gw_thread_pool_temp_get(request), 0);
        ASSERT_EQ(gw_thread_pool_temp_add(request, [answered] { answered.wait(); }), 0);
    }
    const TempDir dir;
    RcdStore store({.save_ms = 60, .backup_ms = 120, .merge_check_ms = 50, .merge_delay_ms = 20});
    ASSERT_EQ(store.init(dir.path()), 0);
    ASSERT_EQ(store.create("t", AREA, {}), 0);
    const std::string db = dir / "rcdDb/t.rdb";
    const std::string first = file_text(db);

    std::atomic<bool> stop{false};
    std::thread writer([&] {
        for (int i = 0; !stop; ++i) {
            EXPECT_EQ(store.with("t", [&](auto& t) { return t.write("a", std::to_string(i)); }), 0);
            std::this_thread::sleep_for(5ms);
        }
    });
    EXPECT_TRUE(eventually([&] { return file_text(db) != first; }));
    EXPECT_TRUE(eventually([&] { return file_text(db + "_bak").size() > first.size(); }));
    stop = true;
    writer.join();
    // At rest all is saved, backed up and compacted.
    EXPECT_TRUE(eventually([&] { return file_text(db) == file_text(db + "_bak"); }));
    EXPECT_EQ(store.drop("t"), 0);
    answer.set_value();
}

TEST(RcdDb, ThreadsShareDatabasesThatComeAndGo) {
    const TempDir dir;
    ASSERT_EQ(rcd_db_init(dir.path()), 0);
    ASSERT_EQ(rcd_db_create("stays", AREA), 0);

    const auto use = [](int id) {
        const std::string mine = std::to_string(id);
        for (int i = 0; i < 200; ++i) {
            EXPECT_EQ(rcd_entry_kv_write("stays", mine, mine + std::to_string(i)), 0);
            std::string value;
            EXPECT_EQ(rcd_entry_kv_read("stays", mine, value), 0);
            EXPECT_EQ(value, mine + std::to_string(i));
            std::string key;
            for (int ret = rcd_entry_lseek("stays", 0, RCD_SET); ret == 0;)
                ret = rcd_entry_read_next_with_key("stays", key, value);
            // May be gone at any moment, but is whole while it is there.
            (void)rcd_entry_kv_write("goes", mine, mine);
            if (rcd_entry_kv_read("goes", mine, value) == 0) {
                EXPECT_EQ(value, mine);
            }
        }
    };
    std::atomic<bool> stop{false};
    std::thread owner([&] {
        while (!stop) {
            EXPECT_EQ(rcd_db_create("goes", AREA), 0);
            EXPECT_EQ(rcd_db_save_all(), 0);
            EXPECT_EQ(rcd_db_drop("goes"), 0);
        }
    });
    std::thread users[] = {std::thread(use, 1), std::thread(use, 2), std::thread(use, 3)};
    for (auto& user : users) user.join();
    stop = true;
    owner.join();
    uint32_t num = 0;
    EXPECT_EQ(rcd_entry_num_get("stays", num), 0);
    EXPECT_EQ(num, 3u);
}

TEST(GwKvDb, KeepsSettingsInClearAndEncrypted) {
    const TempDir dir;
    std::string value;
    EXPECT_EQ(gw_kv_db_init(), OPRT_COM_ERROR) << "no record store yet";
    ASSERT_EQ(rcd_db_init(dir.path()), 0);
    EXPECT_EQ(gw_kv_db_common_read("k", value), OPRT_NOT_FOUND) << "opens by itself";

    const std::string text("secret text\0", 12);
    EXPECT_EQ(gw_kv_db_common_write("k", text), 0);
    EXPECT_EQ(gw_kv_db_sec_write("s", text), 0);
    EXPECT_EQ(gw_kv_db_sec_read("s", value), 0);
    EXPECT_EQ(value, text);
    EXPECT_EQ(gw_kv_db_common_read("s", value), OPRT_NOT_FOUND);
    EXPECT_EQ(gw_kv_db_common_write("", text), OPRT_INVALID_PARM);
    EXPECT_EQ(gw_kv_db_common_write("k", ""), OPRT_INVALID_PARM);

    EXPECT_EQ(rcd_db_save_all(), 0);
    const auto in_file = [&](const char* db) {
        return file_text(dir / "rcdDb/" + db + ".rdb").find("secret") != std::string::npos;
    };
    EXPECT_TRUE(in_file("gw_cm_kv"));
    EXPECT_FALSE(in_file("gw_cm_kv_s"));

    EXPECT_EQ(gw_kv_db_reset(), 0);
    EXPECT_EQ(gw_kv_db_common_read("k", value), OPRT_NOT_FOUND);
    EXPECT_EQ(gw_kv_db_sec_delete("s"), OPRT_NOT_FOUND);
    EXPECT_EQ(gw_kv_db_sec_write("s", text), 0);
}

TEST(GwKvDb, ServesAgainAfterAResetInTheMiddleOfWrites) {
    const TempDir dir;
    ASSERT_EQ(rcd_db_init(dir.path()), 0);
    std::atomic<bool> stop{false};
    const auto write = [&] {
        while (!stop) (void)gw_kv_db_common_write("k", "v");  // fails while there is none
    };
    std::thread writers[] = {std::thread(write), std::thread(write), std::thread(write)};
    for (int i = 0; i < 30; ++i) {
        EXPECT_EQ(gw_kv_db_reset(), 0);
        EXPECT_EQ(gw_kv_db_sec_write("s", "v"), 0);
    }
    stop = true;
    for (auto& writer : writers) writer.join();
}

}  // namespace
