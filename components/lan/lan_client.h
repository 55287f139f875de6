// One phone's connection: its frames in both directions, and its session key.
//
//   no session -> type 3: random bytes exchanged -> type 5, right HMAC: session
//
// Any thread may send, and none waits for the phone (lan_connection.h). More than
// 256 KiB that wait for it end the connection.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "lan/lan_connection.h"

class LanClient final : public LanConnection {
public:
    explicit LanClient(const LAN_ACCEPTED_S& accepted);

    // --- from any thread

    bool has_session() const;
    int send(uint32_t type, uint32_t word, std::string_view data);

    // --- from "lpc_task"

    // Sends under the key that the request came in: a token can activate the
    // gateway before its answer is out.
    void answer(uint32_t type, uint32_t word, std::string_view data);
    void on_key_start(std::string_view text);
    void on_key_finish(std::string_view text);

private:
    int send_under(std::string_view key, uint32_t type, uint32_t word, std::string_view data);
    void on_frame(const std::string& bytes) override;
    bool accept_sequence(uint32_t sequence);

    // Of "lpc_task" alone.
    uint32_t last_received_ = 0;
    std::string request_key_;
    std::string rand_a_, rand_b_;

    uint32_t next_to_send_;  // only while a frame is made, under the connection's mutex

    mutable std::mutex key_mtx_;  // a leaf; guards the next
    std::string session_key_;     // "lpc_task" alone changes it, and so may read it freely
};
