// The main program of tests that need no root of their own.
#include <gtest/gtest.h>

#include "test_end.h"

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    test_end(RUN_ALL_TESTS());
}
