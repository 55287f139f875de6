/*
 * Drives the work queue on its real thread and checks which works ran, in what order and with
 * which return codes. A test parks that thread in a Gate, fills the queue behind it, opens the
 * gate and drains, so that the outcome does not depend on timing. Callbacks made by note() append
 * a letter to ran_, which the test reads after a drain. Delayed works come in through timers and
 * are awaited by promises or by polling.
 */
#include "runtime/workq.h"
#include "tests/eventually.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <string>
#include <thread>

namespace {

using namespace std::chrono_literals;

const THREAD_CFG_S CFG{.stack_size = 4096, .priority = 3, .name = "test"};

// Keeps the queue's thread busy until `open`.
class Gate final {
public:
    // Returns once the queue's thread is inside the callback, so the gate's own work no longer
    // takes a place among the waiting ones. The future is shared because a lambda that holds a
    // plain future could not be copied.
    explicit Gate(const WORKQUEUE_HANDLE& queue) {
        std::promise<void> entered;
        tal_workqueue_schedule(queue, [&entered, held = open_.get_future().share()] {
            entered.set_value();
            held.wait();
        });
        entered.get_future().wait();
    }
    void open() { open_.set_value(); }

private:
    // A promise that is destroyed unfulfilled also wakes its waiters, so a test that leaves early
    // on a failed ASSERT does not hang the thread. open() may be called once per gate, as a second
    // set_value throws.
    std::promise<void> open_;
};

void drain(const WORKQUEUE_HANDLE& queue) {
    std::promise<void> done;
    ASSERT_EQ(tal_workqueue_schedule(queue, [&] { done.set_value(); }), 0);
    done.get_future().wait();
}

class Workq : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(tal_workqueue_create(10, CFG, queue_), 0); }
    void TearDown() override { EXPECT_EQ(tal_workqueue_release(queue_), 0); }

    WORKQ_CB note(char name) {
        return [this, name] { ran_ += name; };
    }

    WORKQUEUE_HANDLE queue_;
    std::string ran_;  // written by the queue's thread only
};

TEST_F(Workq, InstantWorkGoesFirstAndAFullQueueRefuses) {
    Gate gate(queue_);
    // Nine letters and the instant '!' make ten, the size given at creation, so 'x' is refused.
    for (const char name : std::string("abcdefghi")) tal_workqueue_schedule(queue_, note(name));
    EXPECT_EQ(tal_workqueue_schedule_instant(queue_, note('!')), 0);
    EXPECT_EQ(tal_workqueue_schedule(queue_, note('x')), OPRT_QUEUE_FULL);
    EXPECT_EQ(tal_workqueue_get_num(queue_), 10);
    gate.open();
    // The queue may still be full right after the opening, and drain needs a free place for its
    // own work, hence the wait for 0. That the last letter has been written is known only after
    // the drain.
    ASSERT_TRUE(eventually([&] { return tal_workqueue_get_num(queue_) == 0; }));
    drain(queue_);
    EXPECT_EQ(ran_, "!abcdefghi");
}

std::atomic<int> plain_calls{0};
void plain_work() {
    ++plain_calls;
}

TEST_F(Workq, CancelsByCallbackAndByData) {
    Gate gate(queue_);
    const int mine = 0;
    tal_workqueue_schedule(queue_, note('a'), &mine);
    tal_workqueue_schedule(queue_, note('b'));
    tal_workqueue_schedule(queue_, plain_work, &mine);
    tal_workqueue_schedule(queue_, plain_work);
    EXPECT_EQ(tal_workqueue_cancel(queue_, nullptr, nullptr), OPRT_INVALID_PARM);
    // Matches by the address of `mine`: 'a' and the first plain_work go, while 'b' and the second
    // plain_work, queued without data, still run.
    EXPECT_EQ(tal_workqueue_cancel(queue_, nullptr, &mine), 0);
    EXPECT_EQ(tal_workqueue_get_num(queue_), 4);  // they keep their places
    gate.open();
    drain(queue_);
    EXPECT_EQ(ran_, "b");
    EXPECT_EQ(plain_calls, 1);

    Gate again(queue_);
    tal_workqueue_schedule(queue_, plain_work);
    tal_workqueue_cancel(queue_, plain_work, nullptr);
    again.open();
    drain(queue_);
    EXPECT_EQ(plain_calls, 1);
}

TEST_F(Workq, BlockedMeansThatWorkWaitsAndNoneWasTaken) {
    EXPECT_FALSE(tal_workqueue_check_blocked(queue_));
    Gate gate(queue_);
    EXPECT_FALSE(tal_workqueue_check_blocked(queue_));
    EXPECT_FALSE(tal_workqueue_check_blocked(queue_));  // busy, but nobody waits
    tal_workqueue_schedule(queue_, note('a'));
    EXPECT_TRUE(tal_workqueue_check_blocked(queue_));
    EXPECT_NE(tal_workqueue_get_cur_cb(queue_), nullptr);
    gate.open();
    drain(queue_);

    Gate again(queue_);
    tal_workqueue_schedule(queue_, note('a'));
    EXPECT_FALSE(tal_workqueue_check_blocked(queue_));  // some were taken meanwhile
    EXPECT_TRUE(tal_workqueue_check_blocked(queue_));
    again.open();
    drain(queue_);
}

TEST_F(Workq, ReleaseDropsWhatWaitsAndMayComeFromTheQueueItself) {
    WORKQUEUE_HANDLE own;
    ASSERT_EQ(tal_workqueue_create(10, CFG, own), 0);
    const auto captured = std::make_shared<int>();
    std::promise<void> released;
    Gate gate(own);
    tal_workqueue_schedule(own, [&] {
        tal_workqueue_release(own);
        released.set_value();
    });
    tal_workqueue_schedule(own, [&, captured] { ADD_FAILURE(); });
    gate.open();
    released.get_future().wait();
    // The dropped lambda owned a copy of `captured`; a count back at 1 shows that the release has
    // destroyed it and not merely skipped it.
    EXPECT_EQ(captured.use_count(), 1);
    EXPECT_NE(tal_workqueue_schedule(own, note('x')), 0);
    tal_workqueue_release(own);  // waits until the thread has left it
}

TEST_F(Workq, DelayedWorkEndsWithItsRelease) {
    DELAYED_WORK_HANDLE cyclic, once;
    std::atomic<int> calls{0};
    std::promise<void> third;
    tal_workqueue_init_delayed(
        queue_,
        [&] {
            if (++calls < 3) return;
            tal_workqueue_release_delayed(cyclic);  // from inside itself
            third.set_value();
        },
        cyclic);
    EXPECT_EQ(tal_workqueue_start_delayed(cyclic, 5, TIMER_CYCLE), 0);
    third.get_future().wait();

    // Runs that wait already are dropped, other work of the queue is not.
    Gate gate(queue_);
    tal_workqueue_init_delayed(queue_, note('x'), once);
    tal_workqueue_start_delayed(once, 1, TIMER_CYCLE);
    tal_workqueue_schedule(queue_, note('a'));
    // One place is taken by 'a', so three mean that at least two runs of the cyclic work are
    // waiting for the release to drop them.
    ASSERT_TRUE(eventually([&] { return tal_workqueue_get_num(queue_) >= 3; }));
    tal_workqueue_release_delayed(once);
    gate.open();
    ASSERT_TRUE(eventually([&] { return tal_workqueue_get_num(queue_) == 0; }));
    drain(queue_);
    EXPECT_EQ(ran_, "a");
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(tal_workqueue_start_delayed(once, 5, TIMER_ONCE), OPRT_INVALID_PARM);
}

TEST_F(Workq, DelayedWorkOutlastsAFullQueue) {
    Gate gate(queue_);
    for (const char name : std::string("abcdefghij")) tal_workqueue_schedule(queue_, note(name));
    std::promise<void> ran, expired;
    DELAYED_WORK_HANDLE work;
    tal_workqueue_init_delayed(
        queue_, [&] { ran.set_value(); }, work);
    tal_workqueue_start_delayed(work, 1, TIMER_ONCE);
    // Due at 2, after the work's 1: once this timer has expired, the work has already met the full
    // queue, and its run must have been kept for later.
    TIMER_ID later = 0;
    sys_add_timer([&] { expired.set_value(); }, later);
    sys_start_timer(later, 2, TIMER_ONCE);
    expired.get_future().wait();
    gate.open();
    ran.get_future().wait();
}

TEST_F(Workq, DelayedWorkEndsWithItsLastHandle) {
    std::atomic<int> calls{0};
    DELAYED_WORK_HANDLE work;
    tal_workq_init_delayed(
        WORKQ_HIGHPRI, [&] { ++calls; }, work);
    tal_workq_start_delayed(work, 1, TIMER_CYCLE);
    ASSERT_TRUE(eventually([&] { return calls != 0; }));
    work.reset();
    // Lets a run that was already queued or under way finish before the count is taken.
    drain(tal_workq_get_handle(WORKQ_HIGHPRI));
    const int before = calls;
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(calls, before);
}

}  // namespace
