// Digests and encodings: MD5, base64, CRC-32, hexadecimal text.
#pragma once

#include <mbedtls/md5.h>

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/bytes.h"

using MD5_DIGEST = std::array<uint8_t, 16>;

// In pieces: init, update as often as needed, final once.
void uni_md5_digest_init(mbedtls_md5_context& ctx);
void uni_md5_digest_update(mbedtls_md5_context& ctx, std::span<const uint8_t> data);
MD5_DIGEST uni_md5_digest_final(mbedtls_md5_context& ctx);
// At once.
MD5_DIGEST uni_md5_digest(std::span<const uint8_t> data);

std::string uni_base64_encode(std::span<const uint8_t> data);
// -2 for an invalid text. Check the size before copying into a fixed field:
// the text may come from anywhere.
int uni_base64_decode(std::string_view text, std::vector<uint8_t>& out);

// CRC-32 of IEEE 802.3, in pieces or at once.
constexpr uint32_t crc32_init_value() {
    return 0xFFFFFFFF;
}
uint32_t crc32_update(uint32_t crc, std::span<const uint8_t> data);
constexpr uint32_t crc32_final(uint32_t crc) {
    return ~crc;
}
uint32_t uni_crc32(std::span<const uint8_t> data);

uint8_t uni_hex_char_to_nibble(char digit);  // 0 for anything but a digit
// Two digits a byte; an odd last digit is dropped.
std::vector<uint8_t> uni_ascs_to_hex(std::string_view text);
std::string uni_hex_to_ascs(std::span<const uint8_t> data);  // upper case
