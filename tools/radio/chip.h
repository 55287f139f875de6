// The commands of the co-processor's serial protocol, EZSP version 7, as a table.
//
// It takes 100 unicasts at once and 9 broadcasts in 9 s. A scan finds one other
// network, PAN 0x4E42 on channel 11, and channel 20 the quietest; it takes no time.
#pragma once

#include "tools/radio/air.h"
#include "tools/radio/bootloader.h"

// What a reset forgets.
struct RADIO_SESSION_S {
    std::vector<std::pair<uint8_t, uint16_t>> configuration;
    std::vector<std::pair<uint8_t, uint8_t>> policies;
    std::map<uint8_t, RADIO_BYTES> values;
    std::vector<uint8_t> endpoints;
    std::optional<RADIO_NETWORK_S> security;  // the keys of the network to come
    bool keeps_counters = false;
    int unicasts = 0;                  // under way
    std::deque<int64_t> broadcast_ms;  // when the last ones went
    std::array<uint16_t, 40> counters{};
    bool testing = false;
    bool test_receives = false;
    uint8_t test_channel = 11;
    uint8_t test_power = 0;
    bool launching = false;  // the bootloader
};

struct RADIO_CHIP_S {
    RADIO_AIR_S air;
    RADIO_FIRMWARE_S firmware;
    RADIO_EUI next_eui{};  // counts from the next reset
    uint8_t cca_threshold = 0xB5;
    RADIO_SESSION_S session;
};

// The parameters of the response, or why the command is invalid.
struct RADIO_RESPONSE_S {
    RADIO_BYTES parameters{};
    uint8_t invalid = 0;
};

bool chip_is_busy(const RADIO_SESSION_S& session);  // for one more broadcast

RADIO_RESPONSE_S chip_run(RADIO_CHIP_S& chip, const RADIO_COMMAND_S& command);
RADIO_RESPONSE_S chip_refusal(uint16_t id, uint8_t status);
