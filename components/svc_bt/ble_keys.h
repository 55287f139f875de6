// The keys of the frames between a phone and the gateway, and the gateway's identity as
// it advertises it. Pure.
//
//   mode 0  none
//        1  key 1: from the auth key and the IV of the phone's last frame of this mode
//        2  MD5 of key 1 and the pairing random      3  the same, and the user random
//        4  MD5 of the login key                     5  the same, and the pairing random
//
// A phone knows the auth key while it sets a gateway up, and the login key of its own ones.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

using BLE_BLOCK = std::array<uint8_t, 16>;
using BLE_SHORT_KEY = std::array<uint8_t, 6>;  // all zero: there is none

enum BLE_MODE_E : uint8_t {
    BLE_MODE_PLAIN = 0,
    BLE_MODE_AUTH = 1,
    BLE_MODE_AUTH_PAIRED = 2,
    BLE_MODE_AUTH_USER = 3,
    BLE_MODE_LOGIN = 4,
    BLE_MODE_LOGIN_PAIRED = 5,
};

struct BLE_KEYS_S {
    std::array<uint8_t, 32> auth_key{};
    BLE_SHORT_KEY login_key{};  // the start of the local key
    BLE_SHORT_KEY pair_rand{};  // drawn for each request of the device information
    BLE_SHORT_KEY user_rand{};  // nobody sets it
    BLE_BLOCK regist_key{};     // that IV
};

bool ble_key_generate(const BLE_KEYS_S& keys, uint8_t mode, BLE_BLOCK& key);

enum BLE_CIPHER_RESULT_E {
    BLE_CIPHER_OK = 0,
    BLE_CIPHER_TOO_SHORT = 1,
    BLE_CIPHER_NO_MODE = 2,
    BLE_CIPHER_NO_BLOCKS = 3,
    BLE_CIPHER_NO_KEY = 4,
};
// A frame is its mode, then the plain text or else the IV and the AES-128-CBC text.
// Decrypting leaves the padding on, and takes the IV of mode 1 into `keys`.
int rori_ble_encrypt(const BLE_KEYS_S& keys, uint8_t mode, const BLE_BLOCK& iv,
                     std::vector<uint8_t> plain, std::vector<uint8_t>& frame);
int rori_ble_decrypt(BLE_KEYS_S& keys, std::span<const uint8_t> frame, std::vector<uint8_t>& plain);
void rori_ble_pkcs_pad(std::vector<uint8_t>& bytes);  // whole blocks get none

BLE_BLOCK rori_ble_devid_encrypt(std::span<const uint8_t> seed, const BLE_BLOCK& device_id);
std::array<uint8_t, 48> rori_ble_devid_hex_encrypt(const BLE_BLOCK& key,
                                                   const BLE_BLOCK& device_id);
BLE_BLOCK rori_ble_regist_key_encrypt(const BLE_KEYS_S& keys);

// The first bytes of a text, filled up with zeros.
template <size_t SIZE>
std::array<uint8_t, SIZE> ble_bytes_of(std::string_view text) {
    std::array<uint8_t, SIZE> bytes{};
    for (size_t i = 0; i < SIZE && i < text.size(); i++) bytes[i] = uint8_t(text[i]);
    return bytes;
}
