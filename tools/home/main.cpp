// rori-home: the inside of ./run. Starts all there is in a home, then takes
// commands: from its arguments, from a pipe, or at a prompt.
//
//   rori-home FOLDER [--gateways COUNT | --installer] [-c COMMAND]
//
// FOLDER keeps the home from one run to the next; one of several gateways lies in
// its subfolder "cluster", an installer's site in "site".
#include <pthread.h>
#include <termios.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <iostream>
#include <optional>
#include <sstream>

#include "tools/home/home_start.h"

// Last, because they need <cstdio> and bring macros.
#include <readline/history.h>
#include <readline/readline.h>

namespace {

// Everything in the private root ends with this process.
[[noreturn]] void leave(Home& home, int status) {
    (void)home.cloud.save();  // tells its failure in the log
    home.radio.stop();
    std::cout.flush();
    _exit(status);  // not exit(): other threads still run
}

// Call it before there is another thread: they must all block these signals.
void leave_at_signal(Home& home) {
    sigset_t ends;
    sigemptyset(&ends);
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&ends, number);
    pthread_sigmask(SIG_BLOCK, &ends, nullptr);
    rl_catch_signals = 0;
    termios terminal = {};
    const bool has_terminal = tcgetattr(STDIN_FILENO, &terminal) == 0;
    std::thread([=, &home] {
        int number = 0;
        sigwait(&ends, &number);
        if (has_terminal) tcsetattr(STDIN_FILENO, TCSANOW, &terminal);
        if (has_terminal) std::cout << '\n';
        leave(home, 0);
    }).detach();
}

TOPICS prompt_commands(Home& home) {
    const auto end = [&home](const WORDS&, std::ostream&) { leave(home, 0); };
    TOPICS topics = home_commands(home);
    topics.push_back({"end: also by Ctrl-C",
                      {{"exit", "", "stop the home; it keeps all it has", "exit", end},
                       {"quit", "", "the same", "quit", end}}});
    return topics;
}

// Nothing in the home says so, and much goes wrong by it.
void say_if_disk_is_full() {
    constexpr uintmax_t ENOUGH_BYTES = 64 << 10;
    std::error_code error;
    const auto space =
        std::filesystem::space(std::filesystem::path(home_log_path("master")).parent_path(), error);
    if (!error && space.available < ENOUGH_BYTES) std::cerr << "the disk is full" << std::endl;
}

int run_line(const TOPICS& topics, const std::string& line) {
    const int status = command_run_line(topics, line, std::cout, std::cerr);
    say_if_disk_is_full();
    return status;
}

// Up to the first failure, whose status it gives.
int run_lines(const TOPICS& topics, std::istream& in) {
    for (std::string line; std::getline(in, line);)
        if (const int status = run_line(topics, line)) return status;
    return 0;
}

void prompt(const TOPICS& topics, bool is_cluster, const std::string& logs) {
    const bool is_site = std::filesystem::exists(INSTALLER_FLAG);
    std::cout << "Try: "
              << (is_site      ? "installer begin"
                  : is_cluster ? "list, or: set gw1 1 true"
                               : "list, or: set gw 1 true")
              << ". The end is: exit. More: help.\n"
              << "The logs are in " << logs << '.' << std::endl;
    rl_variable_bind("enable-bracketed-paste", "off");  // pasted lines run one by one
    while (char* line = readline("home> ")) {
        if (*line) add_history(line);
        (void)run_line(topics, line);  // it has said what is wrong
        free(line);
    }
    std::cout << '\n';
}

struct OPTIONS_S {
    std::string folder;
    HOME_START_S start = {.master = {MASTER}, .kembr = {KEMBR}};
    std::optional<std::string> command;
};

bool read_options(const WORDS& args, OPTIONS_S& out) {
    if (args.size() < 2 || args[1].starts_with('-')) return false;  // it is no folder
    WORDS others;
    for (size_t i = 2; i < args.size(); i++) {
        if (args[i] == "-c" && i + 1 < args.size())
            out.command = args[++i];
        else
            others.push_back(args[i]);
    }
    if (!home_read_options(others, out.start)) return false;
    out.folder = args[1];
    if (out.start.gateways > 0) out.folder += "/cluster";
    if (out.start.installer) out.folder += "/site";
    return true;
}

}  // namespace

int main(int argc, char** argv) {
    const WORDS args(argv, argv + argc);
    OPTIONS_S options;
    if (!read_options(args, options)) {
        std::cerr << "usage: ./run [--gateways 1..9 | --installer] [-c COMMAND]\n";
        return COMMAND_MISTAKE;
    }
    // A Ctrl-C must not end bubblewrap, which would kill us before we have saved.
    signal(SIGINT, SIG_IGN);
    enter_private_root(args, options.folder);

    Home home;
    leave_at_signal(home);
    std::ostringstream joined;
    const std::string logs = options.folder + "/log/";
    if (!home_start(home, options.start, joined)) {
        std::cerr << "the home does not start; the logs are in " << logs << '\n';
        say_if_disk_is_full();
        leave(home, COMMAND_FAILED);
    }

    const TOPICS topics = prompt_commands(home);
    std::istringstream command(options.command.value_or(""));
    if (options.command) leave(home, run_lines(topics, command));
    if (!isatty(STDIN_FILENO)) leave(home, run_lines(topics, std::cin));
    std::cout << joined.str();
    prompt(topics, options.start.gateways > 0, logs);
    leave(home, 0);
}
