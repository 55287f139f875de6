// Reads a network and a token from the addresses 01:00:5E:XX:YY:ZZ of a phone's
// multicasts. Each carries two bytes, ZZ before YY, and XX says which:
//
//   78 to 7a   the header, "TYST01"
//   40 + k     the SSID      k = 0: its length, in YY
//   00 + k     the password  k = 1, 2: the CRC-32 of the plain text
//   20 + k     the token     k = 3 to 31: the text
//
// The password is encrypted with AES-128-CBC, under a key that all phones have.
#pragma once

#include <array>
#include <deque>
#include <string>

#include "wifi_provisioning/ez/ez_decoder.h"

class EzMc final {
public:
    EzMc(EZ_DECODER_CBS_S cbs, std::string key) : cbs_(std::move(cbs)), key_(std::move(key)) {}

    int ez_mc_parse(const WIFI_MAC& destination, const EZ_SENDER_S& sender, uint8_t channel);

private:
    struct PART_S {
        uint8_t xx, yy, zz;
    };
    // A later part replaces an earlier one: the phone sends other multicasts too.
    struct FIELD_S {
        uint32_t parts = 0;               // one bit for each k that is here
        std::array<uint8_t, 64> bytes{};  // two for each k

        std::optional<std::string> text() const;  // none: not complete
        bool crc_fits(const std::string& plain) const;
    };

    int ez_mc_parse_header(PART_S part, const EZ_SENDER_S& sender, uint8_t channel);
    void ez_mc_check_source(const EZ_SENDER_S& sender, uint8_t channel);
    void ez_mc_lock_channel(const EZ_SENDER_S& sender, uint8_t channel);
    int ez_mc_parse_data(PART_S part);
    std::optional<std::string> decrypt(const std::string& sealed) const;

    const EZ_DECODER_CBS_S cbs_;
    const std::string key_;
    uint8_t header_parts_ = 0;  // one bit for each
    std::array<uint32_t, WIFI_CHANNEL_MAX + 1> frames_by_channel_{};
    std::deque<WIFI_MAC> sources_;  // of the last four frames
    bool is_locked_ = false;
    std::array<FIELD_S, 3> fields_;  // password, token, SSID
    std::optional<WIFI_CREDENTIALS_S> result_;
    bool is_finished_ = false;
};
