// What a lock asks of the cloud through the gateway: its session key, or a password
// for opening from afar.
//
//   lock                          gateway                  cloud
//   0x40 its auth key      --->                    --->    checks it
//                          <---   0x41 a challenge <---    and knows key and proof
//   0x42 the proof         --->   stores the key
//                          <---   0x42 the status
//
// These take the payloads of those frames and don't wait: 0 means that the answer is
// under way, -2 that the frame is malformed. A repeat while the cloud is being asked
// starts no second request. Call from any thread.
#pragma once

#include <cstdint>
#include <span>

#include "gw_cntl/dev_if.h"

int rori_encrypt_authkey_get(const DEV_IF_S& dev, std::span<const uint8_t> payload);
// One try for each challenge. A key that can't be stored fails it.
int rori_encrypt_authkey_check(const DEV_IF_S& dev, std::span<const uint8_t> payload);

int rori_reliable_remote_pwd_create(const DEV_IF_S& dev, std::span<const uint8_t> payload);
