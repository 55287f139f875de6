// Network parameters that the cloud forces, to diagnose or to recover a network.
//
// Only the power is stored. The setters sleep, that of the channel up to 3 s, and are
// called one at a time. -1: a value out of range, and nothing has changed; or not sent.
#pragma once

#include <cstdint>
#include <string_view>

int rori_z3_force_param_init();

int rori_z3_force_cca_set(int level);
int rori_z3_force_tx_power_set(int dbm);  // -70 to 20; 0: the country's again
// 0: the channel that the user has chosen. `flash_set` must be 0. -1 also when the radio
// stays where it is.
int rori_z3_force_channel_set(int channel, int flash_set);

// These three count from the next apply, which restores the network with them.
int rori_z3_force_nwk_key_set(std::string_view hex_key);  // 32 digits
int rori_z3_force_nwk_fc_set(uint32_t counter);
int rori_z3_force_nwk_seq_set(int sequence);
int rori_z3_force_nwk_param_apply();
