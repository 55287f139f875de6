/*
 * Wraps mbedTLS so that two internal functions, one for each mode, do the work for both
 * directions. The raw calls go straight to them and write into the caller's memory. The vector
 * calls work in a buffer of their own, in place, and move it to `out` only on success, which is
 * why `out` may be the vector that `data` looks at. A key schedule is built for each call and
 * freed with it, so calls share no state.
 */
#include "runtime/aes128.h"

#include <mbedtls/aes.h>

#include <algorithm>

#include "runtime/types.h"

namespace {

constexpr unsigned KEY_BITS = 128;

struct AES_S {
    mbedtls_aes_context ctx;
    AES_S(int mode, AES128_KEY key) {
        mbedtls_aes_init(&ctx);
        // Fails for other key sizes only.
        (void)(mode == MBEDTLS_AES_ENCRYPT ? mbedtls_aes_setkey_enc(&ctx, key.data(), KEY_BITS)
                                           : mbedtls_aes_setkey_dec(&ctx, key.data(), KEY_BITS));
    }
    ~AES_S() { mbedtls_aes_free(&ctx); }
    AES_S(const AES_S&) = delete;
    AES_S& operator=(const AES_S&) = delete;
};

// Zero is refused too, so callers may index the first block or read the last byte without a
// further test.
bool whole_blocks(size_t size) {
    return size != 0 && size % AES128_BLOCK == 0;
}

// Each block depends on itself alone, so `out` may be the same memory as `data`. An error in a
// later block leaves the earlier ones already written.
int ecb(int mode, std::span<const uint8_t> data, std::span<uint8_t> out, AES128_KEY key) {
    if (!whole_blocks(data.size()) || out.size() < data.size()) return OPRT_INVALID_PARM;
    AES_S aes(mode, key);
    for (size_t at = 0; at < data.size(); at += AES128_BLOCK)
        if (const int ret = mbedtls_aes_crypt_ecb(&aes.ctx, mode, &data[at], &out[at])) return ret;
    return OPRT_OK;
}

int cbc(int mode, std::span<const uint8_t> data, std::span<uint8_t> out, AES128_KEY key,
        AES128_IV iv) {
    if (!whole_blocks(data.size()) || out.size() < data.size()) return OPRT_INVALID_PARM;
    AES_S aes(mode, key);
    uint8_t chain[AES128_BLOCK];  // the library writes the next IV into it
    // Without this copy the caller's IV would change, and the next call with it would give another
    // result.
    std::ranges::copy(iv, chain);
    return mbedtls_aes_crypt_cbc(&aes.ctx, mode, data.size(), chain, data.data(), out.data());
}

// Adds 1 to 16 bytes, each holding their number: 20 bytes get 12 of value 12, and 16 bytes get a
// whole block of value 16. Whole blocks are padded too, or their last data byte would be taken for
// padding.
std::vector<uint8_t> padded(std::span<const uint8_t> data) {
    const size_t padding = AES128_BLOCK - data.size() % AES128_BLOCK;
    std::vector<uint8_t> bytes;
    bytes.reserve(data.size() + padding);
    bytes.assign(data.begin(), data.end());
    bytes.resize(data.size() + padding, uint8_t(padding));
    return bytes;
}

}  // namespace

int aes128_ecb_encode(std::span<const uint8_t> data, std::vector<uint8_t>& out, AES128_KEY key) {
    if (data.empty()) return OPRT_INVALID_PARM;
    std::vector<uint8_t> bytes = padded(data);
    if (const int ret = aes128_ecb_encode_raw(bytes, bytes, key)) return ret;
    out = std::move(bytes);
    return OPRT_OK;
}

int aes128_ecb_decode(std::span<const uint8_t> data, std::vector<uint8_t>& out, AES128_KEY key) {
    std::vector<uint8_t> bytes(data.size());
    if (const int ret = aes128_ecb_decode_raw(data, bytes, key)) return ret;
    out = std::move(bytes);
    return OPRT_OK;
}

int aes128_cbc_encode(std::span<const uint8_t> data, AES128_KEY key, AES128_IV iv,
                      std::vector<uint8_t>& out) {
    if (data.empty()) return OPRT_INVALID_PARM;
    std::vector<uint8_t> bytes = padded(data);
    if (const int ret = aes128_cbc_encode_raw(bytes, key, iv, bytes)) return ret;
    out = std::move(bytes);
    return OPRT_OK;
}

int aes128_cbc_decode(std::span<const uint8_t> data, AES128_KEY key, AES128_IV iv,
                      std::vector<uint8_t>& out) {
    std::vector<uint8_t> bytes(data.size());
    if (const int ret = aes128_cbc_decode_raw(data, key, iv, bytes)) return ret;
    out = std::move(bytes);
    return OPRT_OK;
}

// For 32 bytes that end in 12 this gives 20. 16 bytes that end in 16 give -3: the encoders refuse
// empty data, so they never produce such a block.
int aes_get_actual_length(std::span<const uint8_t> data) {
    if (!whole_blocks(data.size())) return -1;
    const uint8_t padding = data.back();
    if (padding > AES128_BLOCK) return -2;
    if (padding >= data.size()) return -3;
    return int(data.size() - padding);
}

int aes128_ecb_encode_raw(std::span<const uint8_t> data, std::span<uint8_t> out, AES128_KEY key) {
    return ecb(MBEDTLS_AES_ENCRYPT, data, out, key);
}

int aes128_ecb_decode_raw(std::span<const uint8_t> data, std::span<uint8_t> out, AES128_KEY key) {
    return ecb(MBEDTLS_AES_DECRYPT, data, out, key);
}

int aes128_cbc_encode_raw(std::span<const uint8_t> data, AES128_KEY key, AES128_IV iv,
                          std::span<uint8_t> out) {
    return cbc(MBEDTLS_AES_ENCRYPT, data, out, key, iv);
}

int aes128_cbc_decode_raw(std::span<const uint8_t> data, AES128_KEY key, AES128_IV iv,
                          std::span<uint8_t> out) {
    return cbc(MBEDTLS_AES_DECRYPT, data, out, key, iv);
}
