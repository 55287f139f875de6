/*
 * Draws random bytes from the kernel and builds numbers and hexadecimal text from them. There is
 * no state and no setup; a failure ends the process, so callers need not check for one.
 */
#include "runtime/uni_random.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

int uni_random_init() {
    return 0;
}

void uni_random_bytes(std::span<uint8_t> out) {
    while (!out.empty()) {
        const ssize_t got = ::getrandom(out.data(), out.size(), 0);
        if (got >= 0) {
            // The kernel may give fewer bytes than asked for; the loop goes on with the rest.
            out = out.subspan(size_t(got));
        } else if (errno != EINTR) {
            // Keys come from here: better no program than one with known keys.
            std::perror("getrandom");
            std::abort();
        }
    }
}

uint32_t uni_random_u32() {
    uint8_t b[4];
    uni_random_bytes(b);
    return uint32_t{b[0]} << 24 | uint32_t{b[1]} << 16 | uint32_t{b[2]} << 8 | b[3];
}

uint32_t uni_random_range(uint32_t n) {
    // The top bit is cleared, so the result also fits a signed int.
    return (uni_random_u32() & 0x7FFFFFFF) % (n ? n : 255);
}

std::string uni_random_string(size_t length) {
    std::string text(length, '\0');
    // 16 divides the 2^31 possible draws evenly, so each digit is equally likely.
    for (char& c : text) c = "0123456789abcdef"[uni_random_range(16)];
    return text;
}
