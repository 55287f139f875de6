// Zigbee's part of a backup: the host's tables and network, the translation table,
// settings and user devices; and at a restore the locks' keys and the take-over.
#pragma once

#include <string_view>

// Registers that handler. `min_version`, "1.0.0": the oldest radio that may take a
// dead one's place. From the start thread, after rori_iot_sdk_init.
int rori_gw_fault_replace_zigbee_init(std::string_view min_version);
