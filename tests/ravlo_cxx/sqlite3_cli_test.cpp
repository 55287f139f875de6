#include "ravlo_cxx/sqlite3_cli.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "runtime/json_ptr.h"
#include "tests/temp_dir.h"

TEST(Sqlite3Cli, ReadsAndWritesColumns) {
    const TempDir dir;
    const auto cli = sqlite3_cli_init(dir / "db");
    EXPECT_TRUE(cli->is_new);
    const JSON_PTR zero(cJSON_CreateNumber(0));
    const JSON_PTR text(cJSON_CreateString("x"));
    const sqlite3_cli_item_t items[] = {{"a", zero.get()}, {"none", nullptr}};
    EXPECT_FALSE(sqlite3_cli_create_table(*cli, "sys", {}));
    EXPECT_TRUE(sqlite3_cli_create_table(*cli, "sys", items));
    EXPECT_FALSE(sqlite3_cli_create_table(*cli, "sys", items));
    EXPECT_EQ(json_text(sqlite3_cli_read(*cli, "sys", "a").get()), "0");
    EXPECT_FALSE(sqlite3_cli_read(*cli, "sys", "none"));
    EXPECT_FALSE(sqlite3_cli_read(*cli, "sys", "true"));
    EXPECT_FALSE(sqlite3_cli_read(*cli, "other", "a"));

    EXPECT_FALSE(sqlite3_cli_write(*cli, "sys", "a", text.get(), true)) << "there is one";
    EXPECT_FALSE(sqlite3_cli_write(*cli, "sys", "b", text.get(), false)) << "there is none";
    EXPECT_FALSE(sqlite3_cli_write(*cli, "sys", "a", nullptr, false));
    EXPECT_TRUE(sqlite3_cli_write(*cli, "sys", "b", text.get(), true));
    EXPECT_EQ(json_text(sqlite3_cli_read(*cli, "sys", "a").get()), "0");
    EXPECT_EQ(json_text(sqlite3_cli_read(*cli, "sys", "b").get()), "\"x\"");

    const auto other = sqlite3_cli_init(dir / "db");
    EXPECT_FALSE(other->is_new);
    EXPECT_TRUE(sqlite3_cli_execute(*other, "BEGIN EXCLUSIVE"));
    testing::internal::CaptureStdout();
    EXPECT_FALSE(sqlite3_cli_read(*cli, "sys", "a"));
    EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr("database is locked"));
    EXPECT_TRUE(sqlite3_cli_execute(*other, "ROLLBACK"));

    EXPECT_EQ(sqlite3_cli_reinit(*cli), 0);
    EXPECT_FALSE(sqlite3_cli_has_table(*cli, "sys"));
}
