/*
 * Tests the wrappers for mutexes, semaphores and threads, mostly by their return codes and by the
 * state a thread reports. Ending a thread takes two things, the return of its body and a call of
 * tal_thread_delete(), in either order, and the tests try both orders. The last test checks that a
 * sleep on a shared work queue is named in the log.
 */
#include "runtime/tal_os.h"

#include <gmock/gmock.h>
#include <pthread.h>

#include <future>
#include <thread>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "tests/eventually.h"

namespace {

TEST(Mutex, IsRecursive) {
    TAL_MUTEX_HANDLE mutex;
    // The handle has not been created yet; this must give an error and not a crash.
    EXPECT_EQ(tal_mutex_lock(mutex), OPRT_INVALID_PARM);
    tal_mutex_create_init(mutex);
    EXPECT_EQ(tal_mutex_lock(mutex), 0);
    EXPECT_EQ(tal_mutex_lock(mutex), 0);
    EXPECT_EQ(tal_mutex_unlock(mutex), 0);
    // Two locks by one thread need two unlocks.
    EXPECT_EQ(tal_mutex_unlock(mutex), 0);
    EXPECT_EQ(tal_mutex_release(mutex), 0);
}

TEST(Semaphore, WaitsForAPostOrTheTime) {
    SEM_HANDLE sem;
    rori_hal_semaphore_create_init(sem, 1, 1);
    // Taken from the initial count of 1, without a post. The next wait finds 0 and runs out of
    // time.
    EXPECT_EQ(rori_hal_semaphore_wait(sem, SEM_WAIT_FOREVER), 0);
    const int64_t begin_ms = plat_now_ms();
    EXPECT_EQ(rori_hal_semaphore_wait(sem, 30), OPRT_SEM_WAIT_FAILED);
    EXPECT_GE(plat_now_ms() - begin_ms, 29);
    std::thread poster([&] { rori_hal_semaphore_post(sem); });
    // Succeeds whichever thread is first, because the semaphore keeps a post that nobody waits for
    // yet.
    EXPECT_EQ(rori_hal_semaphore_wait(sem, SEM_WAIT_FOREVER), 0);
    poster.join();
}

TEST(Thread, StopsInTwoSteps) {
    std::promise<void> go, exited;
    std::promise<std::string> name;
    TAL_THREAD_HANDLE thread;
    const auto body = [&] {
        // Linux keeps 15 letters and a zero. It refuses longer names, so the name must be cut
        // before it is set.
        char text[16];
        pthread_getname_np(pthread_self(), text, sizeof text);
        name.set_value(text);
        go.get_future().wait();
    };
    ASSERT_EQ(tal_thread_create_and_start(thread, nullptr, [&] { exited.set_value(); }, body,
                                          {4096, 3, "a name of 20 letters"}),
              0);
    EXPECT_EQ(name.get_future().get(), "a name of 20 le");
    EXPECT_EQ(tal_thread_get_state(thread), THREAD_STATE_RUNNING);
    // Does not wait for the body, which is still blocked on `go`: the state becomes STOP, and
    // DELETE follows only when the body has returned.
    EXPECT_EQ(tal_thread_delete(thread), 0);
    EXPECT_EQ(tal_thread_get_state(thread), THREAD_STATE_STOP);
    go.set_value();
    exited.get_future().wait();
    // The state may change only after the exit callback has returned, so it is polled.
    ASSERT_TRUE(eventually([&] { return tal_thread_get_state(thread) == THREAD_STATE_DELETE; }));

    EXPECT_EQ(tal_thread_get_state(nullptr), -1);
    EXPECT_EQ(tal_thread_create_and_start(thread, nullptr, nullptr, nullptr, {}),
              OPRT_INVALID_PARM);
}

TEST(Thread, StaysInStateOneUntilDeleted) {
    TAL_THREAD_HANDLE thread;
    std::promise<void> exited;
    tal_thread_create_and_start(
        thread, nullptr, [&] { exited.set_value(); }, [] {}, {});
    exited.get_future().wait();
    // The body is over and the callback has run, but without a delete the state does not change,
    // so it cannot show that a thread has ended.
    EXPECT_EQ(tal_thread_get_state(thread), THREAD_STATE_RUNNING);
    EXPECT_EQ(tal_thread_delete(thread), 0);
}

TEST(Thread, TheLogNamesASharedOneThatWaits) {
    std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024,
                                   [&](std::string_view line) { log += line; });
    const auto sleep_on = [](WORKQ_TYPE_E type) {
        wait_behind([type](auto done) {
            tal_workq_schedule(type, [done] {
                // `done` comes after the sleep, so a line logged by the sleep is written by then.
                tal_system_sleep(7);
                done();
            });
        });
    };
    sleep_on(WORKQ_SYSTEM);
    // Sleeping on the system queue is accepted and leaves no message; only the other queue is
    // reported.
    EXPECT_EQ(log, "");
    sleep_on(WORKQ_HIGHPRI);
    EXPECT_THAT(log, testing::HasSubstr("wq_highpri is shared, but waits: tal_system_sleep 7"));
}

}  // namespace
