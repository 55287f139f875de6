// A socket that one thread may replace or close while others use it. Whoever holds
// the descriptor keeps it open, so its number can't be given to another meanwhile.
#pragma once

#include <unistd.h>

#include <memory>
#include <mutex>

#include "runtime/tal_net.h"

using SOCKET_PTR = std::shared_ptr<const int>;

// Takes the descriptor over; null for a negative one.
inline SOCKET_PTR socket_own(int fd) {
    if (fd < 0) return nullptr;
    return {new int(fd), [](const int* own) {
                ::close(*own);  // tal_net_close would end it in order, where a reset is meant
                delete own;
            }};
}

class SharedSocket final {
public:
    SOCKET_PTR get() const {  // null: closed
        const std::lock_guard lock(mtx_);
        return socket_;
    }
    int fd() const {  // only to wait on, or to compare
        const SOCKET_PTR socket = get();
        return socket ? *socket : -1;
    }
    void set(SOCKET_PTR socket) {
        const std::lock_guard lock(mtx_);
        socket_.swap(socket);
    }
    void close() { set(nullptr); }

private:
    mutable std::mutex mtx_;
    SOCKET_PTR socket_;
};
