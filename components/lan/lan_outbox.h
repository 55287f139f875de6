// What a TCP socket that does not block has not taken yet. It keeps frames whole and
// in order, and no sender waits for a slow peer. Its owner guards it.
#pragma once

#include <poll.h>

#include <cerrno>
#include <cstddef>
#include <string>
#include <string_view>

#include "runtime/tal_net.h"

// Right after a read or write that failed: the socket is only not ready.
inline bool lan_may_try_again() {
    return errno == EAGAIN || errno == EINTR;
}

class LanOutbox final {
public:
    LanOutbox() = default;
    explicit LanOutbox(size_t max_bytes) : max_bytes_(max_bytes) {}

    enum RESULT_E {
        TAKEN,           // written, or queued behind bytes that wait already
        STARTS_TO_WAIT,  // whoever polls the socket must look at `to_poll` anew
        FAILED,          // the socket has, or too much waits: end the connection
    };
    RESULT_E send(int fd, std::string_view frame) {
        const bool was_empty = bytes_.empty();
        bytes_ += frame;
        if (!flush(fd) || bytes_.size() > max_bytes_) return FAILED;
        return was_empty && !bytes_.empty() ? STARTS_TO_WAIT : TAKEN;
    }

    // False: the socket has failed.
    bool flush(int fd) {
        const int sent = tal_net_send(fd, bytes_of(bytes_));
        if (sent < 0) return lan_may_try_again();
        bytes_.erase(0, size_t(sent));
        return true;
    }

    pollfd to_poll(int fd) const {
        return {fd, short(bytes_.empty() ? POLLIN : POLLIN | POLLOUT), 0};
    }

private:
    size_t max_bytes_ = 256 * 1024;
    std::string bytes_;
};
