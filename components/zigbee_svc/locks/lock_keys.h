// The keys of a lock, and how they are made. No key may reach a log.
//
//   base key      from the network's secrets; travels under the lock's id
//   session key   a random value of each side and a salt; the only one that is stored
//   dynamic key   from the gateway's own keys; the lock checks one-time passwords by it
#pragma once

#include <cjson/cJSON.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

using LOCK_KEY = std::array<uint8_t, 16>;
using LOCK_RANDOM = std::array<uint8_t, 4>;

// What the cloud has answered to a lock's auth key, until the lock proves itself.
struct LOCK_AUTH_S {
    std::vector<uint8_t> proof;
    LOCK_KEY session_key{};
};

struct ENCRYPT_DEV_S {
    uint64_t serial = 0;  // tells it from an earlier record of the same device
    LOCK_KEY base_key{};
    LOCK_RANDOM random_a{};
    std::optional<LOCK_KEY> session_key = {};
    bool unsaved = false;          // the session key has yet to reach the disk
    LOCK_KEY dynamic_key{};        // the last that was sent in this run
    bool has_dynamic_key = false;  // and the lock has answered it
    std::optional<LOCK_AUTH_S> authkey_obj = {};
    bool auth_in_flight = false;  // the cloud is being asked, as in the next
    bool pwd_in_flight = false;
};

// --- the constants that locks and gateway share; each is empty unless it is set

struct LOCK_SALTS_S {
    std::string lock;              // "lock_salt", 8 characters
    std::string rex_lock;          // "rex_lock_salt", 8 characters
    std::vector<uint8_t> dynamic;  // "lock_dynamic_salt", 4 hexadecimal digits
};
// Of the object "rori"."zigbee". Call from any thread.
void lock_salts_load(const cJSON* config);
LOCK_SALTS_S lock_salts();

// --- recipes; pure

LOCK_KEY lock_key_of(std::span<const uint8_t> bytes);  // cut, or filled up with zeros
LOCK_KEY encrypt_gen_base_key(std::string_view dev_id, uint16_t pan_id, const LOCK_KEY& nwk_key);
LOCK_KEY lock_session_key(const LOCK_RANDOM& ours, const LOCK_RANDOM& theirs,
                          std::string_view salt);
LOCK_KEY gw_lock_gen_dynamic_key(std::string_view dev_id, std::string_view secret_key,
                                 std::string_view local_key, std::span<const uint8_t> salt);

std::vector<uint8_t> lock_encrypt(std::span<const uint8_t> plain, const LOCK_KEY& key);
// The padding is all that tells a wrong key, so all of it is checked. -1: it is wrong;
// -2: no whole blocks. Logs its failure; `plain` may be what `sent` looks at.
int lock_decrypt(std::span<const uint8_t> sent, const LOCK_KEY& key, std::vector<uint8_t>& plain);
