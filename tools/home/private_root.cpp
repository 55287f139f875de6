#include "tools/home/private_root.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <sstream>

namespace fs = std::filesystem;

namespace {

constexpr char INSIDE[] = "RORI_PRIVATE_ROOT";

constexpr const char* BWRAP =
    "bwrap --die-with-parent --unshare-user --unshare-pid --unshare-net"
    " --uid 0 --gid 0 --cap-add CAP_NET_ADMIN --cap-add CAP_SYS_ADMIN"
    " --ro-bind /usr /usr --symlink usr/bin /bin --symlink usr/sbin /sbin"
    " --symlink usr/lib /lib --symlink usr/lib64 /lib64 --ro-bind /etc /etc"
    " --proc /proc --dev /dev --tmpfs /tmp --tmpfs /run --symlink /run /var/run"
    " --setenv PATH /usr/sbin:/usr/bin";

// What a gateway has on flash, what the peers keep, and the logs.
constexpr const char* FOLDERS[] = {"/appconfigs", "/customer", "/rori", "/cloud", "/radio", "/log"};

std::vector<std::string> bwrap_command(const std::string& keep) {
    std::istringstream fixed(BWRAP);
    std::vector<std::string> words(std::istream_iterator<std::string>(fixed), {});
    const auto add = [&](std::initializer_list<std::string> more) {
        words.insert(words.end(), more);
    };
    for (const char* folder : FOLDERS) {
        if (keep.empty()) {
            add({"--dir", folder});
        } else {
            std::error_code error;  // bubblewrap tells what is missing
            fs::create_directories(keep + folder, error);
            add({"--bind", keep + folder, folder});
        }
    }
    add({"--ro-bind", CHECKOUT, CHECKOUT, "--ro-bind", PROGRAMS, PROGRAMS});
    add({"--chdir", CHECKOUT, "--setenv", INSIDE, "1"});
    return words;
}

bool shell(const std::string& script) {
    return in_private_root() && std::system(script.c_str()) == 0;  // never on the machine itself
}

}  // namespace

bool in_private_root() {
    return std::getenv(INSIDE);
}

void enter_private_root(std::vector<std::string> args, const std::string& keep) {
    if (in_private_root()) return;
    std::vector<std::string> command = bwrap_command(keep);
    args.at(0) = fs::read_symlink("/proc/self/exe");
    command.insert(command.end(), args.begin(), args.end());

    std::vector<char*> argv;
    for (std::string& word : command) argv.push_back(word.data());
    argv.push_back(nullptr);
    execvp(argv[0], argv.data());
    std::perror(argv[0]);
    std::exit(1);
}

bool empty_private_root() {
    std::string folders;
    for (const char* folder : FOLDERS) folders += std::string(folder) + ' ';
    return shell("find " + folders + "-mindepth 1 -delete");
}

bool lay_cable() {
    std::ostringstream script;
    script << "{ ip link delete eth0; ip netns delete lan; } 2>/dev/null\n"
           << "set -e\n"
           << "in_lan() { nsenter --net=" << LAN_NAMESPACE << " \"$@\"; }\n"
           << "ip netns add lan\n"
           << "ip link add eth0 type veth peer name socket netns lan\n"
           << "ip address add " << GATEWAY_IP << "/24 dev eth0\n"
           << "ip link set eth0 up\n"
           << "in_lan ip address add " << LAN_IP << "/24 dev socket\n"
           << "in_lan ip link set socket up\n"
           << "in_lan ip link set lo up\n";
    return shell(script.str());
}
