#include "panel_port/tkl_queue.h"

#include <algorithm>
#include <deque>
#include <vector>

#include "runtime/plat_wait.h"
#include "runtime/types.h"

struct TKL_QUEUE_S {
    size_t message_size = 0;
    size_t capacity = 0;
    std::mutex mtx;  // guards everything below
    std::condition_variable changed;
    std::deque<std::vector<uint8_t>> messages;
};

namespace {

template <class Ready>
bool wait(TKL_QUEUE_S& queue, std::unique_lock<std::mutex>& lock, int64_t timeout_ms, Ready ready) {
    if (timeout_ms >= 0) return plat_wait_for(queue.changed, lock, timeout_ms, ready);
    queue.changed.wait(lock, ready);
    return true;
}

}  // namespace

int tkl_queue_create_init(TKL_QUEUE_HANDLE& out, size_t message_size, size_t capacity) {
    if (message_size == 0 || capacity == 0) return OPRT_INVALID_PARM;
    out = std::make_shared<TKL_QUEUE_S>();
    out->message_size = message_size;
    out->capacity = capacity;
    return OPRT_OK;
}

int tkl_queue_post(const TKL_QUEUE_HANDLE& queue, std::span<const uint8_t> message,
                   int64_t timeout_ms) {
    if (!queue || message.size() < queue->message_size) return OPRT_INVALID_PARM;
    std::unique_lock lock(queue->mtx);
    if (!wait(*queue, lock, timeout_ms, [&] { return queue->messages.size() < queue->capacity; }))
        return OPRT_QUEUE_SEND_FAILED;
    queue->messages.emplace_back(message.begin(), message.begin() + queue->message_size);
    queue->changed.notify_all();
    return OPRT_OK;
}

int tkl_queue_fetch(const TKL_QUEUE_HANDLE& queue, std::span<uint8_t> buffer, int64_t timeout_ms) {
    if (!queue || buffer.size() < queue->message_size) return OPRT_INVALID_PARM;
    std::unique_lock lock(queue->mtx);
    if (!wait(*queue, lock, timeout_ms, [&] { return !queue->messages.empty(); }))
        return OPRT_QUEUE_RECV_FAILED;
    std::ranges::copy(queue->messages.front(), buffer.begin());
    queue->messages.pop_front();
    queue->changed.notify_all();
    return OPRT_OK;
}
