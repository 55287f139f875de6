// The least host that can talk to the stand-in radio, with a clock set by hand.
//
// Bytes are hex digits here, as a manual shows them; blanks don't count.
#pragma once

#include <gtest/gtest.h>

#include <deque>

#include "platform/zigbee/ash_frame.h"
#include "temp_dir.h"
#include "test_clock.h"
#include "tools/radio/stand_in_radio.h"

using HEX = std::string;
using HEXES = std::vector<HEX>;

RADIO_BYTES bin(std::string_view digits);
HEX hex(std::span<const uint8_t> bytes);
inline HEX hex(std::string_view digits) {
    return hex(bin(digits));
}
HEXES hexes(std::initializer_list<std::string_view> list);
HEX le16(uint16_t number);

constexpr char WELL_KNOWN_KEY[] = "5A6967426565416C6C69616E63653039";
constexpr char NETWORK_KEY[] = "0F0E0D0C0B0A09080706050403020100";

class Radio : public testing::Test {
protected:
    void SetUp() override;
    void TearDown() override;
    void start(const RADIO_OPTIONS_S& options = {});  // also again

    // The line.
    void write(std::span<const uint8_t> bytes);
    RADIO_BYTES read(size_t size);
    std::string read_to(std::string_view end);
    ASH_FRAME_S read_frame();
    void write_frame(const ASH_FRAME_S& frame);

    // Commands.
    void reset();
    HEX exchange(std::string_view frame);  // with the headers
    void connect();
    HEX command(uint8_t id, std::string_view parameters = "");  // "invalid XX" if it is
    // The parameters of those with this id that have come, when all that is due has happened.
    HEXES callbacks(uint8_t id);

    // The network.
    void form(std::string_view key = NETWORK_KEY, uint8_t channel = 15);
    void open(std::string_view key = WELL_KNOWN_KEY);
    void begin();  // connected, formed and open
    std::string join(const RADIO_DEVICE_S& row);
    std::string join(std::string_view kind) { return join(*radio_kind(kind)); }
    HEX node(std::string_view device) { return le16(radio_.state(device)->node_id); }
    HEX eui(std::string_view device);
    HEX unicast(std::string_view device, uint16_t cluster, std::string_view bytes,
                uint8_t endpoint = 1);
    HEXES heard();  // cluster, high byte first, endpoint and bytes of each frame from a device
    HEXES ask(std::string_view device, uint16_t cluster, std::string_view bytes,
              uint8_t endpoint = 1);
    HEXES send_statuses();

    TempDir dir_;
    StandInRadio radio_;

private:
    int fd_ = -1;
    AshDecoder decoder_;
    uint8_t next_out_ = 0, next_in_ = 0, sequence_ = 0;
    std::deque<RADIO_BYTES> callbacks_;
};
