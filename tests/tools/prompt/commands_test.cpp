/*
 * Checks the command prompt as its user meets it: one line goes in, and a status and the exact
 * text come out. A small table of commands stands in for a real one, and each case runs a line
 * against it through command_run_line(). The cases cover finding the row, splitting the words,
 * counting them against the usage, and the help.
 */
#include "tools/prompt/commands.h"

#include <gtest/gtest.h>

#include <sstream>

namespace {

// Puts each word in brackets, which shows where the line was split: JSON and quoted text must
// arrive as one word.
void echo(const WORDS& args, std::ostream& out) {
    for (const std::string& word : args) out << '<' << word << '>';
}

// "ring" and "ring off" overlap on purpose: the longer name must win, or "ring off" would print
// <off>.
const TOPICS TABLE = {
    {"bells: at the doors",
     {
         {"ring", "DOOR [TIMES]", "ring there", "ring front", echo},
         {"ring off", "", "silence", "ring off", [](auto&, auto&) { command_fail("it is stuck"); }},
         {"tune add", "ID [when A B]... NOTE...", "a new tune", "tune add 1 c", echo},
         {"tune play", "ID", "play it", "tune play 1",
          [](auto& args, auto& out) { out << command_number(args[0], "ID", 1, 9); }},
     }},
};

TEST(Commands, ALineFindsItsRowOrGetsOneLineBack) {
    // Status 0 is success, 1 a command that failed by itself, and 2 a line that never got to run.
    const struct {
        const char* line;
        int status;
        const char* says;
    } cases[] = {
        {"  ", 0, ""},
        {" ring  front\t2 ", 0, "<front><2>"},
        {R"(ring {"a": ["} \"", 1]} [1, 2])", 0, R"(<{"a": ["} \"", 1]}><[1, 2]>)"},
        {R"(ring '{"a":1}' "back door")", 0, R"(<{"a":1}><back door>)"},
        {"tune add 1 c d e f g", 0, "<1><c><d><e><f><g>"},
        {"tune play 9", 0, "9"},
        {"help", 0,
         "For a start:\nThe rest by topic, as in: help rules\n  bells\n"
         "help all shows everything, help COMMAND an example.\n"},
        {"help bells", 0,
         "bells: at the doors\n  ring DOOR [TIMES]                 ring there\n"
         "  ring off                          silence\n  tune add ID [when A B]... NOTE...\n"
         "                                    a new tune\n  tune play ID                      play "
         "it\n"},
        {"help ring off", 0, "ring off\n  silence\n  Example: ring off\n"},
        {"ring off", 1, "it is stuck\n"},
        {"ring", 2, "usage: ring DOOR [TIMES]\n"},
        {"ring a b c", 2, "usage: ring DOOR [TIMES]\n"},
        {"tune add 1", 2, "usage: tune add ID [when A B]... NOTE...\n"},
        {"tune stop", 2, "there is only: tune add, tune play\n"},
        {"tune play 1x", 2, "ID takes a whole number from 1 to 9, not \"1x\"\n"},
        {"rign", 2, "there is no command \"rign\"; help lists them\n"},
        {"ring {1", 2, "this JSON has no end: {1\n"},
        {"ring 'a", 2, "this quote has no end: 'a\n"},
    };
    for (const auto& c : cases) {
        std::ostringstream out;
        // Both streams are the same, so says holds normal output and errors alike.
        EXPECT_EQ(command_run_line(TABLE, c.line, out, out), c.status) << c.line;
        EXPECT_EQ(out.str(), c.says) << c.line;
    }
}

}  // namespace
