// The session of another maker's locks: that of rori_encrypt.h in other frames.
//
//   frame   counter, flag (0x11: encrypted), type, length, body
//   body    DP id, DP type, length, 0x10, sequence number, time, value
//
// Each repeat has a new number, there is no dynamic key, and the frames of the key
// exchange wait for the walk. Call from any thread; what the device layer calls stands
// in rori_z3/needs/locks.h.
#pragma once

#include <cstdint>

#include "rori_z3/needs/locks.h"
#include "zigbee_svc/locks/lock_session.h"
#include "zigbee_svc/locks/password_sync.h"

int rex_lock_encrypt_init(ENCRYPT_CTX_E ctx);

// These are the same for both kinds of locks.
inline int rex_gw_encrypt_init() {
    return gw_encrypt_init(ENCRYPT_CTX_REX);
}
inline int rex_gw_encrypt_sync_config() {
    return encrypt_sync_config(ENCRYPT_CTX_REX);
}
inline uint32_t rex_gw_encrypt_adjust_sync_time(uint32_t period_s) {
    return gw_encrypt_adjust_sync_time(ENCRYPT_CTX_REX, period_s);
}

// Moves the next sync of the passwords, if one is waiting.
void rex_lock_encrypt_sync_timer_restart(uint32_t delay_s);
