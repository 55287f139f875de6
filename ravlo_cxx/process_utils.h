// Programs that the application starts, watches, stops and starts again.
//
// A program is known by the last part of its path. One call at a time: they
// wait for each other, also while one runs commands and sleeps, so that the
// watch never restarts what is just being stopped. Results are 1 or 0.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace ravlo {

class proInterface {
public:
    virtual int run(const std::string& program) = 0;
    virtual int reg(const std::string& path, const std::string& arguments, bool background,
                    const std::string& output_file) = 0;
    virtual int kill(const std::string& program) = 0;
    virtual void shutdown() = 0;

protected:
    ~proInterface() = default;
};

class Process_utils final : public proInterface {
public:
    static Process_utils& getInstance();  // handles SIGINT

    // On `signal` (-1: none) the object registered as "process" shuts down (see
    // obj_registry.h; register it as a `proInterface*`). Without one the signal
    // does what it does by default.
    explicit Process_utils(int signal);

    // Both stop the program first, if it runs.
    int reg(const std::string& path, const std::string& arguments, bool background,
            const std::string& output_file) override;
    int run(const std::string& program) override;

    void run_die();  // starts watched programs that have died; call it now and then
    int kill(const std::string& program) override;

    // Stops all programs, then the whole process group, this process included.
    void shutdown() override;

    static pid_t pidof(const std::string& program);  // -1: not running

    // Sends SIGKILL and SIGTERM in turn.
    static bool kill_9(pid_t pid);
    static bool kill_9(const std::string& program, int interval_ms, int tries);

private:
    struct PROGRAM_S {
        std::string path;
        std::string arguments;
        bool background;
        std::string output_file;
        pid_t pid = -1;
        bool watched = false;
    };

    PROGRAM_S* find(const std::string& program);
    static pid_t start(const PROGRAM_S& program);

    std::vector<PROGRAM_S> programs_;
};

}  // namespace ravlo
