/*
 * Runs the host's side of the link: send() and reset() put frames into output_, take() feeds the
 * decoder and lets on_frame() act on what comes out. Sequence numbers count modulo 8; next_out_ is
 * the ack that settles the open frame, next_in_ the number expected from the peer. The caller
 * moves the bytes, fetches received data before the next frame replaces them, and calls time_out()
 * when the time from wait() is over.
 */
#include "platform/zigbee/ash_link.h"

#include <algorithm>

namespace {

constexpr int64_t TIMEOUT_FIRST_MS = 1600, TIMEOUT_MIN_MS = 400;
constexpr int TIMEOUTS_MAX = 4;

uint8_t next(uint8_t number) {
    return (number + 1) & 7;
}

}  // namespace

void AshLink::reset(int64_t now_ms) {
    *this = {};
    state_ = STATE_E::connecting;
    sent_ms_ = now_ms;
    timeout_ms_ = ASH_TIMEOUT_MAX_MS;
    put(ASH_TYPE_E::rst);
}

// The numbers stay as they are; reset() is the way back up.
void AshLink::close(const char* why) {
    state_ = STATE_E::down;
    why_down_ = why;
    open_.reset();
}

bool AshLink::send(std::span<const uint8_t> data, int64_t now_ms) {
    if (state_ != STATE_E::connected || open_) return false;
    open_ = {.number = next_out_, .ack = next_in_, .data = {data.begin(), data.end()}};
    // Moved on at once, so that it equals the ack that settles this frame: after number 7 that is
    // 0.
    next_out_ = next(next_out_);
    sent_ms_ = now_ms;
    ash_frame_encode(*open_, output_);
    return true;
}

ASH_READ_E AshLink::take(uint8_t byte, int64_t now_ms) {
    const ASH_READ_E read = decoder_.take(byte);
    if (read == ASH_READ_E::frame) {
        on_frame(decoder_.frame(), now_ms);
    } else if (read != ASH_READ_E::more && state_ == STATE_E::connected) {
        reject();
    }
    return read;
}

std::optional<AshLink::WAIT_S> AshLink::wait() const {
    if (state_ != STATE_E::connecting && !open_) return {};
    return WAIT_S{sent_ms_, timeout_ms_};
}

void AshLink::time_out(int64_t now_ms) {
    if (state_ == STATE_E::connecting) return close("no answer to the reset");
    if (!open_) return;
    // From 1600 ms the waits are 1600, 3200, 3200 and 3200, so an unanswered frame goes out four
    // times within 11.2 s.
    if (++timeouts_ == TIMEOUTS_MAX) return close("no acknowledgement");
    timeout_ms_ = std::min(2 * timeout_ms_, ASH_TIMEOUT_MAX_MS);
    repeat(now_ms);
}

void AshLink::on_frame(const ASH_FRAME_S& frame, int64_t now_ms) {
    if (state_ == STATE_E::connecting && frame.type == ASH_TYPE_E::rstack &&
        frame.data[0] == ASH_VERSION) {
        state_ = STATE_E::connected;
        timeout_ms_ = TIMEOUT_FIRST_MS;
        return;
    }
    if (state_ != STATE_E::connected) return;

    if (frame.type == ASH_TYPE_E::error) return close("the co-processor reports an error");
    if (frame.type == ASH_TYPE_E::rst) return reject();
    if (frame.type == ASH_TYPE_E::rstack) {
        // A second one at the very start answers an earlier attempt; nothing is lost by it.
        if (heard_) close("the co-processor has restarted");
        return;
    }

    heard_ = true;
    // Before the NAK is looked at: one that acknowledges the open frame must not have it repeated.
    if (open_ && frame.ack == next_out_) on_acknowledged(now_ms);
    if (frame.type == ASH_TYPE_E::nak && open_) repeat(now_ms);
    if (frame.type == ASH_TYPE_E::data) on_data(frame);
}

void AshLink::on_data(const ASH_FRAME_S& frame) {
    if (frame.number == next_in_) {
        received_ = frame.data;
        next_in_ = next(next_in_);
        rejecting_ = false;
    } else if (!frame.repeated) {
        // A repeated frame with another number is acknowledged again without its data, since our
        // first ACK may have been lost.
        return reject();
    }
    put(ASH_TYPE_E::ack);
}

void AshLink::on_acknowledged(int64_t now_ms) {
    open_.reset();
    timeouts_ = 0;
    // 1600 ms and an answer after 100 ms give 1400 + 50 = 1450. With steady answers it settles
    // near four times the answer time, within the limits.
    timeout_ms_ = std::clamp(timeout_ms_ * 7 / 8 + (now_ms - sent_ms_) / 2, TIMEOUT_MIN_MS,
                             ASH_TIMEOUT_MAX_MS);
}

void AshLink::repeat(int64_t now_ms) {
    open_->repeated = true;
    open_->ack = next_in_;
    sent_ms_ = now_ms;
    ash_frame_encode(*open_, output_);
}

void AshLink::reject() {
    // One NAK until on_data() gets the expected number, however many bad frames come between.
    if (!std::exchange(rejecting_, true)) put(ASH_TYPE_E::nak);
}

void AshLink::put(ASH_TYPE_E type) {
    ash_frame_encode({.type = type, .ack = next_in_}, output_);
}
