// The demo server's connection to its client: whole lines in, whole lines out.
//
// The server's thread reads and closes. Any thread sends, and none waits for the client.
#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "lan/lan_outbox.h"
#include "lan/lan_wake.h"

class DemoClient final {
public:
    static constexpr size_t LINE_MAX_BYTES = 4096;

    explicit DemoClient(int fd);
    int id() const { return fd_; }

    // Waits for the next line. None: the client has gone, sent a line that is too long, or
    // doesn't take what it is sent.
    std::optional<std::string> read_line();
    void send_line(const std::string& line);  // adds the line feed; nothing after the close
    void close();

private:
    bool receive();

    const int fd_;
    const LanWake wake_;
    std::string received_;
    std::mutex mtx_;  // guards the two below, and writing to the socket
    LanOutbox outbox_;
    bool ended_ = false;
};
