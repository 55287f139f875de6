/*
 * Plays a phone that pairs over simulated Bluetooth, with one Unix socket per connection.
 * ble_send() encrypts a request and cuts it into packets; take_packet() joins the incoming ones,
 * and open() checks and queues the frames, from which ble_wait() picks by command. The length of
 * key_ chooses between two key schemes. DEVICE_INFO has to be answered before other commands,
 * because that answer brings pair_rand_, without which key_of() has no key for them.
 */
#include "tools/phone/phone_ble.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "runtime/aes128.h"
#include "runtime/tal_net.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "tools/phone/phone_air.h"

namespace {

constexpr int WAIT_MS = 60'000;
constexpr int LOOK_MS = 10;
constexpr size_t PACKET_BYTES = 20;
constexpr size_t AUTH_KEY_SIZE = 32;
constexpr uint16_t DEVICE_INFO = 0x0000;
constexpr uint16_t PAIR = 0x0001;

std::string md5(const std::string& bytes) {
    return std::string(text_of(uni_md5_digest(bytes_of(bytes))));
}

// Empty for what is no whole blocks.
std::string cbc(decltype(&aes128_cbc_encode_raw) way, std::string_view key, std::string_view iv,
                std::string_view text) {
    std::vector<uint8_t> out(text.size());
    // No padding is done here. Only the first 16 bytes of key and IV count, so open() can pass the
    // whole rest of a frame as the IV.
    if (way(bytes_of(text), bytes_of(key).first<16>(), bytes_of(iv).first<16>(), out)) return {};
    return std::string(text_of(out));
}

// Takes the bits lowest first, as CRC-16/MODBUS does: a single zero byte gives 0x40BF.
uint16_t crc16(std::span<const uint8_t> bytes) {
    unsigned crc = 0xFFFF;
    for (const uint8_t byte : bytes)
        for (int bit = 0; bit < 8; bit++)
            crc = (crc ^ byte >> bit) & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
    return uint16_t(crc);
}

}  // namespace

std::optional<PHONE_ADVERTISEMENT_S> PhoneBle::ble_scan() {
    hang_up();
    const sockaddr_un host = air_address(AIR_BLUETOOTH);
    fd_ = ::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    (void)tal_net_set_timeout(fd_, WAIT_MS, false);
    if (::connect(fd_, reinterpret_cast<const sockaddr*>(&host), sizeof host) != 0) return {};
    const auto message = receive();
    if (!message) return {};
    ByteReader in(*message);
    in.skip(1);
    return PHONE_ADVERTISEMENT_S{std::string(in.text(in.u8())), std::string(in.text(in.left()))};
}

bool PhoneBle::ble_connect(std::string_view key) {
    for (int waited_ms = 0; !ble_scan(); waited_ms += LOOK_MS) {
        if (waited_ms > WAIT_MS) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(LOOK_MS));
    }
    key_ = key;
    next_number = 1;
    return tal_net_send(fd_, bytes_of("C")) == 1;
}

int PhoneBle::ble_pair(std::string_view uuid, std::string_view key) {
    if (!ble_connect(key) || !ble_request(DEVICE_INFO)) return -1;
    const auto status = ble_request(PAIR, uuid.substr(0, 16));
    return status && status->size() == 1 ? status->front() : -1;
}

std::optional<std::string> PhoneBle::ble_request(uint16_t command, std::string_view data) {
    return ble_send(command, data) ? ble_wait(command) : std::nullopt;
}

bool PhoneBle::ble_send(uint16_t command, std::string_view data) {
    // With a 32-byte key this is 1 for DEVICE_INFO and 2 for the rest; with another key, 4 and 5.
    const int mode = (key_.size() == AUTH_KEY_SIZE ? 1 : 4) + (command != DEVICE_INFO);
    const std::string iv = uni_random_string(16);
    // Must come before key_of(), which mixes this IV into the secret for modes 1 and 2.
    if (mode == 1) own_iv_ = iv;
    const std::string key = key_of(mode);
    if (key.empty()) return false;
    ByteWriter plain;
    plain.be32(next_number++).be32(0).be16(command).be16(uint16_t(data.size())).text(data);
    plain.be16(crc16(plain.view()));
    // The negated size modulo 16 is the distance to the next whole block. Without data, 12 bytes
    // of header and 2 of CRC get two bytes of value 2; a size that already fits gets none.
    plain.fill(-plain.size() % 16, -plain.size() % 16);
    const std::string frame =
        char(mode) + iv + cbc(aes128_cbc_encode_raw, key, iv, text_of(plain.view()));

    ByteReader in(frame);
    for (uint8_t number = 0; in.left() > 0; number++) {
        ByteWriter packet;
        packet.u8('W').u8(number);
        // Seven bits a byte, lowest first: a frame of 145 bytes has its length written as 91 01.
        if (number == 0 && frame.size() > 0x7F) packet.u8(uint8_t(frame.size() | 0x80));
        if (number == 0) packet.u8(uint8_t(frame.size() >> (frame.size() > 0x7F ? 7 : 0))).u8(0x30);
        // The leading W is not counted in the 20 bytes. A frame of 33 bytes goes as 17 behind the
        // length fields and then 16.
        packet.bytes(in.bytes(std::min(in.left(), 1 + PACKET_BYTES - packet.size())));
        if (tal_net_send(fd_, packet.view()) < 0) return false;
    }
    return true;
}

std::optional<std::string> PhoneBle::ble_wait(uint16_t command) {
    do {
        // The continue below jumps to the loop's condition, so it takes one more packet. Frames of
        // other commands stay queued for a later wait.
        const auto found = std::ranges::find(frames_, command, &FRAME_S::command);
        if (found == frames_.end()) continue;
        std::string data = std::move(found->data);
        frames_.erase(found);
        return data;
    } while (take_packet());
    return {};
}

bool PhoneBle::wait_closed() {
    while (take_packet()) continue;
    // The loop ends on a timeout as well as on a closed link; recv() tells them apart, with 0 for
    // closed and -1 for merely quiet.
    char byte = 0;
    return ::recv(fd_, &byte, 1, MSG_DONTWAIT) == 0;
}

void PhoneBle::hang_up() {
    if (fd_ >= 0) ::close(std::exchange(fd_, -1));
    own_iv_.clear();
    pair_rand_.clear();
    frames_.clear();
}

std::optional<std::string> PhoneBle::receive() const {
    std::array<uint8_t, 128> bytes;
    const int size = tal_net_recv(fd_, bytes);
    if (size <= 0) return {};
    return std::string(text_of(bytes).substr(0, size_t(size)));
}

bool PhoneBle::take_packet() {
    const auto message = receive();
    if (!message) return false;
    ByteReader in(*message);
    in.skip(1);
    // Packet 0 starts a frame anew and drops an unfinished one.
    if (in.u8() == 0) {
        incoming_.clear();
        incoming_total_ = in.u8();
        if (incoming_total_ > 0x7F)
            incoming_total_ = (incoming_total_ & 0x7F) | size_t{in.u8()} << 7;
        in.skip(1);
    }
    incoming_ += in.text(in.left());
    if (incoming_.size() == incoming_total_) open(incoming_);
    return true;
}

void PhoneBle::open(std::string_view frame) {
    // Mode and IV take 17 bytes, so a shorter frame has no ciphertext.
    const std::string key = frame.size() > 17 ? key_of(frame[0]) : "";
    if (key.empty()) return;
    const std::string plain = cbc(aes128_cbc_decode_raw, key, frame.substr(1), frame.substr(17));
    ByteReader in(plain);
    in.skip(8);
    const FRAME_S read = {in.be16(), std::string(in.text(in.be16()))};
    const uint16_t crc = in.be16();
    // The CRC covers the 12 bytes of header and the data; padding behind it is ignored. A frame
    // that fails here is dropped silently.
    if (!in.ok() || crc != crc16(bytes_of(plain).first(12 + read.data.size()))) return;
    if (read.command == DEVICE_INFO) pair_rand_ = read.data.substr(6, 6);
    frames_.push_back(read);
}

std::string PhoneBle::key_of(int mode) const {
    const bool has_auth_key = key_.size() == AUTH_KEY_SIZE;
    if (has_auth_key != (mode == 1 || mode == 2) || (has_auth_key && own_iv_.empty())) return {};
    // Key and IV make 48 bytes. The last of the three encrypted blocks, from byte 32 on, depends
    // on all of them and becomes the secret.
    const std::string secret =
        has_auth_key
            ? cbc(aes128_cbc_encode_raw, key_, std::string(16, '\0'), key_ + own_iv_).substr(32)
            : key_.substr(0, 6);
    if (mode == 1) return secret;
    if (mode == 4) return md5(secret);
    return pair_rand_.empty() ? "" : md5(secret + pair_rand_);
}
