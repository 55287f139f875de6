// Bounded queues of messages of one size, with callers that wait for room or for
// a message.
//
// Call from any thread. A time-out of 0 doesn't wait. -2: no queue, or a message
// or buffer that is smaller than the queue's size.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

constexpr int OPRT_QUEUE_SEND_FAILED = -26369;  // no room in time
constexpr int OPRT_QUEUE_RECV_FAILED = -26370;  // no message in time
constexpr int64_t TKL_QUEUE_WAIT_FOREVER = -1;

struct TKL_QUEUE_S;
using TKL_QUEUE_HANDLE = std::shared_ptr<TKL_QUEUE_S>;

int tkl_queue_create_init(TKL_QUEUE_HANDLE& out, size_t message_size, size_t capacity);
int tkl_queue_post(const TKL_QUEUE_HANDLE& queue, std::span<const uint8_t> message,
                   int64_t timeout_ms);
int tkl_queue_fetch(const TKL_QUEUE_HANDLE& queue, std::span<uint8_t> buffer, int64_t timeout_ms);
inline void tkl_queue_free(TKL_QUEUE_HANDLE& queue) {  // it goes with its last handle
    queue.reset();
}
