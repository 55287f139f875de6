/*
 * Tests messages that are posted to a numeric id and handled by a callback in another thread. The
 * shared rules run against two sets of functions, a module with its own thread and the common one,
 * through a table of function pointers. Most of these tests first hold the handling thread, let
 * messages pile up, then release it and wait until the queue is worked off. The tables of
 * callbacks live on between tests, so the expected ids need a process in which nothing was
 * registered before.
 */
#include "runtime/msg_module.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include "runtime/event_bus.h"
#include "tests/eventually.h"

namespace {

using namespace std::chrono_literals;

// The two tables of callbacks answer to the same rules.
struct API_S {
    const char* name;
    int (*reg)(MESSAGE_CB, uint16_t&);
    int (*unreg)(uint16_t);
    int (*post)(uint16_t, std::any);
    int (*create_timer)(WORKQ_CB, TM_MSG_HANDLE&);
};

const MODULE_HANDLE& module() {
    // The module is created on first use and shared by the tests. Its handle is allocated and not
    // deleted, so no static destructor touches it while the process ends.
    static const auto& handle = *new MODULE_HANDLE([] {
        MODULE_HANDLE out;
        EXPECT_EQ(CreateModuleAndStart(out, nullptr, nullptr, {4096, 3, "test"}), 0);
        return out;
    }());
    return handle;
}

const API_S APIS[] = {
    {"module", [](MESSAGE_CB cb, uint16_t& id) { return ModuleRegisterMsgCb(module(), cb, id); },
     [](uint16_t id) { return ModuleUnregisterMsgCb(module(), id); },
     [](uint16_t id, std::any data) { return ModulePostMessage(module(), id, std::move(data)); },
     [](WORKQ_CB cb, TM_MSG_HANDLE& out) {
         return ModuleCreateTimerMsgHandle(module(), std::move(cb), out);
     }},
    {"cmmod", cmmod_reg_msgcb, cmmod_unreg_msgcb, cmmod_post_msg, cmmod_cr_tm_msg_hand},
};

class Messages : public testing::TestWithParam<API_S> {
protected:
    // Blocks the thread with a message until `go_` is set.
    void block() {
        uint16_t id = 0;
        std::promise<void> entered;
        api_.reg(
            [&, held = go_.get_future().share()](MESSAGE_S&) {
                entered.set_value();
                held.wait();
            },
            id);
        api_.post(id, {});
        entered.get_future().wait();
    }

    void drain() {
        uint16_t id = 0;
        std::promise<void> done;
        // Messages are handled in turn, so when this one runs, the ordinary ones posted before it
        // are done.
        api_.reg([&](MESSAGE_S&) { done.set_value(); }, id);
        ASSERT_EQ(api_.post(id, {}), 0);
        done.get_future().wait();
    }

    const API_S& api_ = GetParam();
    std::promise<void> go_;
};

TEST_P(Messages, NewOwnerOfAnIdGetsNothingOfTheOldOne) {
    uint16_t ids[5];
    for (uint16_t i = 0; i < 5; ++i) {
        EXPECT_EQ(api_.reg([](MESSAGE_S&) { ADD_FAILURE(); }, ids[i]), 0);
        EXPECT_EQ(ids[i], i);
    }
    block();
    // The thread is held, so this message is still waiting when its id is given up.
    EXPECT_EQ(api_.post(2, std::string("old")), 0);
    EXPECT_EQ(api_.unreg(2), 0);

    std::string got;
    uint16_t id = 0;
    api_.reg(
        [&](MESSAGE_S& message) {
            EXPECT_EQ(message.id, 2);
            got += std::any_cast<std::string>(message.data);
        },
        id);
    // The free id 2 is given out again. The waiting "old" must be dropped all the same, so a
    // message belongs to the registration it was posted for and not just to the number.
    EXPECT_EQ(id, 2);
    api_.post(2, std::string("new"));
    go_.set_value();
    drain();
    EXPECT_EQ(got, "new");
    EXPECT_EQ(api_.unreg(1000), OPRT_INVALID_PARM);
}

TEST_P(Messages, TimerMessageStopsWithItsRelease) {
    std::atomic<int> calls{0};
    TM_MSG_HANDLE timer;
    ASSERT_EQ(api_.create_timer([&] { ++calls; }, timer), 0);
    ModuleStartTimerMsg(timer, 2, TIMER_CYCLE);
    ASSERT_TRUE(eventually([&] { return calls >= 2; }));
    block();
    std::this_thread::sleep_for(10ms);  // some are waiting now
    // The thread is held, so the count cannot rise between this line and the release of the timer.
    // The messages already waiting must then be dropped, or draining would raise it.
    const int before = calls;
    ModuleReleaseTimerMsg(timer);
    go_.set_value();
    drain();
    EXPECT_EQ(calls, before);
}

INSTANTIATE_TEST_SUITE_P(Both, Messages, testing::ValuesIn(APIS),
                         [](const auto& tested) { return tested.param.name; });

using MessageModule = Messages;
// The alias gives the same fixture a second suite name, so the tests below it run with the module
// alone.
INSTANTIATE_TEST_SUITE_P(Thread, MessageModule, testing::Values(APIS[0]));

TEST_P(MessageModule, UrgentComesFirstAndAFullQueueIsReported) {
    std::string got;
    uint16_t id = 0;
    ModuleRegisterMsgCb(
        module(),
        [&](MESSAGE_S& message) {
            got += static_cast<char>(std::any_cast<std::vector<uint8_t>>(message.data)[0]);
        },
        id);
    MSG_QUEUE_LIMIT_S limit{};
    ty_subscribe_event("gw.msgque.limit", "test", [&](void* data) {
        limit = *static_cast<MSG_QUEUE_LIMIT_S*>(data);
        return 0;
    });

    block();
    const std::vector<uint8_t> a{'a'};
    // Leaves one place free, which the urgent message takes. The message that holds the thread has
    // already left the queue and does not count.
    for (int i = 0; i < MODULE_QUEUE_SIZE - 1; ++i) ModulePostMessageCopy(module(), id, a);
    EXPECT_EQ(ModulePostUrgentMessage(module(), id, std::vector<uint8_t>{'!'}), 0);
    EXPECT_EQ(limit.count, 0u);
    // The queue holds 1000 messages now: this one is refused, and the event reports the count
    // together with the callback that is running.
    EXPECT_EQ(ModulePostMessageCopy(module(), id, a), OPRT_MSG_QUEUE_FULL);
    EXPECT_EQ(limit.count, 1000u);
    EXPECT_EQ(limit.callback, ModuleGetCurCb(module()));
    go_.set_value();
    // Draining posts a message itself, which a full queue would refuse, so this waits until the
    // queue is empty. The count starts at 1 just to enter the loop.
    uint32_t count = 1;
    while (count > 0) ModuleGetMsgNum(module(), count);
    drain();
    EXPECT_EQ(got, "!" + std::string(999, 'a'));
}

TEST(CommonMessages, AnUrgentOneComesFirst) {
    std::string order;
    std::atomic<bool> is_done = false;
    uint16_t id = 0;
    cmmod_reg_msgcb(
        [&](MESSAGE_S& message) {
            order += std::any_cast<char>(message.data);
            if (order.size() == 1) {
                // Both are posted from inside the callback, so neither can run before it returns.
                // 'c' is posted first, but the urgent 'b' overtakes it.
                cmmod_post_msg(id, 'c');
                cmmod_post_instancy_msg(id, 'b');
            } else if (order.size() == 3) {
                is_done = true;
            }
        },
        id);
    cmmod_post_msg(id, 'a');
    // `order` is written in the other thread and is read here after the atomic flag is set.
    ASSERT_TRUE(eventually([&] { return is_done.load(); }));
    EXPECT_EQ(order, "abc");
}

TEST(CommonMessages, PostingToNobodyIsRefused) {
    uint16_t id = 0;
    cmmod_reg_msgcb([](MESSAGE_S&) {}, id);
    cmmod_unreg_msgcb(id);
    // An id without a callback is refused when posting, so the caller learns of it at once.
    EXPECT_EQ(cmmod_post_msg(id), OPRT_INVALID_PARM);
}

}  // namespace
