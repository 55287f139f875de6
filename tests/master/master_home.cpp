/*
 * Sets up a fresh home for the gateway program and runs that program as a child process. open()
 * comes first, since it clears the old files, makes the network and writes the configuration that
 * the program is started with. After that start() and cut_power() or ends_by_itself() can take
 * turns on the same home, with the child's pid in master and 0 there when none runs.
 */
#include "master/master_home.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <fstream>

#include "master/private_root.h"
#include "tests/eventually.h"

namespace {

// Both the configuration file and cloud.add() get these three, so that the gateway and the cloud
// agree on who it is.
constexpr char UUID[] = "rori0123456789ab";
constexpr char AUTH_KEY[] = "0123456789abcdef0123456789abcdef";
constexpr char PID[] = "homegateway00001";

// Of a home before this one, nothing stays.
constexpr char EMPTY[] =
    "rm -rf /tmp/cloud /tmp/master.log /customer/nbx/*; ip link delete eth0 2>/dev/null; true";
// Both ends are set up because a veth interface has no carrier while its peer is down.
constexpr char NETWORK[] =
    "ip link add eth0 type veth peer name socket && ip address add 10.0.0.2/24 dev eth0 &&"
    "ip link set eth0 up && ip link set socket up";

void log_line(std::string_view line) {
    std::ofstream(MASTER_LOG, std::ios::app) << "cloud: " << line << std::endl;
}

}  // namespace

bool MasterHome::open(CLOUD_OPTIONS_S options) {
    if (!in_private_root()) return false;  // else it would clear this machine
    options.tell = log_line;
    if (std::system(EMPTY) != 0 || std::system(NETWORK) != 0 ||
        cloud.start("/tmp/cloud", options) != 0)
        return false;
    std::ofstream("/appconfigs/config_nbx.json")
        << R"({"storage_path":"/customer/nbx/","uuid":")" << UUID << R"(","authkey":")" << AUTH_KEY
        << R"(","pid":")" << PID << R"(","rori":{"cloud":)" << cloud.config() << "}}";
    return cloud.add(UUID, AUTH_KEY, PID) == 0;
}

bool MasterHome::start(std::vector<std::string> command) {
    std::vector<char*> argv;
    // These pointers go into the strings of command, which is a copy of the caller's and lives
    // until the spawn is done.
    for (std::string& word : command) argv.push_back(word.data());
    argv.push_back(nullptr);
    posix_spawn_file_actions_t output;
    posix_spawn_file_actions_init(&output);
    posix_spawn_file_actions_addopen(&output, STDOUT_FILENO, MASTER_LOG,
                                     O_WRONLY | O_CREAT | O_APPEND, 0600);
    posix_spawn_file_actions_adddup2(&output, STDOUT_FILENO, STDERR_FILENO);
    const int ret = posix_spawn(&master, argv[0], &output, nullptr, argv.data(), environ);
    posix_spawn_file_actions_destroy(&output);
    return ret == 0;
}

void MasterHome::cut_power() {
    // A pid of 0 would make kill() hit the test's whole process group. It also lets the destructor
    // come after an earlier cut.
    if (master <= 0) return;
    kill(master, SIGKILL);
    waitpid(master, nullptr, 0);
    master = 0;
}

bool MasterHome::ends_by_itself() {
    int status = -1;
    if (!eventually([&] { return waitpid(master, &status, WNOHANG) == master; })) return false;
    master = 0;
    return status == 0;
}

bool MasterHome::join() {
    return cloud.bind() == 0 && cloud.wait_session();
}

bool MasterHome::obeys(int value) {
    // The value is sent anew in each round. A round without a report fails too, as cJSON gives NaN
    // for a missing item and that equals nothing.
    return eventually([&] {
        return cloud.set("gw", 2, std::to_string(value)) == 0 &&
               cJSON_GetNumberValue(cloud.wait_report("gw", 2, 200).get()) == value;
    });
}
