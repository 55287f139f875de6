// Reads a network and a token from the lengths of a phone's broadcasts, which is all
// that a sniffer sees of them. A round has these values, each added to a base:
//
//   preamble   1 3 6 10, repeated: it tells the base
//   magic      1x 2x 3x 4x         the nibbles of T, the length of the data, and of its CRC
//   CRC field  1x 2x 3x 4x 5x 6x   the same, and the data's CRC; a phone may leave it out
//   groups     80+CRC 80+index, and four times 100+byte
//
// The data is the password and the token, each behind its length, and the SSID.
// A router repeats each frame with another base, so each direction is read by itself;
// what they find is put together.
#pragma once

#include <array>
#include <deque>
#include <span>
#include <vector>

#include "wifi_provisioning/ez/ez_decoder.h"

uint8_t rori_crc8(std::span<const uint8_t> bytes);  // CRC-8/MAXIM

// What some radios with several antennas give in place of a frame.
struct MIMO_SUMMARY_S {
    int8_t rssi = 0;
    uint8_t type = 0;
    uint16_t length = 0;
    uint8_t channel = 0;
};

class TlinkBc final {
public:
    explicit TlinkBc(EZ_DECODER_CBS_S cbs) : cbs_(std::move(cbs)) {}

    int tlk_bc_parse(const EZ_SENDER_S& sender, uint16_t length, uint8_t channel, bool from_ds);
    // Without addresses, the type and the signal tell the phone's frames from others.
    int mimo_tlk_bc_parse(const MIMO_SUMMARY_S& frame);

private:
    enum STATE_E { CAPTURING, RECEIVING, COMPLETE };
    using WINDOW = std::deque<uint16_t>;  // the last values of one kind, the oldest first
    struct HEARD_S {
        WIFI_MAC source;
        WINDOW lengths;
    };
    struct DIRECTION_S {
        int number;
        STATE_E state = CAPTURING;
        std::optional<uint16_t> base = {};
        std::deque<HEARD_S> heard = {};  // while capturing; the latest sender last
        WINDOW magic = {}, crc = {}, group = {};
    };

    static WINDOW& lengths_of(DIRECTION_S& way, const WIFI_MAC& source);
    int tlk_bc_capture_head(DIRECTION_S& way, WINDOW& lengths,
                            const std::optional<EZ_SENDER_S>& sender, uint8_t channel);
    int mimo_tlk_bc_capture_head(const MIMO_SUMMARY_S& frame);
    int receive(DIRECTION_S& way, uint16_t length);
    bool tlk_bc_parse_magic(WINDOW& window, uint16_t value);
    void tlk_bc_parse_crc(WINDOW& window, uint16_t value);
    int sort_rev_data(DIRECTION_S& way, uint16_t value);
    int split_data();
    int tlk_bc_check_data_crc();
    void forget_groups();
    uint32_t needed_groups() const;
    int finish(const char* entry);

    const EZ_DECODER_CBS_S cbs_;
    std::array<DIRECTION_S, 2> ways_ = {{{0}, {1}}};
    std::array<std::deque<MIMO_SUMMARY_S>, 4> summaries_;  // by type
    MIMO_SUMMARY_S locked_;                                // type and mean signal

    size_t total_ = 0;     // T; 0: not known yet
    uint32_t groups_ = 0;  // one bit for each that is here
    std::array<uint8_t, 128> data_{};
    bool has_crc_field_ = false;
    std::vector<uint8_t> crc_candidates_;
    std::optional<uint8_t> crc_;  // two fields agreed on it
    std::optional<WIFI_CREDENTIALS_S> result_;
    bool is_finished_ = false;
};
