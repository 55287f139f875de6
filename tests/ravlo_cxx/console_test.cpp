/*
 * Captures what the console macros print and checks the layout of a line, the colour codes and the
 * way a failed assertion or an exit ends the process.
 */
#include "ravlo_cxx/console.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;

namespace {

void write() {
    KIT_WARN("%s: %d%%", "done", 50);
}

// The name alone has 65 characters, one more than a padded prefix.
void a_function_whose_name_leaves_no_room_for_any_blanks_in_the_prefix() {
    KIT_LINE("x");
}

}  // namespace

TEST(Console, LineHasPrefixOf64CharactersThenColourAndMessage) {
    CaptureStdout();
    write();
    const std::string line = GetCapturedStdout();
    EXPECT_THAT(line, MatchesRegex("\\[[0-9]+/[0-9]+/[0-9]+ [0-9][0-9]:[0-9][0-9]:[0-9][0-9]\\] "
                                   "console_test.cpp:[0-9]+ write # +.*\n"));
    // Characters 0 to 63 are the padded prefix, so the colour code starts at 64.
    EXPECT_EQ(line.substr(64), "\33[33;1mdone: 50%\33[0m\n");
}

TEST(Console, LongPrefixIsNotCut) {
    CaptureStdout();
    a_function_whose_name_leaves_no_room_for_any_blanks_in_the_prefix();
    EXPECT_THAT(GetCapturedStdout(), HasSubstr("in_the_prefix #x\33[0m\n"));
}

TEST(Console, AssertionDoesTheWorkAndEndsTheProcess) {
    int done = 0;
    KIT_ASSERT(++done);
    EXPECT_EQ(done, 1);
    const auto fail = [] {
        // Death tests match standard error only, so standard output is sent there too.
        dup2(STDERR_FILENO, STDOUT_FILENO);
        KIT_ASSERT(1 + 1 == 3);
    };
    EXPECT_DEATH(fail(), "Assertion `1 \\+ 1 == 3' failed");
}

TEST(Console, ExitTellsTheReason) {
    const auto leave = [] {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        ravlo::exit("no room", 7);
    };
    EXPECT_EXIT(leave(), testing::ExitedWithCode(7), "exit #.*exit code 7: no room");
}
