// The ciphers of the cloud connection: keys from secrets, sealed texts,
// signatures, file digests, randomness.
//
// Bytes travel as std::string and std::string_view here, like the bodies and
// payloads that they become. Everything is pure: no state, any thread.
//
// Each secret is used through keys derived for one purpose only:
//   "sign"    32 bytes   request targets
//   "body"    16         bodies of API requests and answers
//   "mqtt"    16         password of the broker login, in hex
//   "direct"  16         messages and login before the activation
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

constexpr size_t CLOUD_IV_SIZE = 12;
constexpr size_t CLOUD_TAG_SIZE = 16;

// HKDF-SHA-256 of the secret's characters, `use` as the info text.
std::string cloud_key(std::string_view secret, std::string_view use, size_t size = 16);

// Seals with AES-128-GCM: IV, ciphertext, tag. `extra` is covered by the tag
// but not part of the result. The first form draws the IV. Key: 16 bytes.
std::string cloud_seal(std::string_view key, std::string_view extra, std::string_view text);
std::string cloud_seal_iv(std::string_view key, std::string_view iv, std::string_view extra,
                          std::string_view text);
// -1 when it is cut, changed, or sealed for another key or `extra`.
int cloud_open(std::string_view key, std::string_view extra, std::string_view sealed,
               std::string& text);

// Appends "&sign=" and the signature under the secret's "sign" key.
std::string cloud_sign(std::string_view secret, std::string_view target);
// True when `signed_target` ends with the right signature of all before it.
bool cloud_sign_fits(std::string_view secret, std::string_view signed_target);

std::string cloud_sha256(std::string_view bytes);                      // 32 bytes
std::string cloud_hmac(std::string_view key, std::string_view bytes);  // SHA-256, 32 bytes
std::string cloud_hex(std::string_view bytes);                         // lower case
// Digest of a file for the holder of `key`, from the file's 32-byte SHA-256.
std::string cloud_file_digest(std::string_view key, std::string_view sha256);
// Compares in constant time, so that a guesser learns nothing from it.
bool cloud_equal(std::string_view a, std::string_view b);

// Random bytes of the kernel; 0 always. `rori_tls_random` has the form that
// mbedTLS wants; its first argument is ignored.
int rori_tls_rand_init();
int rori_tls_random_get(std::span<uint8_t> buffer);
int rori_tls_random(void* ignored, unsigned char* buffer, size_t length);

// AES-GCM with the parts kept apart, as the LAN frames need it. The cipher
// type is 14 (AES-128-GCM), the only one: key 16, IV 12, tag 16 bytes.
constexpr int CIPHER_TYPE_AES_128_GCM = 14;

struct CIPHER_PARAMS_S {
    std::string_view key;
    std::string_view iv;
    std::string_view extra;  // additional data, may be empty
    std::string_view input;
    int cipher_type = CIPHER_TYPE_AES_128_GCM;
};
// 0; -2 for a missing argument, a wrong length or type; else the cipher's code.
int mbedtls_cipher_auth_encrypt_wrapper(const CIPHER_PARAMS_S& params, std::string& out,
                                        std::string& tag);
int mbedtls_cipher_auth_decrypt_wrapper(const CIPHER_PARAMS_S& params, std::string_view tag,
                                        std::string& out);
