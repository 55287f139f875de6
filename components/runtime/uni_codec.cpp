/*
 * Computes MD5 digests and base64 through mbedtls and CRC-32 through zlib, and converts
 * hexadecimal text by itself. Digest and checksum can be fed in pieces, and their one-shot forms
 * run through the same steps. The functions keep no state of their own: what lasts between pieces
 * lies in the caller's context or running value.
 */
#include "runtime/uni_codec.h"

#include <mbedtls/base64.h>
#include <zlib.h>

#include <algorithm>

#include "runtime/types.h"

void uni_md5_digest_init(mbedtls_md5_context& ctx) {
    mbedtls_md5_init(&ctx);
    (void)mbedtls_md5_starts_ret(&ctx);  // these three fail in hardware versions only
}

void uni_md5_digest_update(mbedtls_md5_context& ctx, std::span<const uint8_t> data) {
    (void)mbedtls_md5_update_ret(&ctx, data.data(), data.size());
}

MD5_DIGEST uni_md5_digest_final(mbedtls_md5_context& ctx) {
    MD5_DIGEST digest{};
    (void)mbedtls_md5_finish_ret(&ctx, digest.data());
    // The context is released here, so it needs a new init before it is used again.
    mbedtls_md5_free(&ctx);
    return digest;
}

MD5_DIGEST uni_md5_digest(std::span<const uint8_t> data) {
    mbedtls_md5_context ctx;
    uni_md5_digest_init(ctx);
    uni_md5_digest_update(ctx, data);
    return uni_md5_digest_final(ctx);
}

std::string uni_base64_encode(std::span<const uint8_t> data) {
    // Every three bytes begun take four characters: 4 bytes give (4 + 2) / 3 * 4 = 8, plus the
    // NUL.
    std::string text((data.size() + 2) / 3 * 4 + 1, '\0');  // the library ends it with a NUL
    size_t size = 0;
    (void)mbedtls_base64_encode(reinterpret_cast<uint8_t*>(text.data()), text.size(), &size,
                                data.data(), data.size());
    // The size that the library reports leaves out the NUL, so this cuts it off.
    text.resize(size);
    return text;
}

int uni_base64_decode(std::string_view text, std::vector<uint8_t>& out) {
    // The library would drop the rest of a text that was cut off.
    const auto is_space = [](char c) { return c == ' ' || c == '\r' || c == '\n'; };
    // "QUI=" and a line end of two characters count as 6 - 2 = 4 and pass; "QUI" alone is refused.
    if ((text.size() - size_t(std::ranges::count_if(text, is_space))) % 4 != 0)
        return OPRT_INVALID_PARM;
    // Room for three bytes from each four characters, rounded up; spaces only make it larger than
    // needed.
    std::vector<uint8_t> bytes(text.size() / 4 * 3 + 3);
    size_t size = 0;
    const int ret = mbedtls_base64_decode(bytes.data(), bytes.size(), &size, bytes_of(text).data(),
                                          text.size());
    if (ret != 0) return OPRT_INVALID_PARM;
    bytes.resize(size);
    // Reached only on success, so a failed call leaves the caller's bytes as they were.
    out = std::move(bytes);
    return OPRT_OK;
}

uint32_t crc32_update(uint32_t crc, std::span<const uint8_t> data) {
    if (data.empty()) return crc;  // the library takes a null pointer for a reset
    // zlib inverts the value on entry and on exit, while the running value here is kept in its
    // inverted form. The two inversions cancel that: the start value 0xFFFFFFFF reaches the
    // library as 0.
    return ~uint32_t(::crc32_z(~crc, data.data(), data.size()));
}

uint32_t uni_crc32(std::span<const uint8_t> data) {
    return crc32_final(crc32_update(crc32_init_value(), data));
}

uint8_t uni_hex_char_to_nibble(char digit) {
    if (digit >= '0' && digit <= '9') return uint8_t(digit - '0');
    if (digit >= 'a' && digit <= 'f') return uint8_t(digit - 'a' + 10);
    if (digit >= 'A' && digit <= 'F') return uint8_t(digit - 'A' + 10);
    return 0;
}

std::vector<uint8_t> uni_ascs_to_hex(std::string_view text) {
    // "ABC" gives the one byte 0xAB. A character that is no digit counts as 0, so "G1" gives 0x01.
    std::vector<uint8_t> bytes(text.size() / 2);
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = uint8_t(uni_hex_char_to_nibble(text[2 * i]) << 4 |
                           uni_hex_char_to_nibble(text[2 * i + 1]));
    return bytes;
}

std::string uni_hex_to_ascs(std::span<const uint8_t> data) {
    constexpr char DIGITS[] = "0123456789ABCDEF";
    std::string text;
    text.reserve(data.size() * 2);
    for (const uint8_t byte : data) {
        text += DIGITS[byte >> 4];
        text += DIGITS[byte & 15];
    }
    return text;
}
