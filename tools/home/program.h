// One program of a home, as a child process with its output in "/log/NAME.log".
//
// Call from one thread at a time. The waits count real time.
#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

constexpr int HOME_WAIT_MS = 60'000;  // enough on a machine that is overloaded

std::string home_log_path(const std::string& name);

class Program final {
public:
    explicit Program(const std::string& name, std::vector<std::string> prefix = {})
        : log_path_(home_log_path(name)), prefix_(std::move(prefix)) {}
    ~Program() { kill(); }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    // Words before each later command, such as machine_command.
    void set_prefix(std::vector<std::string> prefix) { prefix_ = std::move(prefix); }

    // Standard error of later starts goes to "/log/NAME.log" instead.
    void set_error_log(const std::string& name) { error_path_ = home_log_path(name); }

    // Kills the one that runs first. `restarts`: as a gateway's system does,
    // start it again whenever it ends.
    bool start(std::vector<std::string> command, bool restarts = false);
    bool restart() { return start(command_, restarts_); }
    // As a power cut would: at once, and with all that it has started.
    void kill();
    void signal(int number);  // to the process alone
    pid_t pid() const;        // 0: it doesn't run
    // Its status when it ends by itself, as a shell gives it; none when it doesn't.
    std::optional<int> wait_end(int timeout_ms = HOME_WAIT_MS);

    bool type(const std::string& line);  // to its standard input

    std::string log() const;  // of all its starts
    // Whether the text has come, so many times, since `start` or `restart`.
    bool logged(const std::string& text, int times = 1) const;
    bool wait_log(const std::string& text, int times = 1, int timeout_ms = HOME_WAIT_MS) const;

private:
    bool spawn();
    void watch();

    const std::string log_path_;
    std::string error_path_ = log_path_;
    std::vector<std::string> prefix_;
    std::vector<std::string> command_;
    bool restarts_ = false;
    size_t log_begin_ = 0;
    std::thread watcher_;
    mutable std::mutex mtx_;  // guards everything below
    std::condition_variable changed_;
    pid_t pid_ = 0;
    pid_t group_ = 0;  // of the last start; its children may outlive it
    int input_ = -1;
    bool wanted_ = false;
    std::optional<int> status_;
};
