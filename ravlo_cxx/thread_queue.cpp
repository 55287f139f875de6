#include "ravlo_cxx/thread_queue.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>

#include "ravlo_cxx/console.h"
#include "ravlo_cxx/timeUtils.h"

pthque_list* pthque_ListNew() {
    return new pthque_list;
}

void pthque_ListDelete(pthque_list* list) {
    pthque_ListClear(list);
    delete list;
}

pthque_node* pthque_ListAppend(pthque_list* list, void* item) {
    auto* node = new pthque_node{nullptr, list->tail, item};
    (list->tail ? list->tail->next : list->head) = node;
    list->tail = node;
    list->count++;
    return node;
}

void pthque_ListPop(pthque_list* list) {
    pthque_ListRemove(list, list->head);
}

int pthque_ListRemove(pthque_list* list, pthque_node* node) {
    if (!node || list->count == 0) return 0;
    (node->prev ? node->prev->next : list->head) = node->next;
    (node->next ? node->next->prev : list->tail) = node->prev;
    list->count--;
    delete node;
    return 1;
}

int pthque_ListClear(pthque_list* list) {
    while (list->head) pthque_ListPop(list);
    return 1;
}

pthque_node* pthque_ListNext(const pthque_list* list, const pthque_node* node) {
    return node ? node->next : list->head;
}

struct pthque_queue {
    const size_t capacity;
    const PTHQUE_FREE_CB free_hook;

    std::mutex mtx = {};  // guards everything below
    std::condition_variable space = {};
    std::condition_variable data = {};
    std::deque<void*> entries = {};
    size_t threshold = 0;
};

namespace {

// Whether `ready` came true before the time-out.
template <typename READY>
bool wait(std::condition_variable& cond, std::unique_lock<std::mutex>& lock, int timeout_ms,
          READY ready) {
    if (timeout_ms >= 0)
        return cond.wait_for(lock, std::chrono::milliseconds(timeUtils_realMs(timeout_ms)), ready);
    cond.wait(lock, ready);
    return true;
}

void drop(const pthque_queue& queue, void* entry) {
    if (!entry) return;
    if (queue.free_hook)
        queue.free_hook(entry);
    else
        free(entry);
}

void* take_oldest(pthque_queue& queue) {
    void* entry = queue.entries.front();
    queue.entries.pop_front();
    return entry;
}

}  // namespace

int pthque_QueueCreate(pthque_queue** out, int capacity, PTHQUE_FREE_CB free_hook) {
    if (!out || capacity < 1) return -1;
    *out = new pthque_queue{static_cast<size_t>(capacity), std::move(free_hook)};
    return 0;
}

int pthque_QueueCreateDefault(pthque_queue** out, int capacity) {
    return pthque_QueueCreate(out, capacity, nullptr);
}

int pthque_QueueDestroy(pthque_queue* queue) {
    if (!queue) return -1;
    for (void* entry : queue->entries) drop(*queue, entry);
    delete queue;
    return 0;
}

int pthque_QueueCount(pthque_queue* queue) {
    if (!queue) return -1;
    const std::lock_guard lock(queue->mtx);
    return static_cast<int>(queue->entries.size());
}

int pthque_QueuePost(pthque_queue* queue, bool overwrite, int timeout_ms, void* entry) {
    if (!queue || timeout_ms < -1) return -1;
    std::unique_lock lock(queue->mtx);
    const bool has_space = wait(queue->space, lock, timeout_ms,
                                [&] { return queue->entries.size() < queue->capacity; });
    if (!has_space && !overwrite) return -1;

    void* oldest = has_space ? nullptr : take_oldest(*queue);
    queue->entries.push_back(entry);
    lock.unlock();
    queue->data.notify_all();
    drop(*queue, oldest);
    return 0;
}

int pthque_QueueGet(pthque_queue* queue, int timeout_ms, void** out) {
    if (!queue || timeout_ms < -1) return -1;
    std::unique_lock lock(queue->mtx);
    if (!wait(queue->data, lock, timeout_ms,
              [&] { return queue->entries.size() > queue->threshold; }))
        return -1;

    void* entry = take_oldest(*queue);
    lock.unlock();
    queue->space.notify_all();
    if (out)
        *out = entry;
    else
        drop(*queue, entry);
    return 0;
}

int pthque_QueueSetThreshold(pthque_queue* queue, int threshold) {
    if (!queue || threshold < 0) return -1;
    std::unique_lock lock(queue->mtx);
    queue->threshold = static_cast<size_t>(threshold);
    lock.unlock();
    queue->data.notify_all();
    return 0;
}

int pthque_ThreadCreat(pthque_thread** out, void* (*routine)(void* thread), int capacity,
                       int detached) {
    if (!out || !routine || capacity <= 1 || detached < 0 || detached > 1) return -1;
    auto thread = std::make_unique<pthque_thread>();
    thread->detached = detached;
    pthque_QueueCreateDefault(&thread->inbox, capacity);

    if (const int err = pthread_create(&thread->handle, nullptr, routine, thread.get())) {
        KIT_FAIL("pthread_create() %s", strerror(err));
        pthque_QueueDestroy(thread->inbox);
        return -1;
    }
    *out = thread.release();  // the thread uses it from now on
    if (detached) {
        // It runs all the same; only its last bytes stay behind when it ends.
        if (const int err = pthread_detach((*out)->handle))
            KIT_FAIL("pthread_detach() %s", strerror(err));
    }
    KIT_GOOD("created thread [%p] succeeds, %s, sigQueSiz %d.\n",
             reinterpret_cast<void*>((*out)->handle), detached ? "detachable" : "joinable",
             capacity);
    return 0;
}

int pthque_ThreadSend(pthque_thread* thread, uint32_t command, uint32_t data) {
    constexpr int REFUSING[] = {3, 4};
    if (!thread || std::ranges::count(REFUSING, thread->state.load())) return -1;
    auto* msg = static_cast<pthque_msg*>(malloc(sizeof(pthque_msg)));  // the inbox drops by `free`
    if (!msg) return -1;
    *msg = {command, data};
    if (pthque_QueuePost(thread->inbox, false, 0, msg) == 0) return 0;
    free(msg);
    return -1;
}

int pthque_ThreadRecv(pthque_thread* thread, pthque_msg* out) {
    void* entry = nullptr;
    if (!thread || !out || pthque_QueueGet(thread->inbox, 0, &entry) != 0) return -1;
    *out = *static_cast<pthque_msg*>(entry);
    free(entry);
    return 0;
}

JSON_PTR pthque_JsonParse(std::string_view text) {
    return JSON_PTR(cJSON_ParseWithLength(text.data(), text.size()));
}
