// Lines of /proc/PID/maps. Pure, and safe in a signal handler.
#pragma once

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <string_view>

struct MAP_RANGE_S {
    uintptr_t start = 0;
    uintptr_t end = 0;
    bool contains(uintptr_t address) const { return start <= address && address < end; }
};

inline bool map_has(std::string_view line, std::string_view text) {
    return line.find(text) != line.npos;
}

// Empty for a line of another form.
inline MAP_RANGE_S map_range(std::string_view line) {
    const char* last = line.data() + line.size();
    MAP_RANGE_S range;
    const char* dash = std::from_chars(line.data(), last, range.start, 16).ptr;
    if (dash != last) std::from_chars(dash + 1, last, range.end, 16);
    return range;
}

inline bool map_is_stack_of(std::string_view line, uintptr_t address) {
    return map_has(line, "rw") && map_range(line).contains(address);
}

// Code, but not that of the system's own libraries: it tells little about a fault.
inline bool map_is_own_code(std::string_view line) {
    constexpr std::string_view SYSTEM[] = {"uClibc", "ld-",   "stdc++", "pthread", "libm-",
                                           "libgcc", "libc-", "libdl-", "vdso",    "vsyscall"};
    return map_has(line, "r-xp") &&
           std::ranges::none_of(SYSTEM, [&](std::string_view name) { return map_has(line, name); });
}
