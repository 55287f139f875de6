// What ./run starts, with the programs as they are shipped.
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "tests/eventually.h"
#include "tests/temp_dir.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class Running : public testing::Test {
protected:
    // In a process group of its own, as in a terminal. Its input stays open.
    void start(const std::string& lines) {
        // Neither end is closed in the test, so the program sees no end of input after the last
        // line. The lines are short enough for the pipe to hold them before anyone reads.
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        ASSERT_EQ(write(ends[1], lines.data(), lines.size()), std::ssize(lines));
        // With exec the program takes the shell's place, so pid_ and its exit status are the
        // program's own.
        const std::string command = "exec " RORI_HOME " " + dir_ / "home >" + dir_ / "out 2>&1";
        // Otherwise the second run could be judged by the output of the first.
        std::filesystem::remove(dir_ / "out");
        if ((pid_ = fork()) == 0) {
            setpgid(0, 0);
            dup2(ends[0], STDIN_FILENO);
            execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
            _exit(1);
        }
    }
    int end_status() const {
        int status = -1;
        waitpid(pid_, &status, 0);
        // A program that a signal has ended gives -1, which no normal exit does.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    std::string output() const { return file_text(dir_ / "out"); }

    const TempDir dir_;
    pid_t pid_ = 0;
};

TEST_F(Running, KeepsTheLastReportOverCtrlCAndEndsAPipeAtItsFirstFailure) {
    start("\nset gw 2 5\nset gw 2 6\n");
    ASSERT_TRUE(eventually([&] { return output().find("report   gw 2 = 6") != std::string::npos; }))
        << output();
    // The minus sends the signal to the whole group, as Ctrl-C does.
    kill(-pid_, SIGINT);
    EXPECT_EQ(end_status(), 0);

    // The second line is a mistake, so the run must end there with 2 and not reach "exit".
    start("list\nset gw 1 on\nset gw 1 true\nexit\n");
    EXPECT_EQ(end_status(), 2);
    EXPECT_THAT(output(), HasSubstr("2 = 6"));
    EXPECT_THAT(output(), Not(HasSubstr("command")));
}

}  // namespace
