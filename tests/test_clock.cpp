#include "tests/test_clock.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <mutex>

#include "runtime/plat_clock.h"
#include "runtime/sw_timer.h"
#include "tests/eventually.h"

namespace {

constexpr int64_t PEER_FLOOR_MS = 5'000;  // real time, on a machine that is overloaded
constexpr int64_t LOOK_MS = 2;            // how often a wait looks at the stopped clock

int64_t real_us() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

int first_rate() {
    const char* text = std::getenv(CLOCK_RATE_VARIABLE);
    return text ? std::max(std::atoi(text), 1) : 1;
}

struct STATE_S {
    std::mutex mtx;  // guards everything below
    int rate = first_rate();
    int64_t since_us = real_us();        // when the rate was set
    int64_t base_ms = since_us / 1'000;  // what the clock showed then
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int64_t shown_ms(const STATE_S& st) {
    return st.base_ms + (real_us() - st.since_us) * st.rate / 1'000;
}

void jump(int64_t ms) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.base_ms += ms;
}

}  // namespace

int64_t plat_now_ms() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return shown_ms(st);
}

int64_t plat_real_ms(int64_t ms) {
    const int rate = clock_rate();
    if (ms <= 0) return ms;
    return rate == 0 ? std::min(ms, LOOK_MS) : (ms - 1) / rate + 1;
}

int64_t plat_peer_ms(int64_t ms) {
    return ms <= 0 ? ms : std::max(ms, std::min(ms, PEER_FLOOR_MS) * clock_rate());
}

void clock_set_rate(int rate) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.base_ms = shown_ms(st);
    st.since_us = real_us();
    st.rate = rate;
}

int clock_rate() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.rate;
}

void clock_pass(int64_t ms) {
    jump(ms);
    tal_sw_timer_settle();
}

bool clock_pass_until(const std::function<bool()>& ready, int64_t step_ms) {
    return eventually([&] {
        if (ready()) return true;
        clock_pass(step_ms);
        return false;
    });
}
