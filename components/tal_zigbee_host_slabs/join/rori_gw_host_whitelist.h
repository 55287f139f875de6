// The join whitelist: devices that may join a closed network, each for a time.
//
// Call from any thread. Ids are compared with their case, by their first 32
// characters. The time runs by the steady clock, in whole seconds.
#pragma once

#include <cstdint>
#include <string_view>

// Adds the device, or gives it a new expiry.
int whitelist_timeout_add(std::string_view dev_id, uint32_t timeout_s);
// Whether the device may join now.
bool whitelist_timeout_check(std::string_view dev_id);

// Whether the device is listed, expired or not. It takes an expiry other than 0.
bool whitelist_timeout_find(std::string_view dev_id, int64_t new_expiry_s);
void whitelist_timeout_expire();
