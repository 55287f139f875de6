#include "cloud_storage/user_log.h"

#include <gmock/gmock.h>

#include "gw_cntl/rori_iot_config.h"
#include "panel_port/tkl_tar.h"
#include "rori_z3/host_link.h"
#include "temp_dir.h"
#include "test_clock.h"

namespace {

namespace fs = std::filesystem;

TEST(UserLog, PacksWithoutTouchingTheOriginals) {
    clock_stop();
    const TempDir dir;
    const std::string storage = dir / "a b;$(c)/";  // the log path too
    const std::string cache = dir / "cache/";
    const JSON_PTR config(cJSON_CreateObject());
    cJSON_AddStringToObject(config.get(), "storage_path", storage.c_str());
    cJSON_AddStringToObject(config.get(), "log_path", storage.c_str());
    cJSON_AddStringToObject(config.get(), "cache_path", cache.c_str());
    ASSERT_EQ(rori_set_config(config.get()), 0);
    fs::remove_all(cache);
    std::string archive;
    EXPECT_EQ(user_log_pack(archive), -1);
    EXPECT_EQ(archive, "");

    for (const std::string& folder : {storage + "crash", cache, dir / "out"})
        fs::create_directories(folder);
    put_file(storage + "crash/1", "dump");
    put_file(storage + "start_record_file", "earlier\n");
    put_file(cache + "rori.log", "log");
    ASSERT_EQ(user_log_start_record(), 0);
    ASSERT_EQ(user_log_pack(archive), 0);
    EXPECT_EQ(archive, cache + "rori_log.tar.gz");
    EXPECT_EQ(fs::status(archive).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    ASSERT_EQ(tkl_tar_unpack(archive, dir / "out"), 0);
    for (const std::string& root : {std::string(), dir / "out"}) {
        EXPECT_EQ(file_text(root + storage + "crash/1") + file_text(root + cache + "rori.log"),
                  "dumplog");
        EXPECT_THAT(file_text(root + storage + "start_record_file"),
                    testing::ContainsRegex("^earlier\n[0-9]"));
    }

    clock_pass(100'000);
    ASSERT_EQ(user_log_pack(archive), 0);
    clock_pass(119'999);
    EXPECT_TRUE(fs::exists(archive));
    clock_pass(1);
    EXPECT_FALSE(fs::exists(archive));
}

}  // namespace

int rori_z3_host_counter_print() {
    return 0;
}
