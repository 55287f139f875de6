// One TCP connection of a phone or a tool with a gateway: it wraps and numbers
// what is sent, and keeps what arrives until somebody takes it.
//
// What the frames mean, and which key holds when, is the caller's knowledge. Call
// from any thread; time-outs are in real time.
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "lan/lan_frame.h"
#include "runtime/json_ptr.h"

constexpr int PHONE_WAIT_MS = 10000;
constexpr uint16_t PHONE_TCP_PORT = 6668;
constexpr uint32_t PHONE_HEARTBEAT = 9;

class Deadline final {
public:
    explicit Deadline(int timeout_ms)
        : end_(CLOCK::now() + std::chrono::milliseconds(timeout_ms)) {}
    int left_ms() const {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - CLOCK::now());
        return std::max(int(left.count()), 0);
    }

private:
    using CLOCK = std::chrono::steady_clock;
    const CLOCK::time_point end_;
};

// The first broadcast of which `read` makes something. Its "ip" is where it came from.
JSON_PTR phone_hear_broadcast(const std::string& netns, int timeout_ms,
                              const std::function<JSON_PTR(std::string_view bytes)>& read);

class PhoneLink final {
public:
    // LPV35 answers come with their response word in `ret_code`. 55AA payloads are
    // sent and given as they are, without ECB.
    PhoneLink(LAN_FORM_E request, LAN_FORM_E answer, std::string key);
    ~PhoneLink();  // hangs up
    PhoneLink(const PhoneLink&) = delete;
    PhoneLink& operator=(const PhoneLink&) = delete;

    int connect(const std::string& netns, const std::string& ip,
                int timeout_ms = PHONE_WAIT_MS);  // once; -1: nobody listens
    // From now on a heartbeat every 10 s of the product's clock. Their answers are dropped.
    void keep_alive();

    // Sequence numbers begin at 1. `next_key` holds from behind this frame, in both
    // directions. -1: the connection is gone.
    int send(uint32_t type, std::string_view payload, std::string_view next_key = {});
    // The oldest frame of that type that was not taken yet. None when the time is
    // over, or the connection is.
    std::optional<LAN_FRAME_S> take(uint32_t type, int timeout_ms = PHONE_WAIT_MS);
    // A frame that does not open ends the connection too. Reads again, if need be.
    bool wait_closed(int timeout_ms = PHONE_WAIT_MS);

    // To misbehave.
    int send_raw(std::string_view bytes);
    void set_reading(bool on);

private:
    void run();
    bool read_once(LanFrameCutter& cutter);  // false: the connection is over
    bool keep(const std::string& bytes);
    int write(std::string_view bytes);

    const LAN_FORM_E request_;
    const LAN_FORM_E answer_;
    int fd_ = -1;
    std::thread reader_;

    std::mutex write_mtx_;  // keeps frames whole and in order; taken before `mtx_`
    uint32_t sequence_ = 0;

    std::mutex mtx_;  // guards everything below
    std::condition_variable changed_;
    std::string key_;
    std::deque<LAN_FRAME_S> frames_;  // the oldest of very many are lost
    bool beating_ = false;
    int open_beats_ = 0;
    bool reading_ = true;
    bool closed_ = false;
};
