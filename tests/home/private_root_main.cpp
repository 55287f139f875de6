// The main function of tests that run in a private root.
#include <gtest/gtest.h>

#include "tests/test_end.h"
#include "tools/home/private_root.h"

int main(int argc, char** argv) {
    const std::vector<std::string> args(argv, argv + argc);
    testing::InitGoogleTest(&argc, argv);
    if (!testing::GTEST_FLAG(list_tests)) enter_private_root(args);
    test_end(RUN_ALL_TESTS());
}
