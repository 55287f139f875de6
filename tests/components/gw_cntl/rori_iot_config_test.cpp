#include "gw_cntl/rori_iot_config.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "runtime/tal_log.h"

namespace {

std::string write_file(const std::string& text) {
    static int count = 0;
    const std::string path = testing::TempDir() + "config_" + std::to_string(getpid()) + "_" +
                             std::to_string(count++) + ".json";
    std::ofstream(path) << text;
    return path;
}

TEST(RoriIotConfig, KeepsTheFirstSoundFile) {
    const struct {
        const char* what;
        const char* text;
        int ret;
    } bad[] = {
        {"empty", "", -1},
        {"cut off", R"({"pid":"p1")", OPRT_BAD_JSON},
    };
    for (const auto& c : bad) {
        SCOPED_TRACE(c.what);
        const std::string path = write_file(c.text);
        EXPECT_EQ(rori_load_config(path), c.ret);
        std::filesystem::remove(path);
        EXPECT_EQ(rori_config_is_loaded(), 0);
    }
    EXPECT_EQ(rori_load_config(""), -2);
    EXPECT_EQ(rori_load_config("/no/such/file"), -1);

    const std::string path = write_file(
        R"({"pid":"p1","storage_path":"/a","log_path":7,"sync_systime":true,"uuid":"u"})");
    EXPECT_EQ(rori_load_config(path), 0);
    std::filesystem::remove(path);
    const JSON_PTR other(cJSON_Parse(R"({"pid":"p2"})"));
    EXPECT_EQ(rori_set_config(other.get()), 0);

    const RORI_IOT_CONFIG_S& config = rori_get_config();
    EXPECT_EQ(config.pid, "p1");
    EXPECT_EQ(config.bin_path, "/a");
    EXPECT_EQ(config.backup_path, "/a");
    EXPECT_EQ(config.log_path, "./log_dir/") << "another kind counts as absent";
    EXPECT_FALSE(config.sync_systime) << "only a number counts";
    EXPECT_STREQ(cJSON_GetStringValue(cJSON_GetObjectItem(config.root.get(), "uuid")), "u");
}

TEST(RoriIotConfig, NeverLogsTheKey) {
    std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024,
                                   [&](std::string_view line) { log += line; });
    const JSON_PTR root(cJSON_Parse(R"({"pid":"p1","authkey":"secret"})"));
    EXPECT_EQ(rori_set_config(root.get()), 0);
    EXPECT_NE(log.find(R"("authkey":"***")"), std::string::npos) << log;
    EXPECT_EQ(log.find("secret"), std::string::npos);
    EXPECT_STREQ(cJSON_GetStringValue(cJSON_GetObjectItem(rori_get_config().root.get(), "authkey")),
                 "secret");
}

}  // namespace
