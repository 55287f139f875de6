// Random numbers from the kernel, good enough for keys from the first call on.
#pragma once

#include <cstdint>
#include <span>
#include <string>

int uni_random_init();  // nothing to do: 0

void uni_random_bytes(std::span<uint8_t> out);
uint32_t uni_random_u32();
uint32_t uni_random_range(uint32_t n);  // 0 to n - 1; 0 stands for 255
inline uint32_t uni_random_range_get(uint32_t n) {
    return uni_random_range(n);
}
std::string uni_random_string(size_t length);  // lower-case hexadecimal digits
