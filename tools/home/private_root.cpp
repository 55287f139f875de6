/*
 * Starts the program again under bubblewrap and builds, with shell scripts around `ip`, the
 * network that the home's machines share. enter_private_root has to come first: the scripts go
 * through shell(), which refuses to run outside. Then lay_cable gives a single gateway its link,
 * or lay_bridge makes bridge0, which add_machine needs for its ports. Both begin by removing
 * earlier links and namespaces, so machines have to be added again after them.
 */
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

// Split at white space by bwrap_command, so no word in here can hold a space. With a pid namespace
// of its own, all processes inside end with its first one. /own stands first in PATH, so its
// reboot is found before a real one.
constexpr const char* BWRAP =
    "bwrap --die-with-parent --unshare-user --unshare-pid --unshare-net"
    " --uid 0 --gid 0 --cap-add CAP_NET_ADMIN --cap-add CAP_NET_RAW --cap-add CAP_SYS_ADMIN"
    " --ro-bind /usr /usr --symlink usr/bin /bin --symlink usr/sbin /sbin"
    " --symlink usr/lib /lib --symlink usr/lib64 /lib64 --ro-bind /etc /etc"
    " --proc /proc --dev /dev --tmpfs /tmp --tmpfs /run --symlink /run /var/run"
    // Nobody here can reboot: a program that tries finds out, and ends.
    " --symlink /usr/bin/false /own/reboot --setenv PATH /own:/usr/sbin:/usr/bin";

// What a gateway has on flash, what the peers keep, and the logs.
constexpr const char* FOLDERS[] = {"/appconfigs", "/customer", "/rori",    "/cloud",
                                   "/radio",      "/log",      "/machines"};
constexpr const char* MACHINE_FOLDERS[] = {"/appconfigs", "/customer", "/rori"};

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
    // bubblewrap works through its options in order. These binds come after the empty /tmp, so a
    // checkout or build that lies under /tmp stays visible.
    add({"--ro-bind", CHECKOUT, CHECKOUT, "--ro-bind", PROGRAMS, PROGRAMS});
    add({"--chdir", CHECKOUT, "--setenv", INSIDE, "1"});
    return words;
}

// system() gives the status of the whole script, which is that of its last command unless `set -e`
// stops it earlier. REMOVE_NETWORK sets that only at its end, so a deletion may fail, but no step
// after it.
bool shell(const std::string& script) {
    return in_private_root() && std::system(script.c_str()) == 0;  // never on the machine itself
}

// Links first: those of a namespace that is deleted go only some time later.
constexpr char REMOVE_NETWORK[] = R"(
    for link in $(ip -brief link | cut -d' ' -f1 | cut -d@ -f1); do
        [ "$link" = lo ] || ip link delete "$link"
    done
    ip -all netns delete
    set -e
)";

const MACHINE_S PHONES = {.name = "lan", .ip = LAN_IP, .interface = "socket"};

// Makes the machine's namespace, and a cable from there that ends here under the name `end`.
std::string cable_script(const MACHINE_S& machine, const std::string& end) {
    const std::string there = "nsenter --net=" + machine_namespace(machine) + " ip ";
    std::ostringstream script;
    // For a machine "lamps" with the default names, this makes the link "lamps" here and eth0 in
    // the namespace "lamps". The port's name is an interface name, which Linux limits to 15
    // characters.
    script << "ip netns add " << machine.name << '\n'
           << "ip link add name " << end << " up type veth peer name "
           << machine.interface << " netns " << machine.name << '\n'
           << there << "address add " << machine.ip << "/24 dev " << machine.interface << '\n'
           << there << "link set dev " << machine.interface << " up\n"
           << there << "link set lo up\n";
    return script.str();
}

}  // namespace

bool in_private_root() {
    return std::getenv(INSIDE);
}

void enter_private_root(std::vector<std::string> args, const std::string& keep) {
    if (in_private_root()) return;
    std::vector<std::string> command = bwrap_command(keep);
    // The full path, because --chdir changes the folder that a relative one would start from.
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
    // -mindepth 1 spares the folders themselves, which can be mount points.
    return shell("find " + folders + "-mindepth 1 -delete");
}

bool lay_cable() {
    std::ostringstream script;
    script << REMOVE_NETWORK << cable_script(PHONES, "eth0")  //
           << "ip address add " << GATEWAY_IP << "/24 dev eth0\n";
    return shell(script.str());
}

bool lay_bridge() {
    // With a MAC of its own; else it takes a port's, and changes it when that one leaves.
    std::ostringstream script;
    script << REMOVE_NETWORK << "ip link add bridge0 address 02:00:00:00:00:01 up type bridge\n"
           << "ip address add " << BRIDGE_IP << "/24 dev bridge0\n"
           << cable_script(PHONES, PHONES.port);
    // cable_script only makes the phones' link; plugging it is what ties it to bridge0.
    return shell(script.str()) && plug_machine(PHONES, true);
}

bool add_machine(const MACHINE_S& machine) {
    // A second machine of the same name fails at `ip netns add`, and `set -e` ends the script
    // there.
    std::string script = "set -e\n" + cable_script(machine, machine.port);
    for (const char* folder : MACHINE_FOLDERS)
        script += "mkdir -p " + machine_root(machine) + folder + '\n';
    return shell(script) && plug_machine(machine, true);
}

bool add_address(const MACHINE_S& machine, const std::string& ip) {
    return shell("nsenter --net=" + machine_namespace(machine) + " ip address add " + ip +
                 "/24 dev " + machine.interface);
}

bool move_machine(const MACHINE_S& machine, const std::string& ip) {
    const std::string there = "nsenter --net=" + machine_namespace(machine) + " ip address ";
    // The flush also drops what add_address has added.
    return shell(there + "flush dev " + machine.interface + " && " + there + "add " + ip +
                 "/24 dev " + machine.interface);
}

bool plug_machine(const MACHINE_S& machine, bool on) {
    return shell("ip link set dev " + machine.port + (on ? " master bridge0" : " nomaster"));
}

bool set_machine_apart(const MACHINE_S& machine, bool on) {
    return shell("ip link set dev " + machine.port + " type bridge_slave isolated " +
                 (on ? "on" : "off"));
}

std::string machine_root(const MACHINE_S& machine) {
    // Empty means this root's own folders: machine_command then binds /customer to itself.
    return machine.own_folders ? "/machines/" + machine.name : "";
}

std::string machine_namespace(const MACHINE_S& machine) {
    return "/run/netns/" + machine.name;
}

std::vector<std::string> machine_command(const MACHINE_S& machine) {
    std::string script = "set -e\n";
    for (const char* folder : MACHINE_FOLDERS)
        script += "mount -n --bind " + machine_root(machine) + folder + ' ' + folder + '\n';
    // The new /tmp must not hide the checkout or the build, which may lie in the old one.
    script += R"(mkdir -p /run/tmp
        mount -n -t tmpfs tmp /run/tmp
        for kept in "$1" "$2"; do
            case $kept in /tmp/*) mkdir -p "/run$kept"; mount -n --rbind "$kept" "/run$kept"; esac
        done
        mount -n --rbind /run/tmp /tmp
        shift 2
        exec "$@")";
    // sh takes "machine" as $0, and the two paths as $1 and $2; `shift 2` leaves the command that
    // the caller appends. nsenter, unshare and sh each replace themselves by exec, so the pid
    // stays the program's. The binds stay within the mount namespace that unshare makes.
    return {"nsenter", "--net=" + machine_namespace(machine),
            "unshare", "--mount",
            "sh",      "-c",
            script,    "machine",
            CHECKOUT,  PROGRAMS};
}
