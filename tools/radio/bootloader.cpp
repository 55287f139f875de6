/*
 * Plays a serial bootloader with a text menu and an XMODEM upload that is checked by CRC. Bytes
 * from the host enter through take, which passes them on by phase_; answers are appended to line_.
 * finish covers what depends on silence: calling for a transfer and refusing a block that breaks
 * off. Accepted blocks gather in image_, and only a valid end of transfer turns them into firmware
 * that the menu can run.
 */
#include "tools/radio/bootloader.h"

#include <algorithm>

#include "platform/zigbee/ash_frame.h"
#include "runtime/bytes.h"
#include "runtime/uni_codec.h"

namespace {

constexpr uint8_t SOH = 0x01, EOT = 0x04, ACK = 0x06, NAK = 0x15, CAN = 0x18, CALL = 'C';
constexpr size_t BLOCK_DATA = 128, BLOCK_SIZE = BLOCK_DATA + 5;
constexpr size_t IMAGE_HEAD = 7, IMAGE_FRAME = IMAGE_HEAD + 4;
constexpr uint8_t IMAGE_PROTOCOL = 7;
constexpr int64_t PAUSE_MS = 1000;

// Without a capital C, which a sender would take for the start of the transfer.
constexpr std::string_view MENU = "\r\nStand-in bootloader\r\n1. upload\r\n2. run\r\nBL >";

}  // namespace

RADIO_BYTES radio_firmware_image(uint16_t version, size_t size) {
    // The size counts 7 bytes of head and 4 of CRC: 1000 gives 989 bytes of content, and anything
    // below 11 gives none.
    const size_t length = std::max(size, IMAGE_FRAME) - IMAGE_FRAME;
    ByteWriter image;
    image.le16(version).u8(IMAGE_PROTOCOL).le32(uint32_t(length));
    // Without i / 256 the content would repeat every 256 bytes, which is every second block.
    for (size_t i = 0; i < length; i++) image.u8(uint8_t(version + i * 7 + i / 256));
    return image.le32(uni_crc32(image.view())).take();
}

void RadioBootloader::take(uint8_t byte) {
    // During a transfer a line feed may be data, so receive decides about it. While asleep, only a
    // line feed has an effect.
    if (phase_ == PHASE_E::calling || phase_ == PHASE_E::receiving)
        receive(byte);
    else if (byte == '\n')
        show_menu();
    else if (phase_ == PHASE_E::menu)
        choose(byte);
}

void RadioBootloader::finish(const RADIO_INSTANT_S& looked) {
    if (phase_ == PHASE_E::calling && looked.reached(due_)) {
        block_.clear();
        line_.push_back(CALL);
        due_ = looked.plus(PAUSE_MS, 0);
    } else if (phase_ == PHASE_E::receiving && !block_.empty() && looked.reached(due_)) {
        block_.clear();
        line_.push_back(NAK);
    }
}

void RadioBootloader::show_menu() {
    phase_ = PHASE_E::menu;
    line_.insert(line_.end(), MENU.begin(), MENU.end());
}

void RadioBootloader::choose(uint8_t byte) {
    // Version 0 means that there is no complete firmware to run.
    if (byte == '2') return firmware_.version ? stop() : show_menu();
    if (byte != '1') return;
    phase_ = PHASE_E::calling;
    image_.clear();
    block_.clear();
    blocks_ = 0;
    due_ = {};
}

// Bytes that begin no block are collected until the line is quiet: they are a
// block that has lost its head, or the tries of a host that has started anew.
void RadioBootloader::receive(uint8_t byte) {
    // EOT counts only between blocks; within one it is data.
    if (block_.empty() && byte == EOT) return take_end();
    const bool in_block = !block_.empty() && block_[0] == SOH;
    if (byte == '\n' && !in_block && (block_.empty() || block_.back() == '\n')) return show_menu();

    // Stray bytes can exceed a block. The last is overwritten, which keeps the first byte and
    // bounds the size.
    if (block_.size() == BLOCK_SIZE) block_.pop_back();
    block_.push_back(byte);
    if (block_[0] == SOH) phase_ = PHASE_E::receiving;
    due_ = RADIO_INSTANT_S::now().plus(PAUSE_MS, RADIO_REAL_FLOOR_MS);
    if (!in_block || block_.size() < BLOCK_SIZE) return;
    take_block();
    block_.clear();
}

void RadioBootloader::take_block() {
    ByteReader in(block_);
    in.skip(1);
    const uint8_t number = in.u8();
    const uint8_t complement = in.u8();
    const auto data = in.bytes(BLOCK_DATA);
    // Number and complement add up to 0xFF, as 5 and 0xFA do.
    if (number + complement != 0xFF || in.be16() != zb_crc16(data, 0)) return line_.push_back(NAK);
    if (naks_ > 0) {
        naks_--;
        return line_.push_back(NAK);
    }
    // The host has missed the last ACK and repeats the block: it is confirmed again but not stored
    // twice. Numbers wrap, so block 256 has number 0.
    if (blocks_ > 0 && number == uint8_t(blocks_)) return line_.push_back(ACK);
    if (number != uint8_t(blocks_ + 1)) return give_up();

    // From the first stored block on, the old firmware is gone, and an upload that breaks off
    // leaves nothing to run.
    firmware_.version = 0;
    image_.insert(image_.end(), data.begin(), data.end());
    // At the block set in stall_ the bootloader falls silent without an answer. 0 never matches,
    // as the count is at least 1 here.
    if (++blocks_ != stall_) return line_.push_back(ACK);
    stall_ = 0;
    phase_ = PHASE_E::asleep;
}

void RadioBootloader::take_end() {
    ByteReader in(image_);
    const uint16_t version = in.le16();
    const uint8_t protocol = in.u8();
    const size_t length = in.bytes(in.le32()).size();
    const uint32_t crc = in.le32();
    // The length comes from the head, so padding in the last block is ignored: 1000 bytes travel
    // as 8 blocks, and the final 24 do not count.
    if (!in.ok() || crc != uni_crc32(std::span(image_).first(IMAGE_HEAD + length)))
        return give_up();
    firmware_.version = version;
    firmware_.protocol = protocol;
    phase_ = PHASE_E::asleep;
    line_.push_back(ACK);
}

void RadioBootloader::give_up() {
    phase_ = PHASE_E::asleep;
    line_.push_back(CAN);
}
