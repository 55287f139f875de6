// Every wait of the runtime goes by the product's clock.
#include "runtime/plat_wait.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <future>

#include "runtime/sw_timer.h"
#include "runtime/tal_net.h"
#include "runtime/tal_os.h"
#include "tests/test_clock.h"

namespace {

// All four waits below ask for this same span, so one lower bound serves every entry of the table.
constexpr int HOUR_MS = 3'600'000;

// The semaphore starts at 0 and nobody posts, so only the end of the time can end this wait, which
// then reports a failure.
void wait_for_semaphore() {
    SEM_HANDLE sem;
    rori_hal_semaphore_create_init(sem, 0, 1);
    EXPECT_EQ(rori_hal_semaphore_wait(sem, HOUR_MS), OPRT_SEM_WAIT_FAILED);
}

void wait_for_timer() {
    // Shared with the callback, because this function may return while the callback is still
    // inside set_value().
    const auto fired = std::make_shared<std::promise<void>>();
    TIMER_ID id = 0;
    sys_add_timer([fired] { fired->set_value(); }, id);
    sys_start_timer(id, HOUR_MS, TIMER_ONCE);
    fired->get_future().wait();
}

void wait_for_bytes() {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // Both ends of the pipe are open and nothing is written, so neither data nor a hang-up can end
    // the poll early. Its 0 means that the time ran out.
    EXPECT_EQ(tal_net_poll_readable(ends[0], HOUR_MS), 0);
}

const struct {
    const char* what;
    void (*wait)();
} WAITS[] = {
    {"sleep", [] { tal_system_sleep(HOUR_MS); }},
    {"semaphore", wait_for_semaphore},
    {"timer", wait_for_timer},
    {"poll", wait_for_bytes},
};

int64_t time_of(void (*wait)()) {
    const int64_t begin_ms = plat_now_ms();
    wait();
    return plat_now_ms() - begin_ms;
}

TEST(Waits, AnHourPassesQuicklyOnAFastClock) {
    clock_set_rate(100'000);
    for (const auto& [what, wait] : WAITS) EXPECT_GE(time_of(wait), HOUR_MS) << what;
}

TEST(Waits, EndWhenAStoppedClockIsMovedFarEnough) {
    clock_stop();
    for (const auto& [what, wait] : WAITS) {
        // The wait needs a thread of its own: on a stopped clock it would block this one, and
        // nobody would be left to move the clock.
        auto took_ms = std::async(std::launch::async, time_of, wait);
        const auto is_over = [&] {
            // A wait of zero only asks for the state and does not block.
            return took_ms.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        };
        ASSERT_TRUE(clock_pass_until(is_over, HOUR_MS / 4)) << what;
        EXPECT_GE(took_ms.get(), HOUR_MS) << what;
    }
}

TEST(Waits, TimersHaveRunWhenTheirTimeHasPassed) {
    clock_stop();
    // The cyclic timer is still there when the test ends, so what it counts in has to outlive the
    // function.
    static std::atomic<int> fired = 0;
    TIMER_ID id = 0;
    sys_add_timer([] { fired++; }, id);
    sys_start_timer(id, 100, TIMER_CYCLE);
    // Covers the ends of the periods at 100 and 200 and stops 1 ms short of the third. The count
    // is read at once, so clock_pass() may return only after the due callbacks have run.
    clock_pass(299);
    EXPECT_EQ(fired, 2);
    clock_pass(1);
    EXPECT_EQ(fired, 3);
}

TEST(Waits, APeerKeepsItsRealTime) {
    clock_set_rate(CLOCK_FAST);
    EXPECT_EQ(plat_real_ms(plat_peer_ms(400)), 400);
    EXPECT_EQ(plat_peer_ms(HOUR_MS), HOUR_MS);
}

}  // namespace
