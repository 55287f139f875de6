#include "ravlo_cxx/queue_utils.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <future>

#include "ravlo_cxx/console.h"

using namespace std::chrono_literals;

namespace {

void* number(int value) {
    auto* entry = static_cast<int*>(malloc(sizeof(int)));
    *entry = value;
    return entry;
}

int take(ravlo::Queue_utils& queues, const std::string& name, int timeout_ms = 0) {
    void* entry = nullptr;
    if (!queues.receive(name, &entry, timeout_ms)) return -1;
    const int value = *static_cast<int*>(entry);
    free(entry);
    return value;
}

}  // namespace

TEST(QueueUtils, DropsTheOldestOfAFullQueue) {
    ravlo::Queue_utils queues(3);
    EXPECT_EQ(queues.send("a", nullptr, 0), 0) << "no such queue";
    EXPECT_EQ(queues.add("a"), 1);
    EXPECT_EQ(take(queues, "a"), -1);
    for (int i = 0; i < 5; i++) EXPECT_EQ(queues.send("a", number(i), 0), 1);
    EXPECT_EQ(take(queues, "a"), 2);
    EXPECT_EQ(take(queues, "a"), 3);
}

TEST(QueueUtils, ReplacedQueueServesWhoWaitsOnIt) {
    ravlo::Queue_utils queues(3);
    queues.add("a");
    auto waiting = std::async(std::launch::async, [&] { return take(queues, "a", 100); });
    std::this_thread::sleep_for(20ms);
    queues.add("a");
    queues.send("a", number(1), 0);
    EXPECT_EQ(take(queues, "a"), 1);
    EXPECT_EQ(waiting.get(), -1);
}

TEST(QueueUtils, TooSmallACapacityEndsTheProcess) {
    EXPECT_EXIT(ravlo::Queue_utils(2), testing::ExitedWithCode(255), "");
}

TEST(QueueUtils, TakesAllThatACommandPrints) {
    std::string output = "old";
    EXPECT_EQ(popen_read("head -c 5000 /dev/zero; exit 3", output), 0);
    EXPECT_EQ(output, std::string(5000, '\0'));
    EXPECT_EQ(popen_read("true", output), 0);
    EXPECT_EQ(output, "");
    EXPECT_EQ(popen_compare("true", "", -1), 0);
    EXPECT_EQ(popen_compare("printf abcdef", "abc", 3), 0);
    EXPECT_EQ(popen_compare("printf abcdef", "abc", -1), 1);
}

TEST(QueueUtils, SlowCommandDoesNotHoldUpTheConsole) {
    std::string output;
    auto reader = std::async(std::launch::async, [&] { return popen_read("sleep 1", output); });
    std::this_thread::sleep_for(100ms);
    KIT_LINE("at once");
    EXPECT_EQ(reader.wait_for(0ms), std::future_status::timeout);
}
