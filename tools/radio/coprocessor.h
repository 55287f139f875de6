// The co-processor as the serial line sees it: bytes in, bytes out.
//
// It is silent until RST, and refuses all before a version command that names its
// own protocol. A reset forgets configuration, endpoints, transient keys and the
// open window, and the network is down until the host starts it. Without
// firmware it starts in the bootloader.
#pragma once

#include "tools/radio/chip.h"
#include "tools/radio/link.h"

class RadioCoprocessor final {
public:
    explicit RadioCoprocessor(RADIO_CHIP_S& chip);

    void power_on();
    void crash();  // restarts, and says so

    void take(std::span<const uint8_t> bytes);
    // What is to go on the line. `looked` is a time from before the line was last read.
    RADIO_BYTES give(const RADIO_INSTANT_S& looked);

    void refuse(uint16_t id, uint8_t status, int count) { refusals_[id] = {status, count}; }
    RadioBootloader& bootloader() { return bootloader_; }
    void describe(RADIO_STATE_S& state) const;

private:
    struct CALLBACK_S {
        uint8_t id;
        RADIO_BYTES parameters;
    };
    struct REFUSAL_S {
        uint8_t status = 0;
        int count = 0;
    };

    void forget_session();
    void take_byte(uint8_t byte);
    void enter_bootloader();
    void take_command(const RADIO_BYTES& frame);
    RADIO_BYTES version(uint8_t wanted);
    RADIO_BYTES answer(const RADIO_COMMAND_S& command);
    RADIO_BYTES next_callback(uint8_t control);
    RADIO_BYTES with_header(uint8_t control, uint16_t id, const RADIO_BYTES& parameters);
    void fill_window();

    RADIO_CHIP_S& chip_;
    RADIO_BYTES line_;
    RadioLink link_{line_};
    RadioBootloader bootloader_{chip_.firmware, line_};
    std::deque<RADIO_BYTES> responses_;
    std::deque<CALLBACK_S> callbacks_;
    std::deque<RADIO_COMMAND_S> commands_;
    std::map<uint16_t, REFUSAL_S> refusals_;
    bool agreed_ = false;  // on the version
    bool overflowed_ = false;
    uint8_t sequence_ = 0;  // of the last command
    uint8_t last_byte_ = 0;
    int resets_ = 0;
};
