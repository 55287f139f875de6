/*
 * Covers two ways to run work in threads: handles whose threads receive messages, and a temporary
 * pool that runs functions, at once or after a delay. Results come from other threads, so the
 * tests wait for them with promises or by polling through `eventually`. The clock function is
 * defined here, which lets a test jump ahead in time instead of waiting for minutes.
 */
#include "runtime/gw_thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "runtime/event_bus.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/plat_clock.h"
#include "runtime/sw_timer.h"
#include "tests/eventually.h"

// The real clock plus what a test skips.
static std::atomic<int64_t> skipped_ms{0};
// This must stay outside the anonymous namespace so that code in other places links to this
// definition. Adding to `skipped_ms` moves the time forward for whoever asks here, while real
// waits and sleeps are not affected.
int64_t plat_now_ms() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count() + skipped_ms;
}

namespace {

using namespace std::chrono_literals;

GW_THRD_TEMP_HDL temp_handle() {
    GW_THRD_TEMP_HDL hdl;
    EXPECT_EQ(gw_thread_pool_temp_get(hdl), 0);
    return hdl;
}

TEST(ThreadPool, GivesItsThreadsOutInTurn) {
    GW_THRD_POOL_HDL first = nullptr, second = nullptr, third = nullptr, fast = nullptr;
    gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "a", first);
    gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "b", second);
    gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "c", third);
    gw_thread_pool_get(THREAD_POOL_TYPE_FAST, "d", fast);
    EXPECT_NE(first, second);
    // The third request gets the first handle again, so the normal pool has two threads to give
    // out. The fast pool has its own.
    EXPECT_EQ(first, third);
    EXPECT_NE(first, fast);
    EXPECT_EQ(gw_thread_pool_get(THREAD_POOL_TYPE_E(3), "x", first), OPRT_INVALID_PARM);
    EXPECT_EQ(gw_thread_pool_post_msg(nullptr, 0), OPRT_INVALID_PARM);
}

TEST(ThreadPool, RunsMessagesInTheThreadOfTheHandle) {
    GW_THRD_POOL_HDL hdl = nullptr;
    ASSERT_EQ(gw_thread_pool_get_self({8192, 3, "own"}, hdl), 0);
    std::promise<pid_t> ran_in;
    uint16_t id = 0;
    gw_thread_pool_reg_msgcb(
        hdl,
        [&](MESSAGE_S&) {
            pid_t tid = 0;
            gw_thread_pool_get_tid(tid);
            ran_in.set_value(tid);
        },
        id);
    gw_thread_pool_post_msg(hdl, id);
    pid_t tid = 0;
    gw_thread_pool_get_thread_id(hdl, tid);
    // The id read inside the callback must equal the one the handle reports, which proves that the
    // message ran in the handle's own thread.
    EXPECT_EQ(ran_in.get_future().get(), tid);
}

TEST(TempPool, NinthRunWaitsForAThread) {
    std::promise<void> go, ninth;
    // The shared future is copied into each run, so that a single set_value releases all eight.
    const auto held = go.get_future().share();
    std::atomic<int> running{0};
    std::vector<GW_THRD_TEMP_HDL> handles;
    for (int i = 0; i < 8; ++i) {
        // Each run needs its own handle, because runs of one handle do not overlap and would not
        // occupy eight threads.
        handles.push_back(temp_handle());
        gw_thread_pool_temp_add(handles.back(), [&running, held] {
            ++running;
            held.wait();
            --running;
        });
    }
    ASSERT_TRUE(eventually([&] { return running >= 8; }));
    handles.push_back(temp_handle());
    EXPECT_EQ(gw_thread_pool_temp_add(handles.back(), [&] { ninth.set_value(); }), 0);
    auto done = ninth.get_future();
    // The ninth run was accepted with 0, yet it must not start as long as the eight are held.
    EXPECT_EQ(done.wait_for(50ms), std::future_status::timeout);
    go.set_value();
    done.wait();
    // The runs refer to the local `running`, so the test waits until they have counted down before
    // it goes out of scope.
    ASSERT_TRUE(eventually([&] { return running == 0; }));
}

TEST(TempPool, RunsOfOneHandleKeepTheirOrder) {
    constexpr int HANDLES = 20, RUNS = 200;
    std::atomic<int> left{HANDLES * RUNS};
    struct SEQUENCE_S {
        GW_THRD_TEMP_HDL hdl = temp_handle();
        int next = 0;  // written by its runs, which never overlap
    };
    std::vector<SEQUENCE_S> sequences(HANDLES);
    // Adding round by round mixes the runs of the 20 handles, 4000 in all, so that the handles
    // compete for threads while each has to keep its own sequence.
    for (int run = 0; run < RUNS; ++run)
        for (SEQUENCE_S& sequence : sequences)
            gw_thread_pool_temp_add(sequence.hdl, [&, run] {
                EXPECT_EQ(sequence.next++, run);
                --left;
            });
    ASSERT_TRUE(eventually([&] { return left == 0; }));
}

TEST(TempPool, DelayedRunsComeInTheOrderOfTheirTimes) {
    std::mutex mtx;
    std::string order;
    std::promise<void> both;
    const auto note = [&](char name) {
        return [&, name] {
            // The two runs belong to different handles and may be in different threads, so the
            // text needs a lock.
            const std::lock_guard lock(mtx);
            order += name;
            if (order.size() == 2) both.set_value();
        };
    };
    const auto late = temp_handle(), early = temp_handle();
    // The later run is added first, so the order of adding would give "le" rather than "el".
    gw_thread_pool_temp_add_delay(late, note('l'), 2);
    gw_thread_pool_temp_add_delay(early, note('e'), 1);
    both.get_future().wait();
    EXPECT_EQ(order, "el");
}

TEST(TempPool, LongRunIsReportedOnce) {
    std::atomic<int> reports{0};
    ty_subscribe_event("gw.thrpl.time", "test", [&](void* data) {
        EXPECT_EQ(static_cast<THREAD_POOL_TIME_S*>(data)->kind, 2);
        ++reports;
        return 0;
    });
    std::promise<std::string> told;
    // A second report would also call set_value again, which throws on a promise that already has
    // its value.
    gw_thread_pool_temp_set_long_run_cb(
        [&](std::string_view text) { told.set_value(std::string(text)); });

    std::promise<void> entered, go;
    const auto hdl = temp_handle();
    gw_thread_pool_temp_add(hdl, [&] {
        entered.set_value();
        go.get_future().wait();
    });
    // The run must have begun before the clock jumps, or the skipped time would not count towards
    // it.
    entered.get_future().wait();
    // The first jump of 301 seconds makes the run too long. The second one checks that the same
    // run is not reported again.
    for (int i = 0; i < 2; ++i) {
        skipped_ms += 301'000;
        (void)tal_sw_timer_get_num();  // makes the timers look at the clock
    }
    EXPECT_NE(told.get_future().get().find("run too long"), std::string::npos);
    ASSERT_TRUE(eventually([&] { return reports != 0; }));
    // Leaves a mistaken second report some time to arrive before the count is checked.
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(reports, 1);
    go.set_value();
}

}  // namespace
