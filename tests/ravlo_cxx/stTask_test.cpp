#include "ravlo_cxx/stTask.h"
#include "tests/eventually.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

using testing::ElementsAre;

namespace {

JSON_PTR number(int value) {
    return JSON_PTR(cJSON_CreateNumber(value));
}

int value_of(const JSON_PTR& message) {
    return message ? message->valueint : -1;
}

}  // namespace

TEST(StTask, RunsOncePerPeriodWhateverTheTick) {
    const struct {
        uint32_t period, tick;
        std::vector<int> runs_per_tick;
    } cases[] = {
        {20, 10, {0, 1, 0, 1, 0, 1}},
        {15, 10, {0, 1, 1, 0, 1, 1, 0, 1, 1}},
        {5, 10, {2, 2, 2}},
        {7, 10, {1, 1, 2, 1, 2, 1, 2}},
        {10, 25, {2, 3, 2, 3}},
        {100, 10, {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0}},
        {10, 0, {0, 0}},
        {STTASK_OFF, 10, {0, 0, 0}},
    };
    for (const auto& c : cases) {
        const std::string name = std::to_string(c.period) + "/" + std::to_string(c.tick);
        SCOPED_TRACE(name);
        int runs = 0;
        stTask_reg(name, c.period, [&](JSON_PTR) { return ++runs, 0; });
        std::vector<int> got;
        for (size_t i = 0; i < c.runs_per_tick.size(); i++) {
            runs = 0;
            stTask_tick(c.tick);
            got.push_back(runs);
        }
        EXPECT_EQ(got, c.runs_per_tick);
        stTask_setPeriod(name, STTASK_OFF);
    }
}

TEST(StTask, RunsTakeMessagesInOrder) {
    std::vector<int> got;
    stTask_reg("a", 10, [&](JSON_PTR message) {
        got.push_back(value_of(message));
        return 0;
    });
    stTask_post("a", number(1).get());
    stTask_post("a", number(2).get());
    stTask_post("nobody", number(3).get());
    stTask_tick(30);
    EXPECT_THAT(got, ElementsAre(1, 2, -1));

    got.clear();
    stTask_post("a", number(4).get());
    stTask_post("a", number(5).get(), true);
    stTask_tick(20);
    EXPECT_THAT(got, ElementsAre(5, -1));
}

TEST(StTask, CallbackMayFlushItsOwnQueue) {
    std::vector<int> got;
    stTask_reg("a", 10, [&](JSON_PTR message) {
        got.push_back(value_of(message));
        if (got.size() == 1) stTask_post("a", number(2).get(), true);
        return 0;
    });
    stTask_post("a", number(1).get());
    stTask_tick(20);
    EXPECT_THAT(got, ElementsAre(1, 2));
}

TEST(StTask, PeriodChangesCountFromTheRun) {
    std::vector<int> got;
    int answer = 30;
    stTask_reg("a", 10, [&](JSON_PTR message) {
        got.push_back(value_of(message));
        return answer;
    });
    stTask_tick(10);
    stTask_tick(20);
    EXPECT_EQ(got.size(), 1u) << "the next run comes a new period later";
    stTask_restart("a");
    stTask_tick(20);
    EXPECT_EQ(got.size(), 1u);
    answer = -1;
    stTask_tick(10);
    EXPECT_EQ(got.size(), 2u);

    stTask_post("a", number(7).get());
    stTask_tick(1000);
    EXPECT_EQ(got.size(), 2u) << "switched off";
    answer = 0;
    stTask_setPeriod("a", 50);
    stTask_setPeriod("a", 0);  // ignored
    stTask_tick(50);
    EXPECT_THAT(got, ElementsAre(-1, -1, 7));
}

TEST(StTask, CallbackMayRegisterTasks) {
    int runs = 0;
    stTask_reg("first", 10, [&](JSON_PTR) {
        for (int i = 0; i < 100; i++)
            stTask_reg("new" + std::to_string(i), 10, [&](JSON_PTR) { return ++runs, 0; });
        return -1;
    });
    stTask_tick(10);
    EXPECT_EQ(runs, 100) << "visited later in the same tick";
}

TEST(StTask, NamesCountUpTo127Characters) {
    const std::string name(127, 'x');
    int runs = 0;
    stTask_reg(name + "a", 10, [&](JSON_PTR) { return ++runs, 0; });
    stTask_setPeriod(name + "b", 20);
    stTask_tick(10);
    EXPECT_EQ(runs, 0);
    EXPECT_DEATH(stTask_reg(name + "c", 10, [](JSON_PTR) { return 0; }), "");
    EXPECT_DEATH(stTask_reg("zero", 0, [](JSON_PTR) { return 0; }), "");
}

// Hangs if posting waits for the callback.
TEST(StTask, PostDoesNotWaitForARunningCallback) {
    std::vector<int> got;
    stTask_reg("a", 10, [&](JSON_PTR message) {
        got.push_back(value_of(message));
        if (!message) std::thread([] { stTask_post("a", number(1).get()); }).join();
        return 0;
    });
    stTask_tick(20);
    EXPECT_THAT(got, ElementsAre(-1, 1));
}

TEST(StTask, LoopTicksEveryTenMilliseconds) {
    static std::atomic<int> runs{0};
    stTask_reg("a", 10, [](JSON_PTR) { return ++runs, 0; });
    const auto begin = std::chrono::steady_clock::now();
    std::thread(tickLoop).detach();
    ASSERT_TRUE(eventually([&] { return runs >= 50; }));
    const std::chrono::duration<double, std::milli> span = std::chrono::steady_clock::now() - begin;
    EXPECT_GE(span.count(), 480);
}
