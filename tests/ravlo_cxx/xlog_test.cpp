#include "ravlo_cxx/xlog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <thread>

#include "ravlo_cxx/sqlite3_cli.h"
#include "runtime/json_ptr.h"
#include "tests/temp_dir.h"

using ravlo::Xlog;
using testing::internal::CaptureStderr;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStderr;
using testing::internal::GetCapturedStdout;

namespace {

// With `T` in place of each time stamp without leading zeros.
std::string without_time(std::string text) {
    for (size_t at = 0; (at = text.find("> 20", at)) != text.npos;) {
        const size_t begin = at += 2;
        const std::string stamp = text.substr(begin, text.find(" [", begin) - begin);
        int n[6] = {};
        sscanf(stamp.c_str(), "%d/%d/%d %d:%d:%d", &n[0], &n[1], &n[2], &n[3], &n[4], &n[5]);
        char sound[100];
        snprintf(sound, sizeof(sound), "%d/%d/%d %d:%d:%d", n[0], n[1], n[2], n[3], n[4], n[5]);
        if (stamp == sound) text.replace(begin, stamp.size(), "T");
    }
    return text;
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
    const std::string create = "CREATE TABLE \"20";
    ASSERT_NE(text.find(create), text.npos);
    const std::string table = text.substr(text.find(create) + create.size() - 2, 15);
    const std::string rows = "SELECT json_group_array(module || sequece || level || message) ";
    ASSERT_TRUE(
        sqlite3_cli_execute(*cli, "CREATE TABLE got AS " + rows + "AS a FROM \"" + table + "\""));
    EXPECT_EQ(json_text(sqlite3_cli_read(*cli, "got", "a").get()),
              R"(["o'r13it's \"so\"; --\n","o'r25x\n"])");
}

TEST(Xlog, NeedsOneSetup) {
    EXPECT_DEATH(Xlog::print(0, "m", "x"), "");
    Xlog::setup(3, "");
    EXPECT_DEATH(Xlog::setup(3, ""), "");
}
