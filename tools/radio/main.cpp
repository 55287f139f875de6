// rori-radio: the stand-in radio as a program.
//
//   rori-radio [--dir DIRECTORY] COMMAND
//
// `rori-radio start` is the radio; every other call is a command line to it. The
// words travel through a socket in its directory, each ended by a NUL, and back
// come the exit status in one byte and the output.
#include <poll.h>
#include <sys/signalfd.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <iostream>
#include <sstream>

#include "tools/radio/radio_commands.h"

namespace fs = std::filesystem;

namespace {

// In the working directory, since a socket's path must be short.
constexpr sockaddr_un ADDRESS = {AF_UNIX, "radio.socket"};

// join is connect or bind, which share a signature. The caller owns the descriptor; on failure it
// is closed and -1 comes back.
int open_socket(decltype(&connect) join) {
    const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
    if (join(fd, reinterpret_cast<const sockaddr*>(&ADDRESS), sizeof(ADDRESS)) == 0) return fd;
    close(fd);
    return -1;
}

// The shutdown at the end is what ends the text: receive_all at the other side reads until then,
// so without it both sides would wait for each other. MSG_NOSIGNAL makes a peer that has gone end
// the loop instead of killing the process with SIGPIPE.
void send_all(int fd, std::string_view text) {
    for (ssize_t size = 0; !text.empty(); text.remove_prefix(size_t(size)))
        if ((size = send(fd, text.data(), text.size(), MSG_NOSIGNAL)) <= 0) break;
    shutdown(fd, SHUT_WR);
}

std::string receive_all(int fd) {
    std::string text;
    std::array<char, 4096> chunk;
    for (ssize_t size = 0; (size = read(fd, chunk.data(), chunk.size())) > 0;)
        text.append(chunk.data(), size_t(size));
    return text;
}

TOPICS topics(StandInRadio& radio) {
    const auto again = [](const WORDS&, std::ostream&) { command_fail("the radio runs already"); };
    return {{"rori-radio [--dir DIRECTORY] COMMAND",
             {{"start", "[--port PATH] [--lock-salt TEXT]", "run the radio here", "start", again}}},
            radio_commands(radio)};
}

void answer(StandInRadio& radio, int fd) {
    WORDS words;
    std::istringstream request(receive_all(fd));
    for (std::string word; std::getline(request, word, '\0');) words.push_back(word);
    std::ostringstream out;
    // Errors and results go into the same text; the status byte tells ask which stream to print it
    // on.
    const int status = command_run(topics(radio), words, out, out);
    send_all(fd, char(status) + out.str());
    close(fd);
}

int serve(const std::string& port, const std::string& lock_salt) {
    // Blocked in every thread, so that they come here for the orderly end.
    sigset_t ends;
    sigemptyset(&ends);
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&ends, number);
    // A new thread inherits this mask, so it must be set before radio.start.
    pthread_sigmask(SIG_BLOCK, &ends, nullptr);

    // A socket file left by a radio that was killed would make bind fail. main comes here only
    // after connect found nobody behind it.
    unlink(ADDRESS.sun_path);
    pollfd fds[] = {{open_socket(bind), POLLIN, 0}, {signalfd(-1, &ends, 0), POLLIN, 0}};
    RADIO_OPTIONS_S options = {.port = port, .join_gap_ms = RADIO_ROOM_JOIN_GAP_MS};
    options.lock_salt = lock_salt;
    options.tell = [](std::string_view line) { std::cout << line << std::endl; };
    StandInRadio radio;
    if (listen(fds[0].fd, SOMAXCONN) != 0 || radio.start(fs::current_path(), options) != 0) {
        std::cerr << "the radio does not start\n";
        return COMMAND_FAILED;
    }
    std::cout << "radio at " << radio.port() << std::endl;
    // Waits without a limit and answers one caller at a time on this thread. A signal makes the
    // second descriptor readable, which ends the loop before another caller is accepted.
    while (poll(fds, std::size(fds), -1) > 0 && !fds[1].revents)
        answer(radio, accept(fds[0].fd, nullptr, nullptr));
    unlink(ADDRESS.sun_path);
    return 0;
}

int ask(int fd, const WORDS& words) {
    std::string request;
    for (const std::string& word : words) request += word + '\0';
    send_all(fd, request);
    const std::string reply = receive_all(fd);
    // The radio puts a status byte in front of even an empty output, so an empty reply means that
    // nobody answered. An fd of -1 also ends here, since sending and reading on it fail.
    if (reply.empty()) {
        std::cerr << "the radio does not run; start it with: rori-radio start\n";
        return COMMAND_FAILED;
    }
    (reply[0] ? std::cerr : std::cout) << reply.substr(1);
    return reply[0];
}

// Takes the option and its value out of the words.
std::string take_option(WORDS& words, std::string_view name, std::string otherwise) {
    const auto option = std::ranges::find(words, name);
    // Under two words are left when the option is absent or stands last without a value; then the
    // words stay as they are.
    if (words.end() - option < 2) return otherwise;
    const std::string value = option[1];
    words.erase(option, option + 2);
    return value.empty() ? otherwise : value;
}

std::string absolute(const std::string& path) {
    return path.empty() ? path : fs::absolute(path).string();
}

}  // namespace

int main(int argc, char** argv) {
    WORDS words(argv + 1, argv + argc);
    const char* home = getenv("HOME");
    // Paths are made absolute before chdir changes what a relative one means.
    const std::string dir =
        absolute(take_option(words, "--dir", fs::path(home ? home : ".") / ".rori-radio"));
    const std::string port = absolute(take_option(words, "--port", ""));
    const std::string lock_salt = take_option(words, "--lock-salt", "");
    if (words.empty()) words = {"help"};
    if (StandInRadio unstarted; words[0] == "help" || words[0] == "kinds")
        return command_run(topics(unstarted), words, std::cout, std::cerr);

    const bool starts = words == WORDS{"start"};
    std::error_code failure;
    if (starts) fs::create_directories(dir, failure);
    const bool in_dir = chdir(dir.c_str()) == 0;
    const int fd = in_dir ? open_socket(connect) : -1;
    // A start tries to connect first: a radio that takes it gets the word and refuses. This
    // process becomes the radio only when none does.
    if (!starts || fd >= 0) return ask(fd, words);
    if (in_dir) return serve(port, lock_salt);
    std::cerr << dir << " can't be made\n";
    return COMMAND_FAILED;
}
