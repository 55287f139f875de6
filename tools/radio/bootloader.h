// The co-processor's bootloader: a menu, and an XMODEM receiver for new firmware.
//
// A line feed brings the menu, also in the middle of a transfer. "1" begins one,
// "2" runs the firmware. The first block erases that, until a whole image has
// come: {u16 version, u8 protocol, u32 length, bytes, CRC-32 of all before}.
#pragma once

#include <string_view>

#include "tools/radio/radio_frame.h"
#include "tools/radio/timeline.h"

struct RADIO_FIRMWARE_S {
    uint16_t version = 0;  // 0: erased
    uint8_t protocol = 0;
    uint8_t stack_type = 0;
};

RADIO_BYTES radio_firmware_image(uint16_t version, size_t size);

class RadioBootloader final {
public:
    RadioBootloader(RADIO_FIRMWARE_S& firmware, RADIO_BYTES& line)
        : firmware_(firmware), line_(line) {}

    bool is_running() const { return phase_ != PHASE_E::off; }
    void start() { phase_ = PHASE_E::asleep; }
    void stop() { phase_ = PHASE_E::off; }

    void take(uint8_t byte);
    void finish(const RADIO_INSTANT_S& looked);  // as RadioLink's

    int blocks() const { return blocks_; }
    void refuse_blocks(int count) { naks_ = count; }
    void stall_at(int block) { stall_ = block; }

private:
    enum class PHASE_E { off, asleep, menu, calling, receiving };

    void show_menu();
    void choose(uint8_t byte);
    void receive(uint8_t byte);
    void take_block();
    void take_end();
    void give_up();

    RADIO_FIRMWARE_S& firmware_;
    RADIO_BYTES& line_;
    PHASE_E phase_ = PHASE_E::off;
    RADIO_BYTES block_;
    RADIO_BYTES image_;
    RADIO_INSTANT_S due_;  // of the next 'C', or of the rest of a block
    int blocks_ = 0;
    int naks_ = 0;
    int stall_ = 0;
};
