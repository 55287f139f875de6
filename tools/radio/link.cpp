/*
 * Decodes the host's bytes one at a time and appends its own frames to the buffer it was built
 * with. The caller gives each byte to take(), fetches data() when that returns data, calls send()
 * only while has_room() holds, and calls finish() once the line is read. Sent frames wait in open_
 * until take_ack() drops them. Numbers count modulo 8, and next_in_ goes along with each frame as
 * the acknowledgement.
 */
#include "tools/radio/link.h"

#include <algorithm>
#include <utility>

#include "runtime/plat_clock.h"

namespace {

constexpr size_t WINDOW = 5;
constexpr int TIMEOUTS_MAX = 4;
constexpr int64_t TIMEOUT_FIRST_MS = 1600, TIMEOUT_MIN_MS = 400, TIMEOUT_MAX_MS = 3200;
constexpr uint8_t BY_WATCHDOG = 0x03, BY_SOFTWARE = 0x0B, NOT_ACKNOWLEDGED = 0x51;

}  // namespace

RadioLink::GOT_E RadioLink::take(uint8_t byte) {
    const ASH_READ_E read = decoder_.take(byte);
    if (read == ASH_READ_E::more) return GOT_E::nothing;
    const ASH_FRAME_S& frame = decoder_.frame();
    const bool sound = read == ASH_READ_E::frame;
    if (sound && frame.type == ASH_TYPE_E::rst) {
        begin();
        return GOT_E::reset;
    }
    if (phase_ == PHASE_E::failed) put(ASH_TYPE_E::error, {ASH_VERSION, NOT_ACKNOWLEDGED});
    if (!is_up()) return GOT_E::nothing;

    const bool numbered = frame.type != ASH_TYPE_E::rstack && frame.type != ASH_TYPE_E::error;
    // The acknowledgement is taken before the type is looked at, as DATA and NAK carry one too.
    if (!sound || !numbered || !take_ack(frame.ack))
        reject();
    else if (frame.type == ASH_TYPE_E::nak)
        repeat();
    else if (frame.type == ASH_TYPE_E::data)
        return take_data(frame);
    return GOT_E::nothing;
}

bool RadioLink::has_room() const {
    return is_up() && open_.size() < WINDOW;
}

void RadioLink::send(RADIO_BYTES data) {
    open_.push_back({{.number = next_out_, .data = std::move(data)}, plat_now_ms()});
    next_out_ = (next_out_ + 1) & 7;
    put_data(open_.back().frame);
    // The time-out belongs to the oldest open frame, so a later one must not restart it.
    if (open_.size() == 1) arm();
}

void RadioLink::finish(const RADIO_INSTANT_S& looked) {
    if (ack_owed_) put(ASH_TYPE_E::ack);
    if (open_.empty() || !looked.reached(due_)) return;
    if (++timeouts_ < TIMEOUTS_MAX) {
        // From 1600 ms it goes to 3200 and stays there.
        timeout_ms_ = std::min(2 * timeout_ms_, TIMEOUT_MAX_MS);
        return repeat();
    }
    fall_silent();
    // Must come after fall_silent(), which sets the phase to silent.
    phase_ = PHASE_E::failed;
    put(ASH_TYPE_E::error, {ASH_VERSION, NOT_ACKNOWLEDGED});
}

void RadioLink::tell_restart() {
    put(ASH_TYPE_E::rstack, {ASH_VERSION, BY_WATCHDOG});
}

void RadioLink::fall_silent() {
    phase_ = PHASE_E::silent;
    open_.clear();
    next_out_ = next_in_ = 0;
    ack_owed_ = rejecting_ = false;
    timeouts_ = 0;
    timeout_ms_ = TIMEOUT_FIRST_MS;
}

void RadioLink::put(ASH_TYPE_E type, RADIO_BYTES data) {
    ash_frame_encode({.type = type, .ack = next_in_, .data = std::move(data)}, line_);
    ack_owed_ = false;
}

void RadioLink::put_data(ASH_FRAME_S& frame) {
    frame.ack = next_in_;
    ash_frame_encode(frame, line_);
    ack_owed_ = false;
}

void RadioLink::begin() {
    fall_silent();
    phase_ = PHASE_E::up;
    put(ASH_TYPE_E::rstack, {ASH_VERSION, BY_SOFTWARE});
}

void RadioLink::reject() {
    if (!std::exchange(rejecting_, true)) put(ASH_TYPE_E::nak);
}

// False for a number that was never sent.
bool RadioLink::take_ack(uint8_t ack) {
    // With next_out_ 2 and an ack of 7 this is (2 - 7) & 7 = 3: frames 7, 0 and 1 are still open.
    // If fewer are, the number is refused.
    const size_t still_open = (next_out_ - ack) & 7;
    if (still_open > open_.size()) return false;
    // Nothing new is acknowledged, so the time-out runs on.
    if (still_open == open_.size()) return true;
    for (; open_.size() > still_open; open_.pop_front()) {
        if (open_.front().frame.repeated) continue;  // nobody knows which copy this is for
        const int64_t took_ms = plat_now_ms() - open_.front().sent_ms;
        // A time-out of 1600 ms and an answer after 200 give 1400 + 100 = 1500.
        timeout_ms_ = std::clamp(timeout_ms_ * 7 / 8 + took_ms / 2, TIMEOUT_MIN_MS, TIMEOUT_MAX_MS);
    }
    timeouts_ = 0;
    arm();
    return true;
}

RadioLink::GOT_E RadioLink::take_data(const ASH_FRAME_S& frame) {
    if (frame.number == next_in_) {
        next_in_ = (next_in_ + 1) & 7;
        ack_owed_ = true;
        rejecting_ = false;
        return GOT_E::data;
    }
    // A repeated frame was most likely taken before and its ACK lost, so it is acknowledged again.
    // A new one out of order means a gap, and asks for a NAK.
    if (frame.repeated)
        ack_owed_ = true;
    else
        reject();
    return GOT_E::nothing;
}

void RadioLink::repeat() {
    for (OPEN_S& open : open_) {
        open.frame.repeated = true;
        put_data(open.frame);
    }
    arm();
}

// The floor doubles like the time-out: on a fast clock the host has 3 real seconds in all.
void RadioLink::arm() {
    due_ = RADIO_INSTANT_S::now().plus(timeout_ms_, RADIO_REAL_FLOOR_MS << timeouts_);
}
