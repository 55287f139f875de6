// Settings of the Zigbee network and of its devices, which `kembr` does not keep.
#pragma once

#include <cstdint>
#include <string_view>

int rori_zigbee_smb_get_sce_interval();  // ms between two frames; -1: none is set
int8_t rori_z3_force_tx_power_get();     // dBm; 0: not forced

// How long a device may keep quiet.
int rori_z3_dev_info_sto_get(std::string_view dev_id, uint32_t& hb_timeout_s);
int rori_z3_dev_info_sto_set(std::string_view dev_id, uint32_t hb_timeout_s, bool low_power);
int rori_z3_dev_info_sto_del(std::string_view dev_id);
