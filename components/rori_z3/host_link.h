// What the device layer sends to the Zigbee host.
//
//   rori_z3_MsgSendTo(host_msg(TO_HOST_E::set_channel, uint8_t{15}));
//
// The air takes few frames, so each sender sleeps after its message: 100 ms as a
// rule. Nothing else orders the senders. Call from any thread that may sleep,
// which the shared ones may not: they go by z3_work.h, or hold a Z3NoPause.
//
// Results: 0, or -1 when nothing was sent. 0 doesn't say that it has arrived.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tal_zigbee_host_slabs/host_message.h"

// While a thread holds one, what it sends goes out on "z3_work", and the thread
// does not sleep. 0 then says that the message waits for its turn.
class Z3NoPause final {
    inline static thread_local int held = 0;

public:
    Z3NoPause() { ++held; }
    ~Z3NoPause() { --held; }
    Z3NoPause(const Z3NoPause&) = delete;
    Z3NoPause& operator=(const Z3NoPause&) = delete;

    static bool is_held() { return held > 0; }
};

// Notes the frames that this thread gives away by rori_z3_send_zcl while it lives.
class Z3SentFrames final {
    inline static thread_local Z3SentFrames* noting = nullptr;

    Z3SentFrames* const outer_ = std::exchange(noting, this);
    std::vector<TY_APS_FRAME_S> frames_;

public:
    Z3SentFrames() = default;
    ~Z3SentFrames() { noting = outer_; }
    Z3SentFrames(const Z3SentFrames&) = delete;
    Z3SentFrames& operator=(const Z3SentFrames&) = delete;

    const std::vector<TY_APS_FRAME_S>& frames() const { return frames_; }
    static void note(const TY_APS_FRAME_S& frame) {
        if (noting) noting->frames_.push_back(frame);
    }
};

// Sleeps the message's `delay`, but not after a failure.
int rori_z3_MsgSendTo(const TY_Z3_MSG_S& msg);
// Without the pause, for what puts no frame on the air to a device.
int rori_z3_msg_send_unpaced(const TY_Z3_MSG_S& msg);
int rori_z3_MsgSendToDbg(const TY_Z3_MSG_S& msg);  // to a diagnostic program; no pause

// A frame to a device costs 100 ms, one to a group or to all 280 ms; a scene
// interval that the user has set replaces both. Long ones go by block transfer
// where the device can, with that result. -1 also until the host has answered,
// and for more than Z3_FRAME_DOWN_MAX bytes.
int rori_z3_send_zcl(const TY_APS_FRAME_S& frame);

int rori_z3_host_counter_print();  // the host logs the radio's counters

// A frame of the Home Automation profile between the endpoints 1.
TY_APS_FRAME_S rori_z3_frame_to(const EUI64& eui64, uint16_t cluster, uint8_t cmd_type,
                                uint8_t cmd_id, std::vector<uint8_t> data = {});
// The same with the address, the profile and the flags of `to`.
TY_APS_FRAME_S rori_z3_frame_like(const TY_APS_FRAME_S& to, uint16_t cluster, uint8_t cmd_type,
                                  uint8_t cmd_id, std::vector<uint8_t> data = {});

constexpr size_t Z3_ONE_FRAME_BYTES = 66;  // a longer payload counts as long

inline bool rori_z3_frame_floods(const TY_APS_FRAME_S& frame) {  // to a group, or to all
    return frame.broadcast || frame.sendMode == Z3_SEND_GROUP ||
           frame.sendMode == Z3_SEND_BROADCAST;
}
