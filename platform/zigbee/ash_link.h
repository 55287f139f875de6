// The host's end of an ASH link: frames arrive once and in order, or it goes down.
//
// A state machine without port or clock: bytes and time in, frames and bytes out.
//
//   down --reset--> connecting --RSTACK--> connected
//   connecting --no RSTACK in time--> down
//   connected --fourth time-out in a row, ERROR, unasked RSTACK--> down
//
// One DATA frame of ours is open at a time, and each of the peer's is
// acknowledged at once.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "platform/zigbee/ash_frame.h"

constexpr int64_t ASH_TIMEOUT_MAX_MS = 3200;

class AshLink final {
public:
    enum class STATE_E { down, connecting, connected };

    STATE_E state() const { return state_; }
    const char* why_down() const { return why_down_; }

    void reset(int64_t now_ms);  // asks the co-processor to restart
    void close(const char* why);

    // False while the link is not connected, or the frame before is not acknowledged.
    bool send(std::span<const uint8_t> data, int64_t now_ms);

    // A byte of the line. When it ends a frame that is in order, take_frame has its data.
    ASH_READ_E take(uint8_t byte, int64_t now_ms);
    std::optional<std::vector<uint8_t>> take_frame() { return std::exchange(received_, {}); }
    void begin_frame() { decoder_ = {}; }  // for a caller that has skipped bytes of the line

    // What is waited for, if anything. The caller tells when that time is over.
    struct WAIT_S {
        int64_t since_ms, timeout_ms;
    };
    std::optional<WAIT_S> wait() const;
    void time_out(int64_t now_ms);

    std::vector<uint8_t> take_output() { return std::exchange(output_, {}); }

private:
    void on_frame(const ASH_FRAME_S& frame, int64_t now_ms);
    void on_data(const ASH_FRAME_S& frame);
    void on_acknowledged(int64_t now_ms);
    void repeat(int64_t now_ms);
    void reject();
    void put(ASH_TYPE_E type);

    STATE_E state_ = STATE_E::down;
    const char* why_down_ = "not started";
    AshDecoder decoder_;
    std::vector<uint8_t> output_;
    std::optional<std::vector<uint8_t>> received_;
    std::optional<ASH_FRAME_S> open_;  // sent, and not yet acknowledged
    uint8_t next_out_ = 0, next_in_ = 0;
    bool heard_ = false;      // the peer has said something since its RSTACK
    bool rejecting_ = false;  // a NAK is out, and the order is not yet restored
    int timeouts_ = 0;        // in a row
    int64_t sent_ms_ = 0, timeout_ms_ = 0;
};
