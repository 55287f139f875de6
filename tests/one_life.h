// For tests of what outlives a start: the modules start once in each process.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <functional>

#include "storage/store_file.h"
#include "temp_dir.h"

// Runs `work` in a child process, and gives its status as a shell does: 1 when an
// expectation has failed there. Whoever forks again and again has no threads of its
// own: a lock that one of them holds at that moment would never be free in the child.
inline int in_child(const std::function<void()>& work) {
    fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        work();
        fflush(nullptr);
        _exit(testing::Test::HasFailure() ? 1 : 0);
    }
    int status = 0;
    if (child < 0 || waitpid(child, &status, 0) != child) return -1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// Runs `work` in a process of its own; the test's process must not touch the
// modules. False: the power was cut (store_fault_set).
inline bool one_life(const std::function<void()>& work) {
    const int status = in_child(work);
    if (status == STORE_FAULT_EXIT) return false;
    EXPECT_EQ(status, 0);
    return true;
}

// Cuts the power at each change of the disk that `act` makes, and once after it.
// `check` runs in the next life and is told whether `act` had returned. Each
// life begins with `start`.
inline void cut_everywhere(void (*start)(const std::string&), const std::function<void()>& prepare,
                           const std::function<void()>& act,
                           const std::function<void(bool finished)>& check) {
    const TempDir prepared;
    one_life([&] {
        start(prepared.path());
        prepare();
    });
    bool finished = false;
    for (int nth = 1; !finished && !testing::Test::HasFailure(); ++nth) {
        SCOPED_TRACE("cut at change " + std::to_string(nth));
        const TempDir dir;
        std::filesystem::copy(prepared.path(), dir.path(),
                              std::filesystem::copy_options::recursive);
        finished = one_life([&] {
            start(dir.path());
            store_fault_set(nth, STORE_FAULT_E::exit);
            act();
        });
        EXPECT_TRUE(nth > 1 || !finished) << "nothing was written";
        one_life([&] {
            start(dir.path());
            check(finished);
        });
    }
}
