/*
 * Runs a command as a child process, keeps its output in a log file, and can start it again when
 * it ends. start() spawns the process and a thread in watch(), which waits for the end, notes the
 * status and wakes wait_end(). The lock guards what the two threads share, and kill() clears
 * wanted_ to tell the watcher that an end was meant. kill() also joins the watcher, so start()
 * calls it before it changes the command.
 */
#include "tools/home/program.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <utility>

#include "tools/cloud/cloud_home.h"

namespace {

using namespace std::chrono_literals;

constexpr auto RESTART_PAUSE = 1s;
constexpr auto LOOK_PAUSE = 20ms;
// SIGKILL is 9, so a process that it ends gives 137.
constexpr int SIGNAL_STATUS = 128;

// In a process group of its own, and with none of our signal settings.
pid_t spawn_alone(std::vector<std::string> command, int input, const std::string& log_path,
                  const std::string& error_path) {
    std::vector<char*> argv;
    for (std::string& word : command) argv.push_back(word.data());
    argv.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // The copy made by dup2 stays open across exec, though the socket itself is close-on-exec.
    posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, log_path.c_str(),
                                     O_WRONLY | O_CREAT | O_APPEND, 0600);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, error_path.c_str(),
                                     O_WRONLY | O_CREAT | O_APPEND, 0600);
    // Else it would keep the peers' ports open when they stop.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);

    // A blocked or ignored signal would otherwise be inherited, as main blocks SIGTERM and ignores
    // SIGINT.
    sigset_t none;
    sigset_t all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_t how;
    posix_spawnattr_init(&how);
    posix_spawnattr_setsigmask(&how, &none);
    posix_spawnattr_setsigdefault(&how, &all);
    // No group is set, so it defaults to 0, which makes the child's pid its group. kill() relies
    // on that.
    posix_spawnattr_setflags(
        &how, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

    pid_t pid = 0;
    const int ret = posix_spawnp(&pid, argv[0], &files, &how, argv.data(), environ);
    posix_spawnattr_destroy(&how);
    posix_spawn_file_actions_destroy(&files);
    return ret == 0 ? pid : 0;
}

int status_at_end(pid_t pid) {
    int status = 0;
    while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : SIGNAL_STATUS + WTERMSIG(status);
}

}  // namespace

std::string home_log_path(const std::string& name) {
    return "/log/" + name + ".log";
}

bool Program::start(std::vector<std::string> command, bool restarts) {
    kill();
    command_ = std::move(command);
    restarts_ = restarts;
    // Taken after kill(), so that logged() passes over all that the process before it wrote.
    log_begin_ = log().size();
    const std::lock_guard lock(mtx_);
    status_.reset();
    wanted_ = !command_.empty() && spawn();
    if (wanted_) watcher_ = std::thread(&Program::watch, this);
    return wanted_;
}

// With the lock held, so that `kill` misses no process.
bool Program::spawn() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return false;
    std::vector<std::string> words = prefix_;
    words.insert(words.end(), command_.begin(), command_.end());
    group_ = pid_ = spawn_alone(std::move(words), ends[0], log_path_, error_path_);
    close(ends[0]);
    if (input_ >= 0) close(input_);
    input_ = ends[1];
    return pid_ != 0;
}

void Program::watch() {
    std::unique_lock lock(mtx_);
    do {
        const pid_t pid = pid_;
        lock.unlock();
        // Waits without the lock, so that kill(), pid() and type() can go on meanwhile.
        const int status = status_at_end(pid);
        lock.lock();
        pid_ = 0;
        // An end by kill() leaves no line in the log and no status.
        if (!wanted_) return;
        std::ofstream(log_path_, std::ios::app) << "it ended with " << status << '\n';
        status_ = status;
        changed_.notify_all();
    } while (restarts_ && !changed_.wait_for(lock, RESTART_PAUSE, [&] { return !wanted_; }) &&
             spawn());
}

void Program::kill() {
    {
        const std::lock_guard lock(mtx_);
        wanted_ = false;
        // The minus sends it to the whole group, with children that have outlived their parent.
        if (group_) ::kill(-std::exchange(group_, 0), SIGKILL);
        if (input_ >= 0) close(std::exchange(input_, -1));
    }
    changed_.notify_all();
    // Outside the lock, which watch() needs before it can return.
    if (watcher_.joinable()) watcher_.join();
}

void Program::signal(int number) {
    const std::lock_guard lock(mtx_);
    if (pid_) ::kill(pid_, number);
}

pid_t Program::pid() const {
    const std::lock_guard lock(mtx_);
    return pid_;
}

std::optional<int> Program::wait_end(int timeout_ms) {
    std::unique_lock lock(mtx_);
    changed_.wait_for(lock, std::chrono::milliseconds(timeout_ms),
                      [&] { return status_.has_value(); });
    // Taken out, so each end is reported once; the next call waits for another.
    return std::exchange(status_, std::nullopt);
}

bool Program::type(const std::string& line) {
    const std::string text = line + '\n';
    const std::lock_guard lock(mtx_);
    // False too when the buffer is full; a part of the line may have gone by then.
    return send(input_, text.data(), text.size(), MSG_NOSIGNAL | MSG_DONTWAIT) == std::ssize(text);
}

std::string Program::log() const {
    return cloud_read_file(log_path_);
}

bool Program::logged(const std::string& text, int times) const {
    const std::string all = log();
    // The search goes on behind each match, so they don't overlap: "aa" comes twice in "aaaa".
    for (size_t at = log_begin_; times > 0; times--, at += text.size())
        if ((at = all.find(text, at)) == std::string::npos) return false;
    return true;
}

bool Program::wait_log(const std::string& text, int times, int timeout_ms) const {
    const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout_ms);
    while (!logged(text, times)) {
        if (std::chrono::steady_clock::now() > until) return false;
        std::this_thread::sleep_for(LOOK_PAUSE);
    }
    return true;
}
