#include "ravlo_cxx/process_utils.h"

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <thread>

#include "ravlo_cxx/console.h"
#include "ravlo_cxx/obj_registry.h"
#include "ravlo_cxx/queue_utils.h"

namespace {

constexpr int KILL_INTERVAL_MS = 50;
constexpr int KILL_TRIES = 20;

// Held through whole operations, which call each other.
std::recursive_mutex& mutex() {
    static auto* mtx = new std::recursive_mutex;
    return *mtx;
}

bool next_is_sigkill = true;  // guarded by mutex()

std::string base_name(const std::string& path) {
    return path.substr(path.rfind('/') + 1);
}

// A signal handler may do next to nothing, so it only wakes this thread.
int signal_pipe[2] = {-1, -1};

void on_signal(int signal_number) {
    const int saved = errno;
    const auto byte = static_cast<char>(signal_number);
    (void)!write(signal_pipe[1], &byte, 1);
    errno = saved;
}

void wait_for_signals() {
    char signal_number = 0;
    while (read(signal_pipe[0], &signal_number, 1) == 1) {
        if (void* process = obj_registry_get("process")) {
            static_cast<ravlo::proInterface*>(process)->shutdown();
            continue;
        }
        signal(signal_number, SIG_DFL);
        kill(getpid(), signal_number);
    }
}

void handle(int signal_number) {
    static std::once_flag once;
    std::call_once(once, [] {
        KIT_ASSERT(pipe2(signal_pipe, O_CLOEXEC) == 0);
        std::thread(wait_for_signals).detach();
    });
    signal(signal_number, on_signal);
}

}  // namespace

namespace ravlo {

Process_utils& Process_utils::getInstance() {
    static auto* instance = new Process_utils(SIGINT);
    return *instance;
}

Process_utils::Process_utils(int signal) {
    if (signal != -1) handle(signal);
}

Process_utils::PROGRAM_S* Process_utils::find(const std::string& program) {
    const auto it = std::ranges::find(programs_, base_name(program),
                                      [](const PROGRAM_S& known) { return base_name(known.path); });
    return it == programs_.end() ? nullptr : &*it;
}

int Process_utils::reg(const std::string& path, const std::string& arguments, bool background,
                       const std::string& output_file) {
    const std::lock_guard lock(mutex());
    KIT_SHOW(path);
    if (!kill_9(path, KILL_INTERVAL_MS, KILL_TRIES)) return 0;
    KIT_SHOW(path);
    programs_.push_back({path, arguments, background, output_file});
    return 1;
}

int Process_utils::run(const std::string& program) {
    const std::lock_guard lock(mutex());
    if (!kill_9(program, KILL_INTERVAL_MS, KILL_TRIES)) return 0;
    PROGRAM_S* known = find(program);
    const pid_t pid = known ? start(*known) : -1;
    if (pid <= 0) {
        KIT_FAIL("RUN %s Failed...", program.c_str());
        return 0;
    }
    KIT_GOOD("running...pid[%d]", pid);
    known->pid = pid;
    known->watched = true;
    return 1;
}

pid_t Process_utils::start(const PROGRAM_S& program) {
    std::string command = program.path;
    if (!program.arguments.empty()) command += " " + program.arguments;
    if (!program.output_file.empty()) command += " >" + program.output_file;
    if (program.background) command += " &";
    fprintf(stderr, "Executing command: %s\n", command.c_str());
    console_line("\33[33;1m", __FILE__, __LINE__, "run", "RUN: %s", command.c_str());
    close_files_on_exec();
    (void)!system(command.c_str());  // `pidof` tells whether it runs
    return pidof(program.path);
}

void Process_utils::run_die() {
    const std::lock_guard lock(mutex());
    for (const PROGRAM_S& program : programs_) {
        if (!program.watched || pidof(program.path) > 0) continue;
        KIT_WARN("守护->重启 %s", program.path.c_str());
        run(program.path);
    }
}

int Process_utils::kill(const std::string& program) {
    const std::lock_guard lock(mutex());
    if (!kill_9(program, KILL_INTERVAL_MS, KILL_TRIES)) {
        KIT_FAIL("KILL %s Failed...", program.c_str());
        return 0;
    }
    PROGRAM_S* known = find(program);
    if (!known) {
        KIT_FAIL("FOR_EACH %s Failed...", program.c_str());
        return 0;
    }
    known->pid = -1;
    known->watched = false;
    return 1;
}

void Process_utils::shutdown() {
    const std::lock_guard lock(mutex());
    KIT_FAIL("\nSHUTDOWN!!!\n");
    for (const PROGRAM_S& program : programs_) kill_9(program.path, KILL_INTERVAL_MS, KILL_TRIES);
    kill_9(0);
    sleep(1);
    ::exit(0);
}

pid_t Process_utils::pidof(const std::string& program) {
    std::string output;
    if (popen_read("pidof " + base_name(program), output) != 0) return -1;
    const auto pid = static_cast<pid_t>(strtoul(output.c_str(), nullptr, 10));
    return pid == 0 ? -1 : pid;
}

bool Process_utils::kill_9(pid_t pid) {
    const std::lock_guard lock(mutex());
    const int signal = next_is_sigkill ? SIGKILL : SIGTERM;
    next_is_sigkill = !next_is_sigkill;
    KIT_WARN("kill %d to pid: %d", signal, pid);
    if (::kill(pid, signal) == 0) return true;
    KIT_FAIL("kill, %s", strerror(errno));
    return false;
}

bool Process_utils::kill_9(const std::string& program, int interval_ms, int tries) {
    const std::lock_guard lock(mutex());
    KIT_WARN("kill %s", program.c_str());
    for (int done = 0;; done++) {
        const pid_t pid = pidof(program);
        if (pid <= 0) return true;
        if (done > tries) {
            KIT_FAIL("kill 次数超限 %d > %d", done, tries);
            return false;
        }
        kill_9(pid);
        if (interval_ms > 0) usleep(interval_ms * 1000);
    }
}

}  // namespace ravlo
