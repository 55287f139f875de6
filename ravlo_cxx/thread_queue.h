// Pointers on their way between threads: a plain list, a bounded ring queue,
// and a thread that is born with a ring queue of its own.
//
// Lists have no lock and never own their items. Ring queues may be used from
// any thread; what a queue drops goes to its free hook, with no lock held.
// Time-outs are in milliseconds: 0 gives up at once, -1 waits for ever.
// Results are 0 or -1 where nothing else is said.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <string_view>

#include "runtime/json_ptr.h"

struct pthque_node {
    pthque_node* next;
    pthque_node* prev;
    void* item;
};

struct pthque_list {
    pthque_node* head = nullptr;
    pthque_node* tail = nullptr;
    int count = 0;
};

pthque_list* pthque_ListNew();
void pthque_ListDelete(pthque_list* list);
pthque_node* pthque_ListAppend(pthque_list* list, void* item);
void pthque_ListPop(pthque_list* list);                       // drops the head
int pthque_ListRemove(pthque_list* list, pthque_node* node);  // 1, or 0: no node, empty list
int pthque_ListClear(pthque_list* list);                      // 1
pthque_node* pthque_ListNext(const pthque_list* list, const pthque_node* node);  // null: the head

struct pthque_queue;  // entries leave in the order they came

// Entries that hold more than one block need a hook (`cJSON_Delete`, say);
// without one they are released with `free`.
using PTHQUE_FREE_CB = std::function<void(void* entry)>;

int pthque_QueueCreate(pthque_queue** out, int capacity, PTHQUE_FREE_CB free_hook);
int pthque_QueueCreateDefault(pthque_queue** out, int capacity);
// Nobody may use or wait on the queue any more.
int pthque_QueueDestroy(pthque_queue* queue);

int pthque_QueueCount(pthque_queue* queue);  // -1: no queue

// With `overwrite`, a queue that is still full after the time-out drops its
// oldest entry. A refused entry stays the caller's.
int pthque_QueuePost(pthque_queue* queue, bool overwrite, int timeout_ms, void* entry);

// Without `out` the entry is dropped.
int pthque_QueueGet(pthque_queue* queue, int timeout_ms, void** out);

// Readers wait until more than `threshold` entries are queued; 0 at first.
int pthque_QueueSetThreshold(pthque_queue* queue, int threshold);

struct pthque_msg {
    uint32_t command;
    uint32_t data;
};

// A thread with its inbox; lives as long as the process.
struct pthque_thread {
    pthread_t handle{};
    bool detached = false;
    std::atomic<int> state{0};  // 3 and 4 refuse messages
    pthque_queue* inbox = nullptr;
};

// The start routine gets the thread's own record.
int pthque_ThreadCreat(pthque_thread** out, void* (*routine)(void* thread), int capacity,
                       int detached);
// Neither waits: a full or an empty inbox gives -1.
int pthque_ThreadSend(pthque_thread* thread, uint32_t command, uint32_t data);
int pthque_ThreadRecv(pthque_thread* thread, pthque_msg* out);

// Null when the text is no JSON. The text need not end with a NUL.
JSON_PTR pthque_JsonParse(std::string_view text);
