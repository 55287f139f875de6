// How every test program ends.
#pragma once

#include <unistd.h>

#include <cstdio>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

inline bool has_leaks() {
#ifdef __SANITIZE_ADDRESS__
    return __lsan_do_recoverable_leak_check() != 0;
#else
    return false;
#endif
}

// The product's threads go on until the process ends, and still call the test's fakes.
// So nothing is destroyed before. The thread sanitizer has its say in here.
[[noreturn]] inline void test_end(int result) {
    const int status = has_leaks() ? 1 : result;
    std::fflush(nullptr);
    _exit(status);
}
