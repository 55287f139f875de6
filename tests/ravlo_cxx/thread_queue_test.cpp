#include "ravlo_cxx/thread_queue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <future>
#include <thread>
#include <vector>

using testing::ElementsAre;
using namespace std::chrono_literals;

namespace {

int items[8];

std::vector<int> numbers(const pthque_list* list) {
    std::vector<int> got;
    const pthque_node* node = nullptr;
    while ((node = pthque_ListNext(list, node))) got.push_back(*static_cast<int*>(node->item));
    return got;
}

}  // namespace

TEST(ThreadQueue, ListLosesHeadMiddleAndTail) {
    pthque_list* list = pthque_ListNew();
    std::vector<pthque_node*> nodes;
    for (int i = 0; i < 5; i++) {
        items[i] = i;
        nodes.push_back(pthque_ListAppend(list, &items[i]));
    }
    EXPECT_EQ(pthque_ListRemove(list, nodes[2]), 1);
    EXPECT_EQ(pthque_ListRemove(list, nodes[4]), 1);
    pthque_ListPop(list);
    EXPECT_THAT(numbers(list), ElementsAre(1, 3));
    EXPECT_EQ(list->count, 2);
    EXPECT_EQ(pthque_ListRemove(list, nullptr), 0);

    pthque_ListPop(list);
    EXPECT_EQ(pthque_ListRemove(list, nodes[3]), 1);
    EXPECT_EQ(list->head, nullptr);
    EXPECT_EQ(list->tail, nullptr);
    EXPECT_EQ(list->count, 0);
    pthque_ListDelete(list);
}

TEST(ThreadQueue, FullQueueRefusesOrDropsItsOldest) {
    std::vector<void*> dropped;
    pthque_queue* queue = nullptr;
    EXPECT_EQ(pthque_QueueCreate(&queue, 0, nullptr), -1);
    ASSERT_EQ(pthque_QueueCreate(&queue, 1, [&](void* entry) { dropped.push_back(entry); }), 0);

    EXPECT_EQ(pthque_QueuePost(queue, false, 0, &items[0]), 0);
    EXPECT_EQ(pthque_QueuePost(queue, false, 0, &items[1]), -1);
    EXPECT_EQ(pthque_QueuePost(queue, false, 20, &items[1]), -1);
    EXPECT_EQ(pthque_QueuePost(queue, false, -2, &items[1]), -1);
    EXPECT_THAT(dropped, ElementsAre());
    EXPECT_EQ(pthque_QueuePost(queue, true, 0, &items[1]), 0);
    EXPECT_THAT(dropped, ElementsAre(&items[0]));
    EXPECT_EQ(pthque_QueueCount(queue), 1);

    void* got = nullptr;
    EXPECT_EQ(pthque_QueueGet(queue, 0, &got), 0);
    EXPECT_EQ(got, &items[1]);
    EXPECT_EQ(pthque_QueueGet(queue, 0, &got), -1);
    EXPECT_EQ(pthque_QueueGet(queue, 20, &got), -1);
    EXPECT_EQ(pthque_QueueDestroy(queue), 0);
}

TEST(ThreadQueue, ThresholdHoldsEntriesBackButDestroyDropsThem) {
    std::vector<void*> dropped;
    pthque_queue* queue = nullptr;
    ASSERT_EQ(pthque_QueueCreate(&queue, 5, [&](void* entry) { dropped.push_back(entry); }), 0);
    EXPECT_EQ(pthque_QueueSetThreshold(queue, -1), -1);
    EXPECT_EQ(pthque_QueueSetThreshold(queue, 2), 0);
    void* got = nullptr;
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(pthque_QueueGet(queue, 0, &got), -1);
        pthque_QueuePost(queue, false, 0, &items[i]);
    }
    EXPECT_EQ(pthque_QueueGet(queue, 0, &got), 0);
    EXPECT_EQ(got, &items[0]);

    auto reader =
        std::async(std::launch::async, [&] { return pthque_QueueGet(queue, -1, nullptr); });
    EXPECT_EQ(reader.wait_for(30ms), std::future_status::timeout);
    pthque_QueueSetThreshold(queue, 1);
    EXPECT_EQ(reader.get(), 0);
    pthque_QueueDestroy(queue);
    EXPECT_THAT(dropped, ElementsAre(&items[1], &items[2]));
}

TEST(ThreadQueue, BlockingPostAndGetHandEverythingOver) {
    pthque_queue* queue = nullptr;
    ASSERT_EQ(pthque_QueueCreateDefault(&queue, 3), 0);
    constexpr int COUNT = 5000;
    std::thread writer([&] {
        for (int i = 0; i < COUNT; i++) {
            auto* entry = static_cast<int*>(malloc(sizeof(int)));
            *entry = i;
            ASSERT_EQ(pthque_QueuePost(queue, false, -1, entry), 0);
        }
    });
    for (int i = 0; i < COUNT; i++) {
        void* entry = nullptr;
        ASSERT_EQ(pthque_QueueGet(queue, i % 2 ? -1 : 60'000, &entry), 0);
        ASSERT_EQ(*static_cast<int*>(entry), i);
        free(entry);
    }
    writer.join();
    pthque_QueueDestroy(queue);
}

TEST(ThreadQueue, ThreadGetsItsMessagesUntilItsStateRefuses) {
    const auto sum_up = [](void* self) -> void* {
        auto* thread = static_cast<pthque_thread*>(self);
        pthque_msg msg{};
        uintptr_t sum = 0;
        while (msg.command != 9) {
            if (pthque_ThreadRecv(thread, &msg) == 0)
                sum += msg.data;
            else
                std::this_thread::sleep_for(1ms);
        }
        return reinterpret_cast<void*>(sum);
    };
    static pthque_thread* thread = nullptr;  // the records are never released
    EXPECT_EQ(pthque_ThreadCreat(&thread, sum_up, 1, 0), -1);
    ASSERT_EQ(pthque_ThreadCreat(&thread, sum_up, 4, 0), 0);
    thread->state = 3;
    EXPECT_EQ(pthque_ThreadSend(thread, 9, 100), -1);
    thread->state = 0;
    EXPECT_EQ(pthque_ThreadSend(thread, 1, 20), 0);
    EXPECT_EQ(pthque_ThreadSend(thread, 9, 3), 0);
    void* sum = nullptr;
    pthread_join(thread->handle, &sum);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(sum), 23u);

    for (int i = 0; i < 4; i++) EXPECT_EQ(pthque_ThreadSend(thread, 1, 1), 0);
    EXPECT_EQ(pthque_ThreadSend(thread, 1, 1), -1) << "full";
}

TEST(ThreadQueue, ParsesTextWithoutFinalNul) {
    const JSON_PTR json = pthque_JsonParse(std::string_view("[1,2]garbage", 5));
    EXPECT_EQ(cJSON_GetArraySize(json.get()), 2);
    EXPECT_FALSE(pthque_JsonParse("{"));
}
