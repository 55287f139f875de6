// rori-home: the inside of ./run. Starts all there is in a home, then takes
// commands: from its arguments, from a pipe, or at a prompt.
//
//   rori-home FOLDER [-c COMMAND]     FOLDER keeps the home from one run to the next
#include <pthread.h>
#include <termios.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <iostream>
#include <sstream>

#include "tools/home/home.h"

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
    topics.push_back({"The end, also by Ctrl-C",
                      {{"exit", "", "stop the home; it keeps all it has", "exit", end},
                       {"quit", "", "the same", "quit", end}}});
    return topics;
}

// Up to the first failure, whose status it gives.
int run_lines(const TOPICS& topics, std::istream& in) {
    for (std::string line; std::getline(in, line);)
        if (const int status = command_run_line(topics, line, std::cout, std::cerr)) return status;
    return 0;
}

void prompt(const TOPICS& topics) {
    std::cout << "Try: list, or: set gw 1 true. The end is: exit. More: help.\n"
              << "The logs are in .run/log/." << std::endl;
    rl_variable_bind("enable-bracketed-paste", "off");  // pasted lines run one by one
    while (char* line = readline("home> ")) {
        if (*line) add_history(line);
        (void)command_run_line(topics, line, std::cout, std::cerr);  // it has said what is wrong
        free(line);
    }
    std::cout << '\n';
}

}  // namespace

int main(int argc, char** argv) {
    const WORDS args(argv, argv + argc);
    const bool has_command = args.size() == 4 && args[2] == "-c";
    if (args.size() != 2 && !has_command) {
        std::cerr << "usage: ./run [-c COMMAND]\n";
        return COMMAND_MISTAKE;
    }
    // A Ctrl-C must not end bubblewrap, which would kill us before we have saved.
    signal(SIGINT, SIG_IGN);
    enter_private_root(args, args[1]);

    Home home;
    leave_at_signal(home);
    const TOPICS topics = prompt_commands(home);
    std::ostringstream joined;
    if (!home.open() || !home.gateway.start({MASTER}, true) ||
        command_run(topics, {"bind"}, joined, std::cerr) != 0) {
        std::cerr << "the home does not start; the logs are in " << args[1] << "/log/\n";
        leave(home, COMMAND_FAILED);
    }

    std::istringstream command(has_command ? args[3] : "");
    if (has_command) leave(home, run_lines(topics, command));
    if (!isatty(STDIN_FILENO)) leave(home, run_lines(topics, std::cin));
    std::cout << joined.str();
    prompt(topics);
    leave(home, 0);
}
