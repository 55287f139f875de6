// What benchmarks with a `main` of their own share: a stopwatch, and a way to give up.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <vector>

// Ends the program unless `done`; no destructor runs under the product's threads.
inline void need(bool done, const char* what) {
    if (done) return;
    std::fflush(stdout);
    std::fprintf(stderr, "failed: %s\n", what);
    std::_Exit(1);
}

// Real time, and the same in all processes.
inline double now_ms() {
    using namespace std::chrono;
    return duration<double, std::milli>(steady_clock::now().time_since_epoch()).count();
}

inline double ms_of(const std::function<void()>& work) {
    const double begin = now_ms();
    work();
    return now_ms() - begin;
}

inline double median(std::vector<double> values) {
    need(!values.empty(), "every round");
    std::ranges::sort(values);
    return values[values.size() / 2];
}

// `round` gives its own figure.
inline double median(int rounds, const std::function<double(int round)>& round) {
    std::vector<double> values;
    for (int i = 0; i < rounds; ++i) values.push_back(round(i));
    return median(std::move(values));
}
