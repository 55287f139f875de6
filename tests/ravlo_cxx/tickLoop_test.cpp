// The tick loop by a clock that the test sets.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "ravlo_cxx/stTask.h"
#include "ravlo_cxx/timeUtils.h"

namespace {

constexpr int64_t HOUR_US = 3'600'000'000;

int64_t fake_now_us = 5 * HOUR_US;
std::vector<int64_t> sleeps;

struct ENOUGH {};

// Runs the loop for `ticks` ticks; `work` is told the number of each.
void loop(int ticks, const std::function<void(int)>& work) {
    stTask_reg("a", 10, [=, tick = 0](JSON_PTR) mutable {
        if (tick == ticks) throw ENOUGH();
        work(tick++);
        return 0;
    });
    EXPECT_THROW(tickLoop(), ENOUGH);
}

}  // namespace

int64_t timeUtils_getTickUs() {
    return fake_now_us;
}

int timeUtils_sleepUs(int64_t us) {
    sleeps.push_back(us);
    fake_now_us += us + 300;  // sleeps take a little longer than asked
    return 0;
}

TEST(TickLoop, KeepsPaceWhateverSleepsOvershoot) {
    const int64_t begin_us = fake_now_us;
    loop(1000, [](int) { fake_now_us += 2000; });
    EXPECT_NEAR(static_cast<double>(fake_now_us - begin_us), 10'000'000, 20'000);
}

TEST(TickLoop, NeverSleepsLongerThanATick) {
    loop(20, [](int tick) {
        if (tick == 5) fake_now_us -= HOUR_US;
        if (tick == 10) fake_now_us += HOUR_US;
        if (tick == 15) fake_now_us += 25'000;
    });
    EXPECT_GE(sleeps.size(), 18u);
    EXPECT_LE(std::ranges::max(sleeps), 10'000);
    EXPECT_GT(std::ranges::min(sleeps), 0);
}
