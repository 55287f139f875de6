// The session encryption of another maker's locks.
#pragma once

#include <cstdint>

void rex_lock_encrypt_sync_timer_restart(uint32_t delay_s);
