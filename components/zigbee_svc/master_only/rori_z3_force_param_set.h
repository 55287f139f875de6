// Network parameters that the cloud forces. The setters sleep.
#pragma once

#include <cstdint>
#include <string_view>

int rori_z3_force_param_init();

int rori_z3_force_cca_set(int level);
int rori_z3_force_tx_power_set(int dbm);
int rori_z3_force_channel_set(int channel, int flash_set);

// These three count from the next apply, which restores the network with them.
int rori_z3_force_nwk_key_set(std::string_view hex_key);
int rori_z3_force_nwk_fc_set(uint32_t counter);
int rori_z3_force_nwk_seq_set(int sequence);
int rori_z3_force_nwk_param_apply();
