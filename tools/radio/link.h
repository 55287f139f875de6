// The co-processor's end of the ASH link: numbering, acknowledging, repeating.
//
// It is silent until the host's RST. Then up to 5 frames are under way, and all
// of them go again after a NAK or a time-out. The fourth time-out in a row ends
// the link: every frame but RST is answered with ERROR.
#pragma once

#include <deque>

#include "platform/zigbee/ash_frame.h"
#include "tools/radio/radio_frame.h"
#include "tools/radio/timeline.h"

class RadioLink final {
public:
    enum class GOT_E { nothing, reset, data };

    explicit RadioLink(RADIO_BYTES& line) : line_(line) {}  // where its bytes go

    GOT_E take(uint8_t byte);
    const RADIO_BYTES& data() const { return decoder_.frame().data; }

    bool has_room() const;
    bool all_acknowledged() const { return open_.empty(); }
    bool is_up() const { return phase_ == PHASE_E::up; }
    void send(RADIO_BYTES data);
    // After the line has been read: acknowledges what no DATA frame has, and
    // repeats what is overdue. `looked` is a time from before that reading.
    void finish(const RADIO_INSTANT_S& looked);

    void tell_restart();
    void fall_silent();

private:
    enum class PHASE_E { silent, up, failed };
    struct OPEN_S {
        ASH_FRAME_S frame;
        int64_t sent_ms;
    };

    void put(ASH_TYPE_E type, RADIO_BYTES data = {});
    void put_data(ASH_FRAME_S& frame);
    void begin();
    void reject();
    bool take_ack(uint8_t ack);
    GOT_E take_data(const ASH_FRAME_S& frame);
    void repeat();
    void arm();

    RADIO_BYTES& line_;
    AshDecoder decoder_;
    PHASE_E phase_ = PHASE_E::silent;
    std::deque<OPEN_S> open_;
    uint8_t next_out_ = 0;
    uint8_t next_in_ = 0;
    bool ack_owed_ = false;
    bool rejecting_ = false;
    int timeouts_ = 0;
    int64_t timeout_ms_ = 0;
    RADIO_INSTANT_S due_;
};
