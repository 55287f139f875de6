#include "tests/test_clock.h"

#include <algorithm>
#include <atomic>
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

struct COURSE_S {
    int rate = first_rate();
    int64_t since_us = real_us();        // when the rate was set
    int64_t base_ms = since_us / 1'000;  // what the clock showed then

    int64_t shown_ms() const { return base_ms + (real_us() - since_us) * rate / 1'000; }
};

// A whole program has its rate from the environment, and reads the clock without the lock:
// to the thread sanitizer that would put all threads in order, and hide their races.
struct STATE_S {
    const COURSE_S first;
    std::atomic<bool> is_set = !std::getenv(CLOCK_RATE_VARIABLE);  // by a test
    std::mutex mtx;                                                // guards the course
    COURSE_S course = first;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void jump(int64_t ms) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.is_set = true;
    st.course.base_ms += ms;
}

}  // namespace

int64_t plat_now_ms() {
    STATE_S& st = state();
    if (const int64_t now_ms = st.first.shown_ms(); !st.is_set) return now_ms;
    const std::lock_guard lock(st.mtx);
    return st.course.shown_ms();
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
    st.is_set = true;
    const int64_t now_ms = st.course.shown_ms();
    st.course = {rate, real_us(), now_ms};
}

int clock_rate() {
    STATE_S& st = state();
    if (!st.is_set) return st.first.rate;
    const std::lock_guard lock(st.mtx);
    return st.course.rate;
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
