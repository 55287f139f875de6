#include "ravlo_cxx/xlog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>
#include <thread>

#include "ravlo_cxx/json_text.h"
#include "ravlo_cxx/sqlite3_cli.h"
#include "ravlo_cxx/temp_dir.h"

using ravlo::Xlog;
using testing::internal::CaptureStderr;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStderr;
using testing::internal::GetCapturedStdout;

namespace {

// With `T` in place of a time stamp without leading zeros.
std::string without_time(const std::string& text) {
    static const std::regex stamp(
        "20[0-9]{2}/[1-9][0-9]?/[1-9][0-9]? (0|[1-9][0-9]?):"
        "(0|[1-9][0-9]?):(0|[1-9][0-9]?) ");
    return std::regex_replace(text, stamp, "T ");
}

}  // namespace

TEST(Xlog, WritesExactLinesByLevel) {
    Xlog::setup(4, "");
    const ravlo::XlogIf dc("dc");
    CaptureStdout();
    CaptureStderr();
    dc.warn("", 1);  // an empty first value makes no second message
    Xlog::setSeparator(" ");
    dc.fatal("gone");
    dc.error("unsupported topic:", std::string("x/y"));
    dc.trace("too much");
    dc.info("on", true, "level", 12);
    dc.debug('c');
    xlog_setSeparator(nullptr);
    xlog_printf(3, "%s%d", "c", 5);
    EXPECT_EQ(without_time(GetCapturedStderr()),
              "2> T [dc] \33[35;1mgone\n\33[0m"
              "3> T [dc] \33[31;1munsupported topic: x/y\n\33[0m");
    EXPECT_EQ(without_time(GetCapturedStdout()),
              "1> T [dc] \33[33;1m1\n\33[0m"
              "4> T [dc] on 1 level 12\n\33[0m"
              "5> T [dc] \33[90;1mc\n\33[0m"
              "6> T [-] c5\n\33[0m");
}

TEST(Xlog, KeepsMessagesInATable) {
    const TempDir dir;
    Xlog::setup(5, dir / "log.db");
    const ravlo::XlogIf tag("o'r");
    tag.info("it's \"so\"; --");
    std::thread([&] { tag.trace("x"); }).join();

    const auto cli = sqlite3_cli_init(dir / "log.db");
    const std::string text = file_text(dir / "log.db");
    std::smatch table;
    ASSERT_TRUE(std::regex_search(text, table, std::regex("CREATE TABLE \"([0-9]{8}_[0-9]{6})\"")));
    const std::string rows = "SELECT json_group_array(module || sequece || level || message) ";
    ASSERT_TRUE(sqlite3_cli_execute(
        *cli, "CREATE TABLE got AS " + rows + "AS a FROM \"" + table[1].str() + "\""));
    EXPECT_EQ(json_text(sqlite3_cli_read(*cli, "got", "a").get()),
              R"(["o'r13it's \"so\"; --\n","o'r25x\n"])");
}

TEST(Xlog, NeedsOneSetup) {
    EXPECT_DEATH(Xlog::print(0, "m", "x"), "");
    Xlog::setup(3, "");
    EXPECT_DEATH(Xlog::setup(3, ""), "");
}
