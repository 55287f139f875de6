// The server on TCP 6668 with its connections, for the phones or for the installer's
// tool. Its owner gives it a thread:
//
//     for (;;) {
//         if (!server.is_listening()) server.listen(0);
//         server.serve(5000);
//     }
//
// That thread accepts, reads and closes, and waits for no peer.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "lan/lan_connection.h"

constexpr uint16_t LAN_TCP_PORT = 6668;
constexpr int64_t LAN_SERVER_RETRY_MS = 1500;

// All run on the server's thread, with no lock held.
struct LAN_SERVER_OWNER_S {
    std::function<std::shared_ptr<LanConnection>(const LAN_ACCEPTED_S&)> make;
    std::function<size_t()> client_limit;
    std::function<int64_t()> idle_ms;  // so long without a frame ends a connection
    std::function<void(int number)> closing;
};

class LanServer final {
public:
    explicit LanServer(LAN_SERVER_OWNER_S owner) : owner_(std::move(owner)) {}

    // --- from any thread

    bool ok() const { return wake_.ok(); }
    void wake() const { wake_.wake(); }  // ends the wait of `serve`
    size_t count() const;                // also failed connections that are not closed yet

    // Those that have not failed, as `make` has made them.
    template <class Connection>
    std::vector<std::shared_ptr<Connection>> sound() const {
        std::vector<std::shared_ptr<Connection>> found;
        const std::lock_guard lock(mtx_);
        for (const auto& one : connections_)
            if (!one->is_faulty()) found.push_back(std::static_pointer_cast<Connection>(one));
        return found;
    }

    // --- from its thread

    bool is_listening() const { return fd_ >= 0; }
    bool listen(uint32_t address);  // 0: any. A failure is logged.
    // Closes the connections that are faulty or idle, waits once, and gives each socket
    // that is ready one turn. False: the wait has failed, and all is closed.
    bool serve(int64_t wait_ms, std::span<uint8_t> buffer);
    void close_all();  // it no longer listens either

private:
    void accept();
    void close_connections(bool all);

    const LAN_SERVER_OWNER_S owner_;
    const LanWake wake_;
    int fd_ = -1;
    bool accept_failed_ = false;
    int last_number_ = 0;
    RareLog unproven_;  // connections since somebody has proved a key
    RareLog refused_;

    mutable std::mutex mtx_;  // a leaf; the server's thread alone changes what it guards
    std::vector<std::shared_ptr<LanConnection>> connections_;
};
