/*
 * Cuts the socket's bytes into lines and sends lines back without making the sender wait. A sender
 * writes what the socket takes at once and then wakes the reading thread, which flushes the rest
 * between its reads. Once `ended_` is set, reading stops and further lines are dropped.
 */
#include "kembr/src/cloud/ty_src/demo_home_ctrl/demo_client.h"

#include <array>

#include "runtime/tal_log.h"

DemoClient::DemoClient(int fd) : fd_(fd) {
    ended_ = !wake_.ok() || tal_net_set_block(fd, false) != 0;
}

std::optional<std::string> DemoClient::read_line() {
    for (;;) {
        const size_t end = received_.find('\n');
        // Without a line feed `end` is npos, so the minimum is the number of bytes held. 4096
        // bytes may still become a line; 4097 without a feed end the connection, which bounds the
        // buffer.
        if (std::min(end, received_.size()) > LINE_MAX_BYTES) return std::nullopt;
        if (end != received_.npos) {
            std::string line = received_.substr(0, end);
            received_.erase(0, end + 1);
            return line;
        }
        if (!receive()) return std::nullopt;
    }
}

// Meanwhile it writes what the socket didn't take at once.
bool DemoClient::receive() {
    std::unique_lock lock(mtx_);
    if (ended_ || !outbox_.flush(fd_)) return false;
    pollfd waits[] = {outbox_.to_poll(fd_), wake_.to_poll()};
    // Released before the wait, or every sender would block until the client says something.
    lock.unlock();
    if (poll(waits, std::size(waits), -1) < 0) return errno == EINTR;
    wake_.clear();

    std::array<uint8_t, LINE_MAX_BYTES> bytes;
    const int count = tal_net_recv(fd_, bytes);
    // 0 means that the client has closed. A negative count is normal when a wake or a writable
    // socket ended the poll, and then the loop just tries again.
    if (count <= 0) return count < 0 && lan_may_try_again();
    received_.append(bytes.begin(), bytes.begin() + count);
    return true;
}

void DemoClient::send_line(const std::string& line) {
    {
        const std::lock_guard lock(mtx_);
        if (ended_) return;
        const LanOutbox::RESULT_E result = outbox_.send(fd_, line + '\n');
        ended_ = result == LanOutbox::FAILED;
        // Wakes the reader after a failure too, so that it sees `ended_` and stops.
        if (result != LanOutbox::TAKEN) wake_.wake();
    }
    PR_DEBUG("data send to client: %s", line.c_str());
}

void DemoClient::close() {
    const std::lock_guard lock(mtx_);
    ended_ = true;
    // Closed under the lock, so no sender can be writing to a descriptor whose number may be given
    // out again.
    tal_net_close(fd_);
}
