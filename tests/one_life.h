// For tests of what outlives a start: the modules start once in each process.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <functional>

#include "storage/store_file.h"

// Runs `work` in a process of its own; the test's process must not touch the
// modules. False: the power was cut (store_fault_set).
inline bool one_life(const std::function<void()>& work) {
    fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        work();
        fflush(stdout);
        _exit(testing::Test::HasFailure());
    }
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    if (WIFEXITED(status) && WEXITSTATUS(status) == STORE_FAULT_EXIT) return false;
    EXPECT_EQ(status, 0);
    return true;
}
