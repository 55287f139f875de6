/*
 * Tests the software timers against a clock that is just a number in this program. Callbacks add
 * the letter of their timer to a string, so a test can compare which timers fired, how often and
 * in what order. A test moves the clock with advance() and calls settle(), which starts one more
 * timer, waits until it has fired and then hands over the collected letters. The callbacks run on
 * another thread than the test, so the letters are kept under a mutex.
 */
#include "runtime/sw_timer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"

// Moved by hand; the timer thread looks at it after each call of a timer function.
static std::atomic<int64_t> fake_now_ms{1'000'000};
// Defined outside the unnamed namespace, so that the timer code links to this clock.
int64_t plat_now_ms() {
    return fake_now_ms;
}

namespace {

using namespace std::chrono_literals;

// Collects the names of timers that fired.
class Timers : public testing::Test {
protected:
    TIMER_ID add(char name) {
        TIMER_ID id = 0;
        EXPECT_EQ(sys_add_timer([this, name] { fired(name); }, id), 0);
        return id;
    }

    void fired(char name) {
        const std::lock_guard lock(mtx_);
        names_ += name;
        changed_.notify_all();
    }

    // Changing the number wakes nobody. The call after it is made only to have the timer thread
    // look at the clock, so its result is dropped.
    void advance(int64_t ms) {
        fake_now_ms += ms;
        (void)tal_sw_timer_get_num();
    }

    // What fired until everything that is due has run.
    std::string settle() {
        TIMER_ID last = 0;
        bool done = false;
        // The callback refers to locals of settle(), which is sound only because settle() does not
        // return before `done` is set.
        sys_add_timer(
            [&] {
                const std::lock_guard lock(mtx_);
                done = true;
                changed_.notify_all();
            },
            last);
        // Due after all others that are due now.
        sys_start_timer(last, 1, TIMER_ONCE);
        // Each settle() moves the clock by 1 ms itself, which the times in the tests have to allow
        // for.
        advance(1);
        std::unique_lock lock(mtx_);
        changed_.wait(lock, [&] { return done; });
        // No timer function is called here with mtx_ held, since the callbacks take mtx_ too.
        lock.unlock();
        sys_delete_timer(last);
        lock.lock();
        return std::exchange(names_, "");
    }

    std::mutex mtx_;  // guards names_
    // Announces a change of names_ or of the `done` in settle(); both are written under mtx_.
    std::condition_variable changed_;
    std::string names_;
};

TEST_F(Timers, FireByExpiryAndTheLatestFirstAmongEquals) {
    const TIMER_ID a = add('a'), b = add('b'), c = add('c');
    sys_start_timer(a, 500, TIMER_ONCE);
    sys_start_timer(b, 300, TIMER_ONCE);
    sys_start_timer(c, 500, TIMER_ONCE);
    EXPECT_EQ(tal_sw_timer_get_num(), 3);
    EXPECT_EQ(settle(), "");
    advance(500);
    // b is due first, at 300. a and c share 500, and c was started later, so it goes before a.
    EXPECT_EQ(settle(), "bca");
    EXPECT_EQ(sys_timer_is_running(a), 0);
    sys_start_timer(a, 0, TIMER_ONCE);  // the period given last
    // a was started again at 502 and is due at 1002. This check ends at 903, the next one passes
    // 1002.
    advance(400);
    EXPECT_EQ(settle(), "");
    advance(100);
    EXPECT_EQ(settle(), "a");
}

// The thread sleeps by the real clock, and nobody here waits for that.
TEST_F(Timers, AnyCallLetsTheThreadSeeAMovedClock) {
    const TIMER_ID a = add('a');
    const std::function<void()> calls[] = {[&] { add('b'); }, [&] { sys_timer_is_running(a); }};
    for (const auto& call : calls) {
        sys_start_timer(a, 3'600'000, TIMER_ONCE);
        EXPECT_EQ(settle(), "");
        // Not advance(), which would make a timer call of its own and hide whether `call` is
        // enough.
        fake_now_ms += 3'600'000;
        call();
        std::unique_lock lock(mtx_);
        // The minute is real time and only bounds a failing test.
        EXPECT_TRUE(changed_.wait_for(lock, 1min, [&] { return names_ == "a"; }));
        names_.clear();
    }
}

TEST_F(Timers, CyclicOneCatchesUpAndKeepsItsCadence) {
    const TIMER_ID a = add('a');
    sys_start_timer(a, 1000, TIMER_CYCLE);
    // Runs for 1000, 2000 and 3000 are made up in one go. The next stays due at 4000 and not at
    // 4500: the check after 490 more ends at 3992, the one after 10 more passes 4000.
    advance(3500);
    EXPECT_EQ(settle(), "aaa");
    advance(490);
    EXPECT_EQ(settle(), "");
    advance(10);
    EXPECT_EQ(settle(), "a");
}

TEST_F(Timers, TriggeredCyclicOneFiresOnce) {
    const TIMER_ID a = add('a');
    // Leaves nothing behind: the start that follows must not give a second letter.
    sys_trigger_timer(a);  // not running
    sys_start_timer(a, 1000, TIMER_CYCLE);
    sys_trigger_timer(a);
    EXPECT_EQ(settle(), "a");
    advance(1000);
    EXPECT_EQ(settle(), "a");
}

TEST_F(Timers, StoppedAndDeletedOnesDoNotFire) {
    const TIMER_ID a = add('a'), b = add('b');
    sys_start_timer(a, 100, TIMER_CYCLE);
    sys_start_timer(b, 100, TIMER_CYCLE);
    EXPECT_EQ(sys_stop_timer(a), 0);
    EXPECT_EQ(sys_delete_timer(b), 0);
    advance(100);
    EXPECT_EQ(settle(), "");
    // The id is dead after the delete, so every function refuses it. Even the question whether it
    // runs gets the error and not 0.
    for (const int ret : {sys_start_timer(b, 1, TIMER_ONCE), sys_stop_timer(b),
                          sys_trigger_timer(b), sys_timer_is_running(b), sys_delete_timer(b)})
        EXPECT_EQ(ret, OPRT_INVALID_PARM);
}

TEST_F(Timers, CyclicOneNeedsAPeriod) {
    const TIMER_ID a = add('a');
    // Zero stands for the last period, and this timer never had one. A cycle of no length is
    // refused, while a single run is simply due now.
    EXPECT_EQ(sys_start_timer(a, 0, TIMER_CYCLE), OPRT_INVALID_PARM);
    EXPECT_EQ(sys_start_timer(a, 0, TIMER_ONCE), 0);  // at once
    EXPECT_EQ(settle(), "a");
}

TEST_F(Timers, CallbackMayDeleteItsOwnTimer) {
    TIMER_ID id = 0;
    const auto captured = std::make_shared<int>();
    sys_add_timer(
        [this, &id, captured] {
            sys_delete_timer(id);
            // The count is above 1 as long as the callback's own copy lives, so 'x' would mean
            // that the delete destroyed the function while it was running.
            fired(captured.use_count() > 1 ? 'a' : 'x');
        },
        id);
    sys_start_timer(id, 100, TIMER_CYCLE);
    // Spans three periods, of which only the first may run.
    advance(300);
    EXPECT_EQ(settle(), "a");
    // Once the run is over the function must be gone, and its copy with it.
    EXPECT_EQ(captured.use_count(), 1);
}

TEST_F(Timers, CountReportsACallbackThatRuns) {
    std::atomic<int> reports{0};
    ty_subscribe_event("timeq.blocked", "test", [&](void* callback) {
        EXPECT_NE(callback, nullptr);
        ++reports;
        return 0;
    });
    EXPECT_EQ(tal_sw_timer_get_num(), 0);
    EXPECT_EQ(reports, 0);
    TIMER_ID id = 0;
    sys_add_timer([] { (void)tal_sw_timer_get_num(); }, id);
    sys_start_timer(id, 0, TIMER_ONCE);
    (void)settle();
    // Not exactly 1, since the calls made by settle() may also meet the callback while it runs.
    EXPECT_GE(reports, 1);
}

}  // namespace
