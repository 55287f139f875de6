// The programs under test are copies of `sleep` with names of their own.
#include "ravlo_cxx/process_utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <functional>

#include "ravlo_cxx/obj_registry.h"
#include "ravlo_cxx/queue_utils.h"
#include "tests/eventually.h"
#include "tests/temp_dir.h"

using ravlo::Process_utils;

namespace {

constexpr int MANY_TRIES = 3000;  // a killed program may take a while to be gone

class ProcessUtils : public testing::Test {
protected:
    ProcessUtils() { std::filesystem::copy_file("/bin/sleep", path_); }
    ~ProcessUtils() override { Process_utils::kill_9(path_, 20, MANY_TRIES); }

    const TempDir dir_;
    const std::string name_ = "ravlo_sleep_" + std::to_string(getpid());
    const std::string path_ = dir_ / name_;
};

// How a child process ends that does `work`, in a process group of its own.
int end_of(const std::function<void()>& work) {
    const pid_t child = fork();
    if (child == 0) {
        setpgid(0, 0);
        alarm(100);
        work();
        _exit(99);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return status;
}

}  // namespace

TEST_F(ProcessUtils, StartsWatchesAndStopsAProgram) {
    Process_utils programs(-1);
    EXPECT_EQ(programs.run(path_), 0) << "not registered";
    EXPECT_EQ(programs.reg(path_, "60", true, dir_ / "out"), 1);
    EXPECT_EQ(Process_utils::pidof(name_), -1);
    programs.run_die();
    EXPECT_EQ(Process_utils::pidof(name_), -1) << "never started";

    int connection[2];
    ASSERT_EQ(pipe(connection), 0);
    // On a busy machine the shell may still be about to start it.
    EXPECT_TRUE(eventually([&] { return programs.run(name_) == 1; }));
    close(connection[1]);
    pollfd peer{connection[0], POLLIN, 0};
    EXPECT_EQ(poll(&peer, 1, 10'000), 1) << "the program holds our connection open";
    close(connection[0]);
    const pid_t first = Process_utils::pidof(path_);
    EXPECT_GT(first, 0);
    EXPECT_TRUE(std::filesystem::exists(dir_ / "out"));
    programs.run_die();
    EXPECT_EQ(Process_utils::pidof(name_), first) << "still runs";

    EXPECT_TRUE(Process_utils::kill_9(name_, 20, MANY_TRIES));
    EXPECT_TRUE(eventually([&] {
        programs.run_die();
        return Process_utils::pidof(name_) > 0;
    }));

    EXPECT_EQ(programs.kill(name_), 1);
    programs.run_die();
    EXPECT_EQ(Process_utils::pidof(name_), -1);
    EXPECT_EQ(programs.kill("nobody_has_this_name"), 0);
}

TEST_F(ProcessUtils, SignalShutsEverythingDown) {
    const int status = end_of([&] {
        auto& programs = Process_utils::getInstance();
        obj_registry_add(static_cast<ravlo::proInterface*>(&programs), "process");
        programs.reg(path_, "60", true, "");
        programs.run(path_);
        raise(SIGINT);
        for (;;) pause();
    });
    // The group gets a SIGKILL or a SIGTERM, whichever is next.
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) != SIGALRM);
    EXPECT_TRUE(eventually([&] { return Process_utils::pidof(name_) == -1; }));
}

TEST_F(ProcessUtils, SignalWithoutARegisteredObjectDoesWhatItAlwaysDoes) {
    const int status = end_of([] {
        Process_utils::getInstance();
        raise(SIGINT);
        for (;;) pause();
    });
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGINT);
}

TEST_F(ProcessUtils, GivesUpAfterItsTries) {
    ASSERT_EQ(system(("for i in 1 2 3 4 5 6; do " + path_ + " 60 & done").c_str()), 0);
    ASSERT_TRUE(eventually([&] {
        std::string pids;
        popen_read("pidof " + name_, pids);
        return std::ranges::count(pids, ' ') == 5;
    }));
    testing::internal::CaptureStdout();
    EXPECT_FALSE(Process_utils::kill_9(name_, 10, 3));
    const std::string lines = testing::internal::GetCapturedStdout();
    EXPECT_THAT(lines, testing::ContainsRegex("kill 9 to.*\n.*kill 15 to.*\n.*kill 9 to.*\n"
                                              ".*kill 15 to.*\n.*kill 次数超限 4 > 3"));
    EXPECT_TRUE(Process_utils::kill_9(name_, 10, MANY_TRIES));
}
