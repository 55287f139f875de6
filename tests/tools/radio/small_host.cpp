/*
 * Plays the host at the other end of the radio's serial port and gives tests short calls for whole
 * conversations. A command is wrapped in a numbered frame and written to the port; callbacks that
 * arrive before its response are set aside in `callbacks_`, where `callbacks`, `heard` and
 * `send_statuses` pick out theirs. `start` must come before `connect`, which sets the frame
 * numbers to zero, and `connect` before any `command`. `begin` does the rest of the usual order:
 * form the network, then open it.
 */
#include "small_host.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include "runtime/uni_codec.h"
#include "tests/hex_bytes.h"

namespace {

// Keeps the low eight bits only, which `le16` relies on: 0x1234 gives 34 and then 12.
HEX byte(size_t number) {
    return hex(RADIO_BYTES{uint8_t(number)});
}

}  // namespace

RADIO_BYTES bin(std::string_view digits) {
    return hex_bytes(digits);
}

HEX hex(std::span<const uint8_t> bytes) {
    return uni_hex_to_ascs(bytes);
}

HEXES hexes(std::initializer_list<std::string_view> list) {
    HEXES packed;
    for (const auto digits : list) packed.push_back(hex(digits));
    return packed;
}

HEX le16(uint16_t number) {
    return byte(number) + byte(number >> 8);
}

void Radio::SetUp() {
    // The clock stops before the radio starts, so that its time moves only when a test passes it.
    clock_stop();
    start();
}

void Radio::TearDown() {
    close(fd_);
}

void Radio::start(const RADIO_OPTIONS_S& options) {
    if (fd_ >= 0) close(fd_);
    // The directory is named after the protocol, so a second start with the same one finds what
    // the first kept.
    ASSERT_EQ(radio_.start(dir_ / std::to_string(options.protocol), options), 0);
    fd_ = ::open(radio_.port().c_str(), O_RDWR | O_NOCTTY);
    ASSERT_GE(fd_, 0);
}

void Radio::write(std::span<const uint8_t> bytes) {
    ASSERT_EQ(::write(fd_, bytes.data(), bytes.size()), ssize_t(bytes.size()));
}

RADIO_BYTES Radio::read(size_t size) {
    RADIO_BYTES bytes(size);
    // One byte at a time, so that nothing beyond the wanted end is taken from the port. Each byte
    // may take a minute of real time, since `poll` knows nothing of the stopped clock.
    for (uint8_t& next : bytes) {
        pollfd line = {fd_, POLLIN, 0};
        if (poll(&line, 1, 60000) != 1 || ::read(fd_, &next, 1) != 1)
            throw std::runtime_error("the radio is silent");
    }
    return bytes;
}

std::string Radio::read_to(std::string_view end) {
    std::string text;
    while (!text.ends_with(end)) text += char(read(1)[0]);
    return text;
}

ASH_FRAME_S Radio::read_frame() {
    while (decoder_.take(read(1)[0]) != ASH_READ_E::frame) {
    }
    return decoder_.frame();
}

void Radio::write_frame(const ASH_FRAME_S& frame) {
    RADIO_BYTES line;
    ash_frame_encode(frame, line);
    write(line);
}

void Radio::reset() {
    write_frame({.type = ASH_TYPE_E::rst});
    // Frames from before the reset may still be on the line; they are read and dropped until its
    // answer comes.
    while (read_frame().data != bin("02 0B")) {
    }
    next_out_ = next_in_ = 0;
    callbacks_.clear();
}

HEX Radio::exchange(std::string_view frame) {
    write_frame({.number = next_out_, .ack = next_in_, .data = bin(frame)});
    // Frame numbers have three bits, so 7 is followed by 0.
    next_out_ = (next_out_ + 1) & 7;
    while (true) {
        const ASH_FRAME_S got = read_frame();
        // Skips acknowledgements and any data frame out of turn, such as a repeated one.
        if (got.type != ASH_TYPE_E::data || got.number != next_in_) continue;
        next_in_ = (next_in_ + 1) & 7;
        write_frame({.type = ASH_TYPE_E::ack, .ack = next_in_});
        // These two bits mark a callback; without them the frame is the response.
        if (!(got.data[1] & 0x18)) return hex(got.data);
        // Without the four header bytes, a callback begins with its id, by which `callbacks` finds
        // it.
        callbacks_.emplace_back(got.data.begin() + 4, got.data.end());
        if (got.data[1] & 0x08) return "";  // it was asked for
    }
}

void Radio::connect() {
    reset();
    // The version is agreed in a shorter header than the one `command` uses, so this has to come
    // first.
    ASSERT_EQ(exchange("00 00 00 07"), hex("00 80 00 07 02 50 65"));
}

HEX Radio::command(uint8_t id, std::string_view parameters) {
    const HEX sequence = byte(++sequence_);
    const HEX response = exchange(sequence + "00FF00" + byte(id) + HEX(parameters));
    // A response with the id 58 in place of the command's own is a refusal, and what follows is
    // its reason.
    if (response.starts_with(sequence + "80FF0058")) return "invalid " + response.substr(10);
    EXPECT_EQ(response.substr(0, 10), sequence + "80FF00" + byte(id));
    return response.substr(10);
}

// What is due has run when a first command is answered.
HEXES Radio::callbacks(uint8_t id) {
    command(0x18);
    // An empty string means that one more callback came, so this asks until the radio has none
    // left.
    while (exchange("00 00 FF 00 06").empty()) {
    }
    HEXES found;
    // Callbacks with other ids stay for a later call, so tests may ask for the kinds in any order.
    std::erase_if(callbacks_, [&](const RADIO_BYTES& callback) {
        if (callback[0] == id) found.push_back(hex(callback).substr(2));
        return callback[0] == id;
    });
    return found;
}

void Radio::form(std::string_view key, uint8_t channel) {
    ASSERT_EQ(command(0x68, "841B" + HEX(32, '1') + HEX(key) + HEX(18, '0')), "00");
    ASSERT_EQ(command(0x1E, "0102030405060708 3412 0D" + byte(channel) + HEX(16, '0')), "00");
}

void Radio::open(std::string_view key) {
    ASSERT_EQ(command(0xAF, HEX(16, 'F') + HEX(key)), "00");
    ASSERT_EQ(command(0x22, "FE"), "00");
}

void Radio::begin() {
    connect();
    form();
    open();
}

std::string Radio::join(const RADIO_DEVICE_S& row) {
    const std::string id = radio_.pair(row);
    EXPECT_TRUE(radio_.wait_joined(id));
    // Drops what the device said on joining, so that a test starts with nothing heard.
    heard();
    return id;
}

HEX Radio::eui(std::string_view device) {
    // Ids are written high byte first but sent low byte first: a001000000000001 becomes
    // 01000000000001A0.
    RADIO_BYTES bytes = bin(radio_.state(device)->id);
    std::ranges::reverse(bytes);
    return hex(bytes);
}

HEX Radio::unicast(std::string_view device, uint16_t cluster, std::string_view bytes,
                   uint8_t endpoint) {
    // Endpoint 0 goes with profile 0000 and source endpoint 00, any other with 0401 and 01.
    const HEX aps = (endpoint ? "0401" : "0000") + le16(cluster) + (endpoint ? "01" : "00") +
                    byte(endpoint) + "4010 0000 00";
    return command(0x34, "00" + node(device) + aps + "01" + byte(bin(bytes).size()) + HEX(bytes))
        .substr(0, 2);
}

HEXES Radio::heard() {
    HEXES frames;
    for (const HEX& message : callbacks(0x45))
        if (message.starts_with("00") || message.starts_with("04"))
            frames.push_back(message.substr(8, 2) + message.substr(6, 2) + message.substr(10, 2) +
                             message.substr(38));
    return frames;
}

HEXES Radio::ask(std::string_view device, uint16_t cluster, std::string_view bytes,
                 uint8_t endpoint) {
    EXPECT_EQ(unicast(device, cluster, bytes, endpoint), "00");
    // Holds just what is answered without time passing; for a slower device, pass the clock and
    // call `heard` again.
    return heard();
}

HEXES Radio::send_statuses() {
    HEXES statuses = callbacks(0x3F);
    for (HEX& sent : statuses) sent = sent.substr(30, 2);
    return statuses;
}
