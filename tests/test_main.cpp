// The main program of every test.
#include <gtest/gtest.h>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif
#include <unistd.h>

#include <cstdio>

namespace {

bool has_leaks() {
#ifdef __SANITIZE_ADDRESS__
    return __lsan_do_recoverable_leak_check() != 0;
#else
    return false;
#endif
}

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    const int result = RUN_ALL_TESTS();
    const int status = has_leaks() ? 1 : result;
    std::fflush(nullptr);
    // The product's threads go on until the process ends, and still call the test's fakes.
    // So nothing is destroyed before. The thread sanitizer has its say in here.
    _exit(status);
}
