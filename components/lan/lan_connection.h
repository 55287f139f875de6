// One TCP connection of a server on the LAN (lan_server.h): it cuts what arrives into
// frames and writes frames without ever waiting. What they mean is up to a subclass.
//
// Whatever goes wrong makes the connection faulty, for good, and wakes the server's
// thread, which alone closes it.
//
// Anybody can connect at any rate. So of most connections nothing is logged until the
// other end has proved a key.
//
// Any thread may send. With the connection's mutex held it makes the frame and writes
// to the socket, which never blocks: what that does not take waits in an outbox. A
// device's `send_mtx` may be held meanwhile.
#pragma once

#include <poll.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <string>

#include "lan/lan_frame.h"
#include "lan/lan_outbox.h"
#include "lan/lan_wake.h"
#include "lan/rare_log.h"

constexpr int OPRT_LAN_CLIENT_FAULTY = -925;
constexpr int OPRT_LAN_SEND_FAILED = -5377;  // also: too much waits for this peer

struct LAN_ACCEPTED_S {
    int number;  // never used again
    int fd;      // does not block
    const LanWake& server;
    RareLog& unproven;
    std::string unlogged;  // the line about it; empty: it is in the log
};

class LanConnection {
public:
    virtual ~LanConnection() = default;
    LanConnection(const LanConnection&) = delete;
    LanConnection& operator=(const LanConnection&) = delete;

    // --- from any thread

    int number() const { return accepted_.number; }
    bool is_faulty() const { return faulty_; }
    bool is_logged() const { return is_logged_; }

    // --- from the server's thread

    pollfd to_poll() const;
    // Writes what waits, reads once and hands on each frame that is whole.
    void on_ready(short events, std::span<uint8_t> buffer);
    int64_t last_frame_ms() const { return last_frame_ms_; }
    void close();

protected:
    LanConnection(const LAN_ACCEPTED_S& accepted, LanFrameCutter cutter, LanOutbox outbox = {});

    virtual void on_frame(const std::string& bytes) = 0;
    void note_sign_of_life();
    void note_key();  // the other end has one; also when that is known
    void set_faulty();

    struct WRITTEN_S {
        int ret;  // 0, one of the two codes above, or that of `make`
        size_t size;
        int error;  // errno
    };
    WRITTEN_S write(const std::function<int(std::string& frame)>& make);

private:
    void receive(std::span<uint8_t> buffer);

    const LAN_ACCEPTED_S accepted_;
    std::atomic<bool> faulty_ = false;
    std::atomic<bool> is_logged_;

    // Of the server's thread alone.
    LanFrameCutter cutter_;
    int64_t last_frame_ms_;

    mutable std::mutex mtx_;  // guards everything below, and writing to the socket
    bool closed_ = false;
    LanOutbox outbox_;
};
