// The timers of the door locks: queued commands every 3 s, and about once an hour
// the cloud's list of passwords. Call from any thread.
#pragma once

#include <cstdint>

// Starts both, then the lock services; the first failure ends it.
int rori_encrypt_init();

// Moves the next sync, if one is waiting, also to a later time: a lock needs its new key
// before it gets passwords.
void rori_z3_encrypt_sync_timer_restart(uint32_t delay_s);
