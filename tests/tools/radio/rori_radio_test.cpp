// The program `rori-radio`, as a person uses it.
#include <gmock/gmock.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "eventually.h"
#include "temp_dir.h"

using testing::StartsWith;

TEST(RoriRadio, TakesCommandsWhileItRunsAndKeepsItsDevices) {
    const TempDir dir;
    // `exec` puts the program in the shell's place, so that the SIGTERM below reaches the program
    // itself.
    const std::string program = "exec " RORI_RADIO " --dir " + dir / "radio ";
    const auto run = [&](const std::string& words) {
        const int status = std::system((program + words + " >" + dir / "out 2>&1").c_str());
        return std::to_string(WEXITSTATUS(status)) + ' ' + file_text(dir / "out");
    };
    EXPECT_THAT(run("devices"), StartsWith("1 the radio does not run"));

    std::filesystem::create_directory(dir / "radio");
    // The row gives no id and no state: the radio must number the lamp itself, and it starts
    // switched off.
    put_file(dir / "radio/radio.json",
             R"({"devices":[{"row":{"kind":"lamp","endpoints":[{"servers":[6]}]}}]})");
    // The first run's press switches the lamp on; the second run must have kept that, or its press
    // would not say off.
    for (const std::string state : {"on", "off"}) {
        const std::string start = program + "start --port " + dir / "tty";
        const pid_t radio = fork();
        if (radio == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            // Returns only if `execl` fails; `_exit` then keeps the child from going on with the
            // test.
            _exit(execl("/bin/sh", "sh", "-c", start.c_str(), nullptr));
        }
        ASSERT_TRUE(eventually([&] { return std::filesystem::is_character_file(dir / "tty"); }));
        EXPECT_EQ(run("start"), "1 the radio runs already\n");
        EXPECT_EQ(run("press lamp1"),
                  "0 a001000000000001  lamp1          not joined, " + state + '\n');
        EXPECT_THAT(run("press ''"), StartsWith("2 "));

        int status = -1;
        kill(radio, SIGTERM);
        waitpid(radio, &status, 0);
        EXPECT_EQ(status, 0);
        // `is_symlink` does not follow the link, so it would also find one that points at nothing.
        EXPECT_FALSE(std::filesystem::is_symlink(dir / "tty"));
    }
}
