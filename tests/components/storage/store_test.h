// What the tests of both stores share: power cuts in a directory of their own.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "storage/store_file.h"
#include "tests/one_life.h"
#include "tests/temp_dir.h"

// Else the thread sanitizer lets every child sleep for a second at its end.
extern "C" __attribute__((used)) inline const char* __tsan_default_options() {
    return "atexit_sleep_ms=0";
}

// Cuts the power at every change of the disk that `work` makes: it ends at the
// n-th change, for n = 1, 2, ... until it gets through. `check` looks at what is
// left each time; `done` tells that work got to its end. All three run in child
// processes, so they share only the disk.
inline void cut_everywhere(const std::function<void()>& prepare, const std::function<void()>& work,
                           const std::function<void(bool done)>& check) {
    for (int nth = 1; nth < 1000; ++nth) {
        SCOPED_TRACE("power cut at change " + std::to_string(nth));
        ASSERT_EQ(in_child(prepare), 0);
        const int status = in_child([&] {
            store_fault_set(nth, STORE_FAULT_E::exit);
            work();
        });
        const bool done = status == 0;
        ASSERT_TRUE(done || status == STORE_FAULT_EXIT) << status;
        ASSERT_EQ(in_child([&] { check(done); }), 0);
        if (done) {
            EXPECT_GT(nth, 1) << "the work changes nothing";
            return;
        }
    }
    FAIL() << "never gets through";
}
