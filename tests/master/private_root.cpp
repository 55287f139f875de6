/*
 * Replaces the running program with bubblewrap, which starts the same program again in its own
 * root and network. An environment variable set on that command line tells the second run that it
 * is inside, so enter_private_root() returns there instead of nesting another root.
 */
#include "master/private_root.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <sstream>

namespace {

constexpr char INSIDE[] = "RORI_PRIVATE_ROOT";

constexpr const char* BWRAP =
    "bwrap --die-with-parent --unshare-user --unshare-pid --unshare-net"
    " --uid 0 --gid 0 --cap-add CAP_NET_ADMIN"
    " --ro-bind /usr /usr --symlink usr/bin /bin --symlink usr/sbin /sbin"
    " --symlink usr/lib /lib --symlink usr/lib64 /lib64 --ro-bind /etc /etc"
    " --proc /proc --dev /dev --tmpfs /tmp --dir /appconfigs --dir /customer/nbx";

std::vector<std::string> words(const std::string& text) {
    std::istringstream in(text);
    return {std::istream_iterator<std::string>(in), {}};
}

}  // namespace

bool in_private_root() {
    return std::getenv(INSIDE);
}

void enter_private_root(std::vector<std::string> args) {
    if (in_private_root()) return;
    std::vector<std::string> command = words(BWRAP);
    for (const char* word : {"--ro-bind", PROGRAMS, PROGRAMS, "--setenv", INSIDE, "1"})
        command.emplace_back(word);
    // Resolved out here because /proc/self/exe would name another program once bubblewrap runs.
    args.at(0) = std::filesystem::read_symlink("/proc/self/exe");
    command.insert(command.end(), args.begin(), args.end());

    std::vector<char*> argv;
    for (std::string& word : command) argv.push_back(word.data());
    argv.push_back(nullptr);
    // Returns only when it fails, for instance when bwrap isn't installed.
    execvp(argv[0], argv.data());
    std::perror(argv[0]);
    std::exit(1);
}
