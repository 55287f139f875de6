/*
 * Drives a timer that puts its work on a queue, while the clock stands still except where a test
 * moves it. Each check moves the clock and then sends an empty item through the same queue; once
 * that item begins, a run queued before it is over and the count can be read. Tests that need a
 * run to stay waiting first block the queue with an item that ends when `released` is set.
 */
#include "runtime/queue_timer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <memory>
#include <optional>
#include <thread>

#include "runtime/plat_clock.h"
#include "tests/test_clock.h"

namespace {

// A timer on a queue with one place, and the clock in the test's hands.
class QueueTimerTest : public testing::Test {
protected:
    // Called to initialize `queue`, and so before `timer` is built: the clock has already stopped
    // when the timer first reads it.
    static WORKQUEUE_HANDLE small_queue() {
        clock_stop();
        WORKQUEUE_HANDLE made;
        EXPECT_EQ(tal_workqueue_create(1, {4096, 3, "small"}, made), 0);
        return made;
    }
    void TearDown() override { tal_workqueue_release(queue); }

    // Returns when `then` has begun, behind all that was waiting.
    void come_to(const WORKQ_CB& then) {
        // Shared, because come_to() may return while the item is still inside set_value(). `then`
        // is copied for the same reason, as it runs on after the return.
        const auto begun = std::make_shared<std::promise<void>>();
        const auto work = [begun, then] {
            begun->set_value();
            then();
        };
        while (tal_workqueue_schedule(queue, work) != 0) std::this_thread::yield();
        begun->get_future().wait();
    }
    void hold_queue() {
        // come_to() copies its work, which a plain future would not allow. The future can be taken
        // from `released` only once, so a test can hold the queue once.
        come_to([until = released.get_future().share()] { until.wait(); });
    }
    int runs_after(int64_t ms) {
        clock_pass(ms);
        come_to([] {});
        return runs;
    }

    std::promise<void> released;
    std::atomic<int> runs = 0;
    // The order of the members counts: `timer` is built from `queue` and its work uses `runs`, so
    // both must come before it.
    const WORKQUEUE_HANDLE queue = small_queue();
    QueueTimer timer{queue, [this] { ++runs; }};
};

TEST_F(QueueTimerTest, KeepsTheEarliestTimeUnlessItIsStartedAnew) {
    timer.within(500);
    timer.by(plat_now_ms() + 100);
    // Of 500, 100 and 300 the 100 stays, whichever came last.
    timer.within(300);
    EXPECT_EQ(runs_after(99), 0);
    EXPECT_EQ(runs_after(1), 1);
    EXPECT_EQ(runs_after(1000), 1);

    timer.within(100);
    // Unlike within(), start() drops the earlier time of 100 even for a later one.
    timer.start(300);
    EXPECT_EQ(runs_after(299), 1);
    EXPECT_EQ(runs_after(1), 2);
}

TEST_F(QueueTimerTest, NoDelayIsNoDelayWhateverItHadBefore) {
    timer.start(100);
    EXPECT_EQ(runs_after(100), 1);
    // Zero must not stand for the 100 given before, as it does with sys_start_timer().
    timer.start(0);
    EXPECT_EQ(runs_after(1), 2);
    timer.repeat(0);
    EXPECT_EQ(runs_after(1), 3);
}

TEST_F(QueueTimerTest, GoesWithItsOwnWorkOrBeforeIt) {
    std::optional<QueueTimer> own, other;
    own.emplace(queue, [&] {
        other.reset();
        // The work destroys the timer it belongs to and still uses its captures afterwards, so the
        // running callback must outlive its timer.
        own.reset();
        ++runs;
    });
    other.emplace(queue, [this] { ++runs; });
    own->start(100);
    other->start(200);
    EXPECT_EQ(runs_after(200), 1);
}

TEST_F(QueueTimerTest, AStopUndoesARunThatWaits) {
    hold_queue();
    timer.start(100);
    clock_pass(100);
    // The run is already on the queue, behind the item that holds it, and has to be taken back
    // from there.
    timer.stop();
    released.set_value();
    EXPECT_EQ(runs_after(0), 0);
}

TEST_F(QueueTimerTest, ANewStartPutsOffARunThatWaits) {
    hold_queue();
    timer.start(100);
    clock_pass(100);
    // Given at 100, so the run moves to 400. The one already on the queue must not count, hence
    // nothing at 399.
    timer.start(300);
    released.set_value();
    EXPECT_EQ(runs_after(299), 0);
    EXPECT_EQ(runs_after(1), 1);
}

TEST_F(QueueTimerTest, RunsLateWhenItsQueueIsFull) {
    hold_queue();
    // The holding item is running and no longer waits, so this one takes the only place, and the
    // timer finds the queue full at 100.
    ASSERT_EQ(tal_workqueue_schedule(queue, [] {}), 0);
    timer.within(100);
    clock_pass(100);
    released.set_value();
    EXPECT_TRUE(clock_pass_until([this] { return runs == 1; }, 1000));

    // A late run must leave the timer fit for normal use.
    timer.within(100);
    EXPECT_EQ(runs_after(100), 2);
}

}  // namespace
