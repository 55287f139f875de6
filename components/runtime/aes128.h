// AES-128 in ECB and CBC mode, with PKCS#7 padding or on whole blocks.
//
// Encoding pads. Decoding leaves the padding on: aes_get_actual_length tells
// the length without it, or that the text was not encrypted with this key.
// `out` may be the vector that `data` looks at; it keeps its value on failure.
// The IV is only read, so one IV serves any number of calls.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/bytes.h"

constexpr size_t AES128_BLOCK = 16;
using AES128_KEY = std::span<const uint8_t, AES128_BLOCK>;
using AES128_IV = std::span<const uint8_t, AES128_BLOCK>;

// 0; -2 when data is empty or, to decode, no whole number of blocks.
int aes128_ecb_encode(std::span<const uint8_t> data, std::vector<uint8_t>& out, AES128_KEY key);
int aes128_ecb_decode(std::span<const uint8_t> data, std::vector<uint8_t>& out, AES128_KEY key);
int aes128_cbc_encode(std::span<const uint8_t> data, AES128_KEY key, AES128_IV iv,
                      std::vector<uint8_t>& out);
int aes128_cbc_decode(std::span<const uint8_t> data, AES128_KEY key, AES128_IV iv,
                      std::vector<uint8_t>& out);

// The length of decoded data without its padding. Only the last byte is
// looked at: -1 no whole number of blocks, -2 last byte above 16, -3 nothing
// would be left.
int aes_get_actual_length(std::span<const uint8_t> data);

// Whole blocks without padding, into `out`, which has room for data.size()
// bytes and may be the same memory. -2 when data is empty, no whole number of
// blocks, or longer than `out`.
int aes128_ecb_encode_raw(std::span<const uint8_t> data, std::span<uint8_t> out, AES128_KEY key);
int aes128_ecb_decode_raw(std::span<const uint8_t> data, std::span<uint8_t> out, AES128_KEY key);
int aes128_cbc_encode_raw(std::span<const uint8_t> data, AES128_KEY key, AES128_IV iv,
                          std::span<uint8_t> out);
int aes128_cbc_decode_raw(std::span<const uint8_t> data, AES128_KEY key, AES128_IV iv,
                          std::span<uint8_t> out);
