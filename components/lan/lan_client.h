// One phone's connection: its frames in both directions, and its session key.
//
//   no session -> type 3: random bytes exchanged -> type 5, right HMAC: session
//
// Whatever goes wrong makes the connection faulty, for good, and wakes "lpc_task",
// which alone closes it.
//
// Any thread may send. With the connection's mutex held it draws the sequence
// number, seals the frame and writes to the socket, which never blocks: what that
// does not take waits in an outbox. A device's `send_mtx` may be held meanwhile.
#pragma once

#include <poll.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "lan/lan_frame.h"
#include "lan/lan_outbox.h"

constexpr int OPRT_LAN_CLIENT_FAULTY = -925;
constexpr int OPRT_LAN_SEND_FAILED = -5377;  // also: more than 256 KiB wait for this phone

class LanClient final {
public:
    LanClient(int number, int fd);  // takes over a socket that does not block
    LanClient(const LanClient&) = delete;
    LanClient& operator=(const LanClient&) = delete;

    // --- from any thread

    int number() const { return number_; }
    bool is_faulty() const { return faulty_; }
    bool has_session() const;
    int send(uint32_t type, uint32_t word, std::string_view data);

    // --- from "lpc_task"

    pollfd to_poll() const;
    // Writes what waits, reads once and hands on each frame that is whole.
    void on_ready(short events, std::span<uint8_t> buffer);
    // Sends under the key that the request came in: a token can activate the
    // gateway before its answer is out.
    void answer(uint32_t type, uint32_t word, std::string_view data);
    void on_key_start(std::string_view text);
    void on_key_finish(std::string_view text);
    int64_t last_frame_ms() const { return last_frame_ms_; }
    void close();

private:
    int send_under(std::string_view key, uint32_t type, uint32_t word, std::string_view data);
    void receive(std::span<uint8_t> buffer);
    void on_frame(const std::string& bytes);
    bool accept_sequence(uint32_t sequence);
    void set_faulty();

    const int number_;
    const int fd_;
    std::atomic<bool> faulty_ = false;

    // Of "lpc_task" alone.
    LanFrameCutter cutter_;
    int64_t last_frame_ms_;
    uint32_t last_received_ = 0;
    std::string request_key_;
    std::string rand_a_, rand_b_;

    mutable std::mutex mtx_;  // guards everything below, and writing to the socket
    bool closed_ = false;
    uint32_t next_to_send_;
    std::string session_key_;  // "lpc_task" alone changes it, and so may read it freely
    LanOutbox outbox_;
};
