#include "tal_zigbee_host_slabs/host_child.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>

#include "gw_cntl/rori_iot_config.h"
#include "runtime/json_ptr.h"
#include "runtime/steps.h"
#include "runtime/sw_timer.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/loop/host_process.h"
#include "tal_zigbee_host_slabs/rori_gw_host_init.h"

namespace {

constexpr char CHILD_NAME[] = "Silicon_host";
// The child's descriptors.
constexpr int SOCKET_FD = 3, CONFIG_FD = 4, FIRST_UNUSED_FD = 5;

// The paths have the names of the gateway's configuration, which the child sets from them.
constexpr std::pair<const char*, std::string ZB_HOST_CFG_S::*> TEXTS[] = {
    {"dev_name", &ZB_HOST_CFG_S::dev_name},       {"storage_path", &ZB_HOST_CFG_S::storage_path},
    {"backup_path", &ZB_HOST_CFG_S::backup_path}, {"bin_path", &ZB_HOST_CFG_S::bin_path},
    {"cache_path", &ZB_HOST_CFG_S::cache_path},   {"safe_mode_key", &ZB_HOST_CFG_S::safe_mode_key},
};
constexpr std::pair<const char*, bool ZB_HOST_CFG_S::*> FLAGS[] = {
    {"cts", &ZB_HOST_CFG_S::cts},
    {"dev_txt_sta", &ZB_HOST_CFG_S::dev_txt_sta},
    {"engr_mode", &ZB_HOST_CFG_S::engr_mode},
};

std::string config_text(const ZB_HOST_CFG_S& cfg) {
    const JSON_PTR root(cJSON_CreateObject());
    for (const auto& [name, text] : TEXTS)
        cJSON_AddStringToObject(root.get(), name, (cfg.*text).c_str());
    for (const auto& [name, flag] : FLAGS) cJSON_AddNumberToObject(root.get(), name, cfg.*flag);
    cJSON_AddNumberToObject(root.get(), "log_level", cfg.log_level);
    cJSON_AddNumberToObject(root.get(), "parent", getpid());
    return json_text(root);
}

ZB_HOST_CFG_S config_of(const cJSON* root) {
    ZB_HOST_CFG_S cfg{.log_level = uint8_t(json_number(root, "log_level")), .thread_mode = false};
    for (const auto& [name, text] : TEXTS) cfg.*text = json_string(root, name);
    for (const auto& [name, flag] : FLAGS) cfg.*flag = json_number(root, name) != 0;
    return cfg;
}

// Out of the way of the numbers that the child is to have.
StoreFile high_copy(int fd) {
    return StoreFile(fcntl(fd, F_DUPFD_CLOEXEC, FIRST_UNUSED_FD));
}

// The end to read of a pipe that holds all of `text`. A key must not be an argument.
StoreFile pipe_with(const std::string& text) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return {};
    const StoreFile out(ends[0]), in(ends[1]);
    if (write(in.fd(), text.data(), text.size()) != ssize_t(text.size())) return {};
    return high_copy(out.fd());
}

JSON_PTR read_config() {
    const StoreFile in(CONFIG_FD);
    std::string text;
    char block[512];
    for (ssize_t size = 0; (size = read(in.fd(), block, sizeof block)) > 0;)
        text.append(block, size);
    return JSON_PTR(cJSON_Parse(text.c_str()));
}

int run_host(const cJSON* root) {
    const ZB_HOST_CFG_S cfg = config_of(root);
    rori_gw_host_socket_adopt(SOCKET_FD);
    // The key-value store and the log sequences belong to the gateway's process.
    const STEP_S steps[] = {
        {"rori base utilities init err ", rori_base_utilities_init},
        {"tal_sw_timer_init err ", tal_sw_timer_init},
        {"rori_set_config err: ", [&] { return rori_set_config(root); }},
        {"rcd_db_init err ", [&] { return rcd_db_init(cfg.storage_path); }},
        {"rori_gw_host_main err ", [&] { return rori_gw_host_main(cfg); }},
    };
    return run_steps(steps);
}

}  // namespace

int host_child_spawn(const ZB_HOST_CFG_S& cfg, int socket, pid_t& child) {
    std::vector<std::string> args = rori_gw_host_command_line(cfg);
    std::vector<char*> argv;
    for (std::string& arg : args) argv.push_back(arg.data());
    argv.push_back(nullptr);
    const StoreFile port = high_copy(socket), config = pipe_with(config_text(cfg));

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    int error = posix_spawn_file_actions_adddup2(&files, port.fd(), SOCKET_FD);
    if (error == 0) error = posix_spawn_file_actions_adddup2(&files, config.fd(), CONFIG_FD);
    if (error == 0) error = posix_spawn_file_actions_addclosefrom_np(&files, FIRST_UNUSED_FD);
    if (error == 0)
        error = posix_spawn(&child, "/proc/self/exe", &files, nullptr, argv.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (error == 0) return 0;
    PR_ERR("ERROR:fork() failed! %s", std::strerror(error));
    return -1;
}

void host_child_wait(pid_t child) {
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    PR_ERR("zigbee host process %d has ended, status:0x%x", child, status);
}

bool host_child_is_this(int argc, const char* const* argv) {
    return argc > 0 && std::strcmp(argv[0], CHILD_NAME) == 0;
}

void host_child_main() {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    prctl(PR_SET_NAME, CHILD_NAME);
    fcntl(SOCKET_FD, F_SETFD, FD_CLOEXEC);
    std::printf("this is child process, pid is %d\n", getpid());
    const JSON_PTR root = read_config();
    // A parent that has died already sends no signal.
    if (json_number(root.get(), "parent") == getppid()) (void)run_host(root.get());  // logged
    std::puts("Error:child is exit.");
    std::fflush(stdout);
    _exit(1);  // not exit(): other threads still run
}
