#include "ravlo_cxx/queue_utils.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <future>
#include <thread>

#include "ravlo_cxx/console.h"
#include "tests/temp_dir.h"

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
    const int here = take(queues, "a");
    const int there = waiting.get();  // on the new queue if that thread came late
    EXPECT_EQ(std::max(here, there), 1);
    EXPECT_EQ(std::min(here, there), -1);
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

// Hangs if a console line waits for the command, which ends only after it.
TEST(QueueUtils, SlowCommandDoesNotHoldUpTheConsole) {
    const TempDir dir;
    const std::string fifo = dir / "fifo";
    ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
    std::string output;
    std::thread reader([&] { popen_read("cat " + fifo, output); });
    std::ofstream end(fifo);  // opens when the command does
    std::this_thread::sleep_for(20ms);
    KIT_LINE("at once");
    end << "done";
    end.close();
    reader.join();
    EXPECT_EQ(output, "done");
}
