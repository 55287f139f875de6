// The table of commands that a person can type, and how a line finds its row.
//
// Each peer has its rows in a file of its own, as a function that gives a topic
// over the peer's class. The prompt of `./run` lists all topics
// (tools/home/home_commands.cpp); the peer's own program lists just that one.
#pragma once

#include <cstdint>
#include <functional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

using WORDS = std::vector<std::string>;

struct COMMAND_S {
    std::string name;  // one word or more: "list", "cloud off"
    // As the help shows them. Their number is checked before `run`: "[COUNT]" may
    // be missing, "DEVICE..." may come many times.
    std::string arguments;
    std::string help;     // one line
    std::string example;  // a whole line that works
    // Gets the words after the name. Returning is success; else see command_fail.
    std::function<void(const WORDS& args, std::ostream& out)> run;
};

struct TOPIC_S {
    std::string title;  // "lamps: those on Wi-Fi"; `help lamps` shows the topic
    std::vector<COMMAND_S> commands;
};
using TOPICS = std::vector<TOPIC_S>;

// The `run` of a row, from a function that takes its peer first.
template <class Peer>
auto command_on(Peer& peer, void (*run)(Peer&, const WORDS&, std::ostream&)) {
    return [&peer, run](const WORDS& args, std::ostream& out) { run(peer, args, out); };
}

constexpr int COMMAND_FAILED = 1;   // exit status: it was tried
constexpr int COMMAND_MISTAKE = 2;  // it was typed wrongly, and nothing was done

// Carries out one command, or `help`, which leads to topics, rows and examples, and returns its
// exit status. A failure is one line in `err`.
int command_run(const TOPICS& topics, const WORDS& words, std::ostream& out, std::ostream& err);
// The same for a typed line. Blanks part its words, except within quotes, which
// are taken off, and within a JSON object or array, which stays as it is.
int command_run_line(const TOPICS& topics, std::string_view line, std::ostream& out,
                     std::ostream& err);

// For `run`. These end the command, by an exception that command_run takes.
[[noreturn]] void command_fail(const std::string& why);
[[noreturn]] void command_mistake(const std::string& what);
// The word as a whole number; else a mistake that names the argument.
int64_t command_number(const std::string& word, std::string_view argument, int64_t least,
                       int64_t most);
bool command_on_or_off(const std::string& word);  // true for "on"; else "off", or a mistake
