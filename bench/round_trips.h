// Median and 99th percentile of something that whole programs do, printed as a line.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <thread>
#include <vector>

// A data point may report 200 times a minute.
constexpr int ROUNDS = 180;

struct TIMES_S {
    double median_ms = 0;
    double p99_ms = 0;
};

[[noreturn]] inline void bench_fail(const char* why) {
    std::fprintf(stderr, "%s\n", why);
    std::exit(1);
}

// `round` gives its own time.
inline TIMES_S measure_ms(const char* what, const std::function<double(int round)>& round,
                          int rounds = ROUNDS) {
    std::vector<double> times;
    for (int i = 0; i < rounds; i++) {
        times.push_back(round(i));
        std::this_thread::sleep_for(std::chrono::milliseconds(5));  // what it caused has ended
    }
    std::ranges::sort(times);
    const TIMES_S found = {times[rounds / 2], times[rounds * 99 / 100]};
    std::printf("%-34s median %7.3f ms, 99%% %7.3f ms\n", what, found.median_ms, found.p99_ms);
    return found;
}

// `command` sets a data point to the value, and waits for the report.
inline TIMES_S measure(const char* what,
                       const std::function<bool(const std::string& value)>& command) {
    return measure_ms(what, [&](int round) {
        using namespace std::chrono;
        const auto begin = steady_clock::now();
        if (!command(std::to_string(round % 100))) bench_fail("no report");
        return duration<double, std::milli>(steady_clock::now() - begin).count();
    });
}

inline void compare(const char* what, const TIMES_S& a, const TIMES_S& b) {
    std::printf("%-34s median %7.2f,    99%% %7.2f\n", what, a.median_ms / b.median_ms,
                a.p99_ms / b.p99_ms);
}
